import { isAncestor, isVisible } from "#model/blocks/treeReading.ts"
import { editingState, resolvePane } from "#model/store/outlineState.ts"
import { type AfterEdit, dispatch, outlineStore } from "#model/store/outlineStore.ts"

/**
 * Folds or unfolds the block. A caret inside it moves up to the block, so that the user can go on
 * writing, even on the other side of the window if that shows the same note.
 */
export const toggleFold = (id: string, pane: string): void => {
  const { editing } = outlineStore.getState()
  const moveCaret: AfterEdit = (_result, _pane, next) => {
    const written = editing && resolvePane(next, editing.pane)
    if (!written || !isAncestor(written.tree, id, editing.id)) return null
    if (isVisible(written.tree, written.scope, editing.id)) return null
    return editingState({ id, caret: "end", pane: editing.pane })
  }
  dispatch({ type: "toggleCollapse", id }, moveCaret, pane)
}
