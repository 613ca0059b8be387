/**
 * Gives the caret back to whoever was writing: when notes are free again after a merge or a conversion, when
 * the note has become a part of another one, and when one returns to its tab.
 */

import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import {
  isPanelPane,
  type OutlineState,
  resolvePane,
  resolveRedirect,
} from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { type KeptPlace, keepPlace } from "#model/store/places.ts"
import { onceState } from "#model/store/stateStore.ts"
import { caretUnderPopups } from "#shared/controls/popupStack.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { expectCaret, expectLine, hasTypedAhead, isPageOf, takeTyped } from "./comingCaret.ts"
import { type HeldText, plainTextOfHeld, writeHeld } from "./heldText.ts"
import { isAfterCommand, isCaretWaiting } from "./nextWord.ts"
import { existingNote } from "./typedText.ts"

// Busy notes

/** The title of a task is a field with one line. */
const writeWhereFocused = (held: HeldText): void => {
  if (activeEditor?.view.hasFocus()) writeHeld(activeEditor.view, held)
  else document.execCommand("insertText", false, plainTextOfHeld(held).replace(/\s+/g, " "))
}

/** Waits until no notes are busy, also if an undo that was pressed meanwhile takes its time. */
const whenFree = (work: () => void): void =>
  onceState(
    outlineStore,
    ({ mergeBusy }) => !mergeBusy,
    () => setTimeout(() => (outlineStore.getState().mergeBusy ? whenFree(work) : work())),
  )

/**
 * Keeps the caret while notes are busy. Returns the function that ends this. `writeInSelected` is for a
 * line that comes back selected, such as one that became a task: the letters go into its title.
 */
export const keepCaretWhileBusy = (writeInSelected: () => void): (() => void) =>
  outlineStore.subscribe((state, { mergeBusy }) => {
    if (!state.mergeBusy || mergeBusy) return
    // A dialog stays open until the work is done. A menu closes at once.
    if (isInside(document.activeElement, ["dialog", "alertdialog"])) return
    const caret = caretUnderPopups()
    const shown = caret?.editing && resolvePane(state, caret.editing.pane)
    if (!shown) return
    const coming = expectCaret(existingNote(shown.objectId, shown.part))
    whenFree(() => {
      // The step may have set its own caret, which takes the letters along.
      resumeWriting(caret)
      const { editing, selection } = outlineStore.getState()
      if (editing) return
      if (selection && hasTypedAhead()) takeTyped(writeInSelected, writeWhereFocused)
      else coming.leave()
    })
  })

/**
 * Moves the caret along when another device merges the edited note into another one. The note stays on the
 * screen until the other one is loaded with its lines.
 */
export const keepCaretOfMergedNotes = (): (() => void) =>
  outlineStore.subscribe((state, previous) => {
    if (!previous.editing || state.editing || state.selection) return
    const { objectId = "", part } = previous.panes.get(previous.editing.pane) ?? {}
    const target = resolveRedirect(objectId, state.redirects)
    const caret = captureCaret(previous)?.editing
    if (!caret || target === objectId || state.objects.has(objectId)) return
    // Later, since the store is still changing.
    queueMicrotask(() => expectLine(existingNote(target, part), caret))
  })

// Notes in other tabs

interface LeftCaret {
  readonly objectId: string
  readonly place: KeptPlace
  readonly tab: string
}

/** By the path that the tab shows. */
const left = new Map<string, LeftCaret>()

onNotesLeave(() => left.clear())

const tabAt = (path: string): string | undefined =>
  mainTabsStore.getState().tabs.find(({ href }) => href === path)?.id

/** Going back or forward leads to the page as it was left, and the tab follows only later. */
const returnedTab = (path: string): string | undefined =>
  tabAt(path) ?? (window.event?.type === "popstate" ? mainTabsStore.getState().active : undefined)

/** `state` and `place` are those in which the note still had the caret. */
const rememberCaret = (state: OutlineState, place: RouterState["shown"]): void => {
  const path = place?.pathname ?? ""
  const tab = tabAt(path)
  // The search that leads elsewhere still has the focus.
  const { editing } = captureCaret(state) ?? caretUnderPopups() ?? {}
  const shown = editing && resolvePane(state, editing.pane)
  if (!shown || !tab || isPanelPane(editing.pane) || isCaretWaiting()) return
  // The journal opens before its note does, and the next note can have a caret already.
  const isThere = isPageOf(path, shown.objectId) && shown.tree.blocks.has(editing.id)
  if (isThere) left.set(path, { objectId: shown.objectId, place: keepPlace(editing), tab })
}

/** For what takes the caret away before it leads to another page. */
export const rememberCaretOfPage = (): void =>
  rememberCaret(outlineStore.getState(), getRouter().state.shown)

const followPath = ({ location }: RouterState, before: RouterState): void => {
  const { pathname } = location
  if (pathname === before.location.pathname) return
  rememberCaret(outlineStore.getState(), before.shown)
  const caret = left.get(pathname)
  if (!caret || isAfterCommand()) return
  left.delete(pathname)
  // A tab that has shown something else meanwhile begins anew.
  if (caret.tab !== returnedTab(pathname) || !maySetCaret()) return
  const { editing } = caret.place
  // Its line may have been written in since, as the text into which one had zoomed.
  const now = captureCaret(outlineStore.getState())?.editing
  const line = now?.id === editing.id ? { ...now, pane: editing.pane } : editing
  expectLine(existingNote(caret.objectId), line)
}

/** Returns the function that ends this. */
export const keepCaretsOfTabs = (): (() => void) => {
  // A note that is loaded takes the place of the other one before the address changes.
  const endNotes = outlineStore.subscribe((state, previous) => {
    if (state.objectId !== previous.objectId) rememberCaret(previous, getRouter().state.shown)
  })
  const endPaths = getRouter().store.subscribe(followPath)
  return () => {
    endNotes()
    endPaths()
  }
}
