import { selectionState } from "#model/store/outlineState.ts"
import { type AfterEdit, outlineStore } from "#model/store/outlineStore.ts"

/**
 * Selects a block that was changed after a wait. Someone who writes in another one by then keeps the
 * caret: the next letters would be commands for the selected block.
 */
export const selectUnlessWriting =
  (id: string): AfterEdit =>
  (_result, pane, next) => {
    const { editing } = outlineStore.getState()
    if (editing && editing.id !== id) return null
    return { editing: null, ...selectionState(next, { pane, anchor: id, head: id }) }
  }
