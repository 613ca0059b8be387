/** Going on at the end of a text, in the empty last line or in a new one. */
import { rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUncachedWhileOffline, offlineStore } from "#data/bodies/offlineBodies.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { type CaretRequest, paneToWriteIn, resolvePane } from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"

/** What is still on its way from the server would push aside the first text of a note. */
export const isOnItsWay = (objectId: string): boolean => {
  if (!rereadMarks.getState().ids.has(objectId) || !isUntouchedPlaceholder(objectId)) return false
  const state = offlineStore.getState()
  return !state.offline || isUncachedWhileOffline(state, objectId)
}

/** Does nothing while the text is still to come, save for who writes there already. */
export const writeAtEnd = (shownPane: string, caret: CaretRequest = "end"): void => {
  const state = outlineStore.getState()
  const pane = paneToWriteIn(state, shownPane)
  const shown = resolvePane(state, pane)
  if (!shown || (isOnItsWay(shown.objectId) && state.editing?.pane !== pane)) return
  const { tree, scope } = shown
  const last = lastEmptyTailBlock(tree, scope)
  if (!last) {
    dispatchAndFocus({ type: "appendBlock" }, null, pane)
    return
  }
  setEditing({ id: last, caret, pane })
}
