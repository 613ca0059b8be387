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
import { type KeptPlace, keepCaret, keepPlace } from "#model/store/places.ts"
import { onceState } from "#model/store/stateStore.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { expectCaret, expectLine, hasTypedAhead, isPageOf, takeTyped } from "./comingCaret.ts"
import { type HeldText, plainTextOfHeld, writeHeld } from "./heldText.ts"
import { isAfterCommand } from "./nextWord.ts"
import { existingNote } from "./typedText.ts"

/** The title of a task is a field with one line. */
const writeWhereFocused = (held: HeldText): void => {
  if (activeEditor?.view.hasFocus()) writeHeld(activeEditor.view, held)
  else document.execCommand("insertText", false, plainTextOfHeld(held).replace(/\s+/g, " "))
}

/**
 * Holds what is typed while notes are busy. Returns the function that ends this. `writeInSelected` is for a
 * line that comes back selected, such as one that became a task: the letters go into its title.
 */
export const keepCaretWhileBusy = (writeInSelected: () => void): (() => void) =>
  outlineStore.subscribe((state, { mergeBusy }) => {
    if (!state.mergeBusy || mergeBusy) return
    const caret = keepCaret()
    const shown = caret?.editing && resolvePane(state, caret.editing.pane)
    if (!shown) return
    // A dialog stays open until the work is done. A menu closes at once.
    const isInDialog = isInside(document.activeElement, ["dialog", "alertdialog"])
    const coming = isInDialog ? null : expectCaret(existingNote(shown.objectId, shown.part))
    const goOn = () => {
      resumeWriting(caret)
      const { editing, selection } = outlineStore.getState()
      if (editing || !coming) return
      if (selection && hasTypedAhead()) takeTyped(writeInSelected, writeWhereFocused)
      else coming.leave()
    }
    // The page takes the focus only once it is drawn as free.
    const isFree = (now: OutlineState) => !now.mergeBusy
    onceState(outlineStore, isFree, () => setTimeout(goOn))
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
}

/** By the path of the page. */
const left = new Map<string, LeftCaret>()

onNotesLeave(() => left.clear())

/** `state` and `page` are those in which the note still had the caret. */
const rememberCaret = (state: OutlineState, page: RouterState["shown"]): void => {
  const path = page?.pathname ?? ""
  const editing = captureCaret(state)?.editing
  const shown = editing && resolvePane(state, editing.pane)
  // The journal opens before its note does, and the next note can have a caret already.
  if (!shown || isPanelPane(editing.pane) || !isPageOf(path, shown.objectId)) return
  left.set(path, { objectId: shown.objectId, place: keepPlace(editing) })
}

/** For what takes the caret away before it leads to another page. */
export const rememberCaretOfPage = (): void =>
  rememberCaret(outlineStore.getState(), getRouter().state.shown)

/** Whoever opens a page by a link begins anew there. */
const isReturn = (path: string): boolean =>
  window.event?.type === "popstate" ||
  mainTabsStore.getState().tabs.some(({ href }) => href === path)

const followPath = ({ location }: RouterState, before: RouterState): void => {
  const { pathname } = location
  if (pathname === before.location.pathname) return
  rememberCaret(outlineStore.getState(), before.shown)
  const caret = left.get(pathname)
  if (!caret || isAfterCommand() || !isReturn(pathname) || !maySetCaret()) return
  left.delete(pathname)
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
