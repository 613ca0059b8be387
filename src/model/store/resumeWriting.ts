import { type CaretSnapshot, resolvePane } from "./outlineState.ts"
import { outlineStore, setEditing } from "./outlineStore.ts"

/**
 * Gives back the caret that a text lost to something that covered it; without one the next letters
 * would be commands. Whoever has turned to another text meanwhile keeps that.
 */
export const resumeWriting = (caret: CaretSnapshot | null): void => {
  const state = outlineStore.getState()
  const editing = state.editing || state.selection ? null : caret?.editing
  if (editing && resolvePane(state, editing.pane)?.tree.blocks.has(editing.id)) {
    setEditing({ ...editing, caret: { unscrolled: editing.caret } })
  }
}
