import { tableCellsOf } from "#model/kinds/table.ts"
import { dispatch, dispatchAndFocus, setEditing } from "#model/store/outlineStore.ts"
import { breakLine, linkAddressAtCaret } from "../surface/inputRules.ts"
import { isHeadingShortcut, type KeyPress, type KeyRule, nothing, selectBlock } from "./keyPress.ts"

/** To the next or previous cell; past the last one the table gets another row. */
const moveToNextCell = ({ id, pane, cell, shift, view, state }: KeyPress): void => {
  const linked = linkAddressAtCaret(state.tr)
  if (linked.docChanged) view.dispatch(linked)
  const cells = tableCellsOf(pane.tree.blocks.get(id)) ?? []
  const columns = cells[0]?.length || 1
  const [row, column] = cell!
  const index = row * columns + column + (shift ? -1 : 1)
  if (index < 0) return
  if (index >= cells.length * columns) {
    const newRow = {
      type: "tableAxis",
      id,
      axis: "row",
      index: cells.length,
      remove: false,
    } as const
    // What is typed into a cell that doesn't exist would be lost.
    if (!dispatch(newRow).changed) return
  }
  setEditing({ id, cell: [Math.floor(index / columns), index % columns], caret: "start" })
}

/** Everything that a key can do while the caret is in a table: cells have no blocks. */
export const tableCellRules: readonly KeyRule[] = [
  { key: "Escape", do: selectBlock },
  {
    key: "Enter",
    when: ({ mod }) => mod,
    do: ({ id }) => dispatchAndFocus({ type: "leaveMedia", id }),
  },
  { key: "Enter", do: ({ view, state }) => view.dispatch(breakLine(state.tr)) },
  { key: "Tab", do: moveToNextCell },
  { key: "Backspace", when: ({ atStart }) => atStart, do: nothing },
  { key: "Delete", when: ({ atEnd }) => atEnd, do: nothing },
  { when: isHeadingShortcut, do: nothing },
  { do: null },
]
