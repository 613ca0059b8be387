/** Edits of a block that come after a wait, when the page may show something else. */
import { findBlock, resolvePane, selectionState } from "#model/store/outlineState.ts"
import { type AfterEdit, type DispatchTarget, outlineStore } from "#model/store/outlineStore.ts"

/** The pane as long as it shows the block, else the note that holds it. */
export const targetAfterWait = (id: string, pane: string): DispatchTarget => {
  const state = outlineStore.getState()
  const found = findBlock(state.trees, id)
  const isShown = resolvePane(state, pane)?.tree.blocks.has(id)
  return isShown || !found ? pane : { objectId: found.objectId, part: found.part }
}

/**
 * Selects a block that was changed after a wait. Someone who writes in another one by then keeps the
 * caret: the next letters would be commands for the selected block.
 */
export const selectUnlessWriting =
  (id: string): AfterEdit =>
  (_result, pane, next) => {
    const { editing } = outlineStore.getState()
    const isShown = resolvePane(next, pane)?.tree.blocks.has(id)
    if (!isShown || (editing && editing.id !== id)) return null
    return { editing: null, ...selectionState(next, { pane, anchor: id, head: id }) }
  }
