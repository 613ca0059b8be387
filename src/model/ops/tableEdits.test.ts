/*
 * Runs one table operation at a time on a single table and compares the props that come out. A
 * shared helper builds the block, applies the operation and, for edits of cells, also checks that
 * the block's content still repeats them. Two tests follow the colours, alignment and widths while
 * the grid changes its size, and a list of cases covers limits, defaults and refused input.
 */
import { expect, test } from "vitest"
import { editTestTree } from "../../../harness/editTestTree.ts"
import type { BlockProps, BlockSpec } from "../blocks/block.ts"
import { textToContent } from "../content/contentText.ts"
import { tableText } from "../kinds/table.ts"
import { tableOps } from "./tableEdits.ts"
import type { TreeOpOf } from "./treeOp.ts"

type TableOp = TreeOpOf<keyof typeof tableOps>

/**
 * Each string is a row and its spaces part the cells, so "a b" and "c d" make a grid of two by
 * two.
 */
const grid = (...rows: string[]) => rows.map(row => row.split(" ").map(textToContent))

const tableSpec = (props: BlockProps): BlockSpec => ({ id: "t", kind: "table", content: [], props })

/**
 * Gives the props after the edit, or undefined when the operation was refused and there are no
 * blocks to look at.
 */
const edit = (props: BlockProps, op: object): BlockProps | undefined => {
  const { blocks } = editTestTree(tableOps, [tableSpec(props)], { id: "t", ...op } as TableOp)
  const table = blocks?.[0]
  if (table && "cells" in props) {
    const isCellEdit = ["setTableCell", "fillTableCells", "tableAxis"].includes(
      (op as TableOp).type,
    )
    // The table starts with empty content, so this holds only if the edit has written the text
    // along with the cells.
    if (isCellEdit) expect(table.content).toEqual(tableText(table.props!.cells as never))
  }
  return table?.props
}

const cells = grid("a b", "c d")

test("rows and columns come and go with their colours, alignment and widths", () => {
  const props = {
    cells: grid("a b c", "d e f"),
    cellColors: [
      ["#fef08a", null, null],
      [null, null, null],
    ],
    align: ["left", null, "right"],
    colWidths: [0.5, 0.3, 0.2],
  }
  // The only colour stood in the removed column, so cellColors goes too. The widths left, 0.3 and
  // 0.2, are scaled to a sum of 1.
  expect(edit(props, { type: "tableAxis", axis: "column", index: 0, remove: true })).toEqual({
    cells: grid("b c", "e f"),
    align: [null, "right"],
    colWidths: [0.6, 0.4],
  })
  // An index equal to the number of columns adds one at the end.
  const wider = edit(props, { type: "tableAxis", axis: "column", index: 3, remove: false })
  expect(wider?.cells).toEqual([
    [...props.cells[0]!, []],
    [...props.cells[1]!, []],
  ])
  // The new column takes a quarter and the others shrink to three quarters: 0.5 becomes 0.375.
  expect(wider?.colWidths).toEqual([0.375, 0.225, 0.15, 0.25].map(share => expect.closeTo(share)))
  expect(edit(props, { type: "tableAxis", axis: "row", index: 2, remove: false })).toMatchObject({
    cells: [...props.cells, [[], [], []]],
    cellColors: [...props.cellColors, [null, null, null]],
  })
})

test("a range of cells goes in where it fits, and the table grows for the rest", () => {
  const props = {
    cells,
    colWidths: [0.5, 0.5],
    cellColors: [
      ["#fef08a", null],
      [null, null],
    ],
  }
  // Two by two cells from row 1, column 1 reach index 2 both ways, so the table grows to three by
  // three.
  const fill = { type: "fillTableCells", row: 1, column: 1, cells: grid("x y", "z w") }
  expect(edit(props, fill)).toEqual({
    cells: [
      [...cells[0]!, []],
      [cells[1]![0], ...grid("x y")[0]!],
      [[], ...grid("z w")[0]!],
    ],
    colWidths: [1, 1, 1].map(() => expect.closeTo(1 / 3)),
    cellColors: [
      ["#fef08a", null, null],
      [null, null, null],
      [null, null, null],
    ],
  })
  // The range must start in a cell that exists, and row 2 is already outside.
  expect(edit(props, { ...fill, row: 2 })).toBeUndefined()
})

// A case holds its name, the props before, the operation and the props after, where undefined
// stands for no change. Values that equal a default are expected to vanish: the header row is on
// and the header column off unless stored otherwise. A colour list smaller than the grid is
// allowed as input, and widths of 2 and 1 come out as shares with four decimals.
test.each<[string, BlockProps, object, BlockProps | undefined]>([
  [
    "the last row stays",
    { cells: [cells[0]] },
    { type: "tableAxis", axis: "row", index: 0, remove: true },
    undefined,
  ],
  [
    "no row behind the last",
    { cells },
    { type: "tableAxis", axis: "row", index: 3, remove: false },
    undefined,
  ],
  [
    "no half rows",
    { cells },
    { type: "tableAxis", axis: "row", index: 0.5, remove: false },
    undefined,
  ],
  [
    "a missing cell",
    { cells },
    { type: "setTableCell", row: 2, column: 0, content: [] },
    undefined,
  ],
  [
    "an equal cell",
    { cells },
    { type: "setTableCell", row: 0, column: 0, content: textToContent("a") },
    undefined,
  ],
  [
    "stored cells that are no grid",
    { cells: "a b" },
    { type: "setTableCell", row: 0, column: 0, content: [] },
    undefined,
  ],
  [
    "shares of the width",
    { cells },
    { type: "setTableWidths", widths: [2, 1] },
    { cells, colWidths: [0.6667, 0.3333] },
  ],
  [
    "widths that don't fit",
    { cells },
    { type: "setTableWidths", widths: [1, Number.NaN] },
    undefined,
  ],
  ["no widths to forget", { cells }, { type: "setTableWidths", widths: null }, undefined],
  [
    "no header row",
    { cells },
    { type: "setTableHeader", which: "row", on: false },
    { cells, headerRow: false },
  ],
  [
    "a usual header row",
    { cells, headerRow: false },
    { type: "setTableHeader", which: "row", on: true },
    { cells },
  ],
  [
    "a header column",
    { cells },
    { type: "setTableHeader", which: "column", on: true },
    { cells, headerColumn: true },
  ],
  [
    "no header column anyway",
    { cells },
    { type: "setTableHeader", which: "column", on: false },
    undefined,
  ],
  [
    "a first colour",
    { cells },
    { type: "setTableCellColor", row: 0, column: 1, color: "#bbf7d0" },
    {
      cells,
      cellColors: [
        [null, "#bbf7d0"],
        [null, null],
      ],
    },
  ],
  [
    "the last colour",
    { cells, cellColors: [["#bbf7d0"]] },
    { type: "setTableCellColor", row: 0, column: 0, color: null },
    { cells },
  ],
  [
    "a colour of one's own",
    { cells },
    { type: "setTableCellColor", row: 0, column: 0, color: "url(x)" },
    undefined,
  ],
])("%s", (_name, props, op, expected) => {
  // toEqual treats a prop that is undefined like one that is absent, so either way of dropping a
  // prop passes.
  expect(edit(props, op)).toEqual(expected)
})
