/** Continues a text at its end, in the empty last line or in a new one. */
import { missingMarks, rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUncachedWhileOffline, offlineStore } from "#data/bodies/offlineBodies.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { type CaretRequest, paneToWriteIn, resolvePane } from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"

/** Whether the first text of a new note is still being loaded. It would replace anything written before. */
export const isFirstTextLoading = (objectId: string): boolean => {
  if (!rereadMarks.getState().ids.has(objectId) || !isUntouchedPlaceholder(objectId)) return false
  const state = offlineStore.getState()
  return !state.offline || isUncachedWhileOffline(state, objectId)
}

/**
 * Puts the caret at the end of the text. Returns false while the text is being loaded, unless somebody is
 * writing there already. Words don't wait for a text that takes long, or nobody would see them: they go into
 * the line that stands in for it, and the text comes before them.
 */
export const writeAtEnd = (
  shownPane: string,
  caret: CaretRequest = "end",
  { hasWords = false }: { readonly hasWords?: boolean } = {},
): boolean => {
  const state = outlineStore.getState()
  const pane = paneToWriteIn(state, shownPane)
  const shown = resolvePane(state, pane)
  if (!shown) return false
  const { objectId, tree, scope } = shown
  const isWritable =
    state.editing?.pane === pane || (hasWords && missingMarks.getState().ids.has(objectId))
  if (!isWritable && isFirstTextLoading(objectId)) return false
  const last = lastEmptyTailBlock(tree, scope)
  if (last) setEditing({ id: last, caret, pane })
  else dispatchAndFocus({ type: "appendBlock" }, null, pane)
  return true
}
