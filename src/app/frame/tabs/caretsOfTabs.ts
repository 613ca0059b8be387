/** Gives the caret back to whoever returns to a tab in which they were writing. */
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { expectLine } from "#editor/nextWord/comingCaret.ts"
import { placeAfter } from "#editor/nextWord/nextWord.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { isPanelPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type KeptPlace, keepCaret } from "#model/store/places.ts"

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

const rememberCaret = (path: string): void => {
  const place = placeAfter("otherTab") === "comesBack" ? keepCaret() : null
  const tab = tabAt(path)
  if (!place?.editing || !tab || isPanelPane(place.editing.pane)) return
  const shown = resolvePane(outlineStore.getState(), place.editing.pane)
  if (shown) left.set(path, { objectId: shown.objectId, place, tab })
}

const followPath = ({ location }: RouterState, before: RouterState): void => {
  const { pathname } = location
  if (pathname === before.location.pathname) return
  rememberCaret(before.location.pathname)
  const caret = left.get(pathname)
  left.delete(pathname)
  // A tab that has shown something else meanwhile begins anew.
  if (caret?.tab !== tabAt(pathname) || !caret || !maySetCaret()) return
  expectLine(existingNote(caret.objectId), caret.place.editing)
}

/** Returns the function that ends this. */
export const keepCaretsOfTabs = (): (() => void) => getRouter().store.subscribe(followPath)
