// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { newTableCells, tableCellsOf } from "#model/kinds/table.ts"
import { findBlock, initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setPane, setTree } from "#model/store/outlineStore.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import { pasteCells } from "./pasteCells.ts"

// Each case starts from a fresh store whose only block is a table with two rows of two empty
// cells.
beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  const props = { cells: newTableCells }
  setTree("note", treeFromSpecs([{ id: "t", kind: "table", content: [], props }], 0))
  setPane("main", { objectId: "note", scope: null })
})

/**
 * Draws a row per line with "|" between cells, so the untouched table is "|\n|".
 */
const drawn = (): string => {
  const cells = tableCellsOf(findBlock(outlineStore.getState().trees, "t")?.block) ?? []
  return cells.map(row => row.map(contentPlainText).join("|")).join("\n")
}

const table = (...rows: string[]): string =>
  `<table>${rows.map(row => `<tr><td>${row.split(" ").join("</td><td>")}</td></tr>`).join("")}</table>`

// The paste starts in the last cell, so the table has to grow. Two rows of two cells from [1, 1]
// end at [1 + 2 - 1, 1 + 2 - 1] = [2, 2], which makes it three by three and is where the caret
// goes.
test.each([
  [
    "rows of a spreadsheet",
    "1\t2\n3\t4\n",
    `<style>td {}</style>${table("1 2", "3 4")}`,
    "||\n|1|2\n|3|4",
    [2, 2],
  ],
  ["a single row", "1\t2\n", table("1 2"), "||\n|1|2", [1, 2]],
  ["a column", "1\n2\n", table("1", "2"), "|\n|1\n|2", [2, 1]],
  ["plain text with tabs", "1\t*2*\r\n3\t4", "", "||\n|1|*2*\n|3|4", [2, 2]],
])("%s fills the cells from the caret's on", (_what, text, html, after, last) => {
  const clipboard = fakeClipboard({ "text/plain": text, "text/html": html })
  expect(pasteCells("t", [1, 1], clipboard)).toBe(true)
  expect(drawn()).toBe(after)
  expect(outlineStore.getState().editing).toMatchObject({ id: "t", cell: last })
})

// These are no range of cells: a single cell, text without a table, list marks, or a table among
// other text.
test.each([
  ["one cell", "1", table("1")],
  ["lines", "1\n2", ""],
  ["a list item", "•\tBuy milk", ""],
  ["a list", "1.\tBuy milk\n2.\tCall Tom", ""],
  ["one line with a tab", "Name:\tAnna", ""],
  ["a table in a text", "see\n1\t2", `<p>see</p>${table("1 2")}`],
])("%s is text for the one cell", (_what, text, html) => {
  // False leaves the paste to the caller, so the table must stay as it was.
  expect(pasteCells("t", [0, 0], fakeClipboard({ "text/plain": text, "text/html": html }))).toBe(
    false,
  )
  expect(drawn()).toBe("|\n|")
})
