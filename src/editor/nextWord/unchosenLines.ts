/**
 * Lines that are selected though the user hasn't chosen them: the line that Escape was pressed in, and lines that
 * were pasted, dragged or brought back by an undo. Single letters are commands for them, but a whole word goes on
 * with the text and replaces nothing.
 */
import { holdsCaret } from "#model/ops/blockContent.ts"
import { type BlockSelection, type EditingState, findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"

/** The place for a word, by the selection. Null behind a block without text, such as a table. */
const carets = new WeakMap<BlockSelection, EditingState | null>()

/** Must be called once the lines are selected. A word then goes on behind the last one, or in a line below. */
export const goOnBehindSelected = (): void => {
  const { selection, selectedList, trees } = outlineStore.getState()
  const last = findBlock(trees, selectedList.at(-1) ?? "")?.block
  if (!selection || !last) return
  const caret = { pane: selection.pane, id: last.id, caret: "end" } as const
  carets.set(selection, holdsCaret(last) ? caret : null)
}

export const selectLeftLine = (id: string): void => {
  const caret = keepCaret()?.editing
  setSelection({ anchor: id, head: id })
  const { selection } = outlineStore.getState()
  if (selection && caret) carets.set(selection, caret)
}

/** Where a word goes on. Null if it needs a new line, undefined if the user has chosen the selected lines. */
export const caretForWord = (selection: BlockSelection | null): EditingState | null | undefined =>
  selection ? carets.get(selection) : undefined
