/**
 * Gives the caret back to whoever returns to a note in which they were writing: by its tab, or by going back
 * from a page that they have looked up.
 */
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { expectLine } from "#editor/nextWord/comingCaret.ts"
import { placeAfter } from "#editor/nextWord/nextWord.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { isPanelPane, type OutlineState, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type KeptPlace, keepPlace } from "#model/store/places.ts"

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

/** `state` is that in which the note still had the caret. */
const rememberCaret = (state: OutlineState): void => {
  const path = getRouter().state.shown?.pathname ?? ""
  const tab = tabAt(path)
  const { editing } = captureCaret(state) ?? {}
  const shown = editing && resolvePane(state, editing.pane)
  if (!shown || !tab || isPanelPane(editing.pane) || placeAfter("otherTab") !== "comesBack") return
  left.set(path, { objectId: shown.objectId, place: keepPlace(editing), tab })
}

const followPath = ({ location }: RouterState, before: RouterState): void => {
  const { pathname } = location
  if (pathname === before.location.pathname) return
  const state = outlineStore.getState()
  if (state.editing) rememberCaret(state)
  const caret = left.get(pathname)
  left.delete(pathname)
  // A tab that has shown something else meanwhile begins anew.
  if (!caret || caret.tab !== returnedTab(pathname) || !maySetCaret()) return
  expectLine(existingNote(caret.objectId), caret.place.editing)
}

/** Returns the function that ends this. */
export const keepCaretsOfTabs = (): (() => void) => {
  // A note that is loaded takes the place of the other one before the address changes.
  const endNotes = outlineStore.subscribe((state, previous) => {
    if (previous.editing && state.objectId !== previous.objectId) rememberCaret(previous)
  })
  const endPaths = getRouter().store.subscribe(followPath)
  return () => {
    endNotes()
    endPaths()
  }
}
