/**
 * Escape selects the line in which somebody writes, and single letters are commands then. A whole word goes on
 * at the caret all the same: the key was meant for something else, such as a list that had closed by itself.
 */
import type { BlockSelection, EditingState } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"

let left: { readonly selection: BlockSelection | null; readonly caret: EditingState } | null = null

export const selectLeftLine = (id: string): void => {
  const caret = keepCaret()?.editing
  setSelection({ anchor: id, head: id })
  left = caret ? { selection: outlineStore.getState().selection, caret } : null
}

/** The caret before Escape. Null if the user has selected lines since, or pressed elsewhere. */
export const caretBeforeEscape = (selection: BlockSelection | null): EditingState | null =>
  selection && left?.selection === selection ? left.caret : null
