import { tableCellsOf } from "#model/kinds/table.ts"
import { dispatch, dispatchAndFocus, setEditing } from "#model/store/outlineStore.ts"
import {
  headingShortcutKind,
  type KeyPress,
  type KeyRule,
  nothing,
  selectBlock,
} from "./keyPress.ts"

const insertBreak = ({ view, state }: KeyPress): void => {
  const lineBreak = state.schema.nodes.hardBreak!.create()
  view.dispatch(state.tr.replaceSelectionWith(lineBreak).scrollIntoView())
}

/** To the next or previous cell; past the last one the table gets another row. */
const moveToNextCell = ({ id, pane, cell, shift }: KeyPress): void => {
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
  { when: ({ key }) => key === "Escape", do: selectBlock },
  {
    when: ({ key, mod }) => key === "Enter" && mod,
    do: ({ id }) => dispatchAndFocus({ type: "leaveMedia", id }),
  },
  { when: ({ key }) => key === "Enter", do: insertBreak },
  { when: ({ key }) => key === "Tab", do: moveToNextCell },
  { when: ({ key, atStart }) => key === "Backspace" && atStart, do: nothing },
  { when: ({ key, atEnd }) => key === "Delete" && atEnd, do: nothing },
  { when: press => headingShortcutKind(press) !== undefined, do: nothing },
  { when: () => true, do: null },
]
