/**
 * Lines that are selected though the user hasn't chosen them: the line that Escape was pressed in, and lines that
 * were pasted, dragged or brought back by an undo. Single letters are commands for them, but a whole word replaces
 * nothing: it goes on in the line that was left, or begins one below the others.
 */
import { isPlainEmpty } from "#model/ops/blockContent.ts"
import { type BlockSelection, type EditingState, findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"

type NextPlace = EditingState | "below"

const places = new WeakMap<BlockSelection, NextPlace>()

/** Must be called once lines are selected that were moved or came back. */
export const goOnBehindSelected = (): void => {
  const { selection, selectedList, trees } = outlineStore.getState()
  const last = findBlock(trees, selectedList.at(-1) ?? "")?.block
  if (!selection || !last) return
  const caret = { pane: selection.pane, id: last.id, caret: "end" } as const
  places.set(selection, isPlainEmpty(last) ? caret : "below")
}

export const selectLeftLine = (id: string): void => {
  const caret = keepCaret()?.editing
  setSelection({ anchor: id, head: id })
  const { selection } = outlineStore.getState()
  if (selection && caret) places.set(selection, caret)
}

/** Where the next words go. Undefined if the user has chosen the selected lines. */
export const placeBesideUnchosen = (selection: BlockSelection): NextPlace | undefined =>
  places.get(selection)
