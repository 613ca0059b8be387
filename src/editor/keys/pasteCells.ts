/** A range of cells from a spreadsheet or a page goes into the cells of a table, from the caret's on. */
import { flushSync } from "react-dom"
import { joinWithBreaks } from "#model/content/contentText.ts"
import type { CellPlace, TableCells } from "#model/kinds/table.ts"
import { dispatch, setEditing } from "#model/store/outlineStore.ts"
import { blocksFlavor, pastedCells } from "../content/blockClipboard.ts"
import { editorSchema } from "../content/schema.ts"
import { parseClipboardHtml } from "../foreign/htmlReader.ts"
import { htmlTableToCells, showTablePasteCut } from "../foreign/htmlTables.ts"
import { detectPastedTables } from "../foreign/pastedTables.ts"
import { plainTextOf } from "./pastedText.ts"
import { resolvePastedLinks } from "./pasteInline.ts"

const cellsOfHtml = (html: string, text: string): TableCells | null => {
  const body = /<table/i.test(html) ? parseClipboardHtml(html, text) : null
  for (const style of body?.querySelectorAll("style") ?? []) style.remove()
  const table = body?.querySelector("table")
  // A table among other text is text.
  if (!body || table?.textContent.trim() !== body.textContent.trim()) return null
  const read = htmlTableToCells(table, editorSchema)
  if (read?.cut) showTablePasteCut(read.cells.length)
  return read?.cells ?? null
}

/** Text among the rows, or the mark of a list item, makes it a text. */
const cellsOfText = (text: string): TableCells | null => {
  const [read, ...others] = detectPastedTables(text.replace(/\n$/, "")) ?? []
  return read && typeof read !== "string" && !others.length ? pastedCells(read) : null
}

/** False when the clipboard holds no range, or only one cell, whose text goes in as text. */
export const pasteCells = (id: string, [row, column]: CellPlace, clipboard: DataTransfer) => {
  if (clipboard.getData(blocksFlavor)) return false
  const text = plainTextOf(clipboard)
  const read = cellsOfHtml(clipboard.getData("text/html"), text) ?? cellsOfText(text)
  if (!read || (read.length === 1 && read[0]!.length === 1)) return false
  const [table] = resolvePastedLinks([
    { kind: "table", content: joinWithBreaks(read.flat()), props: { cells: read } },
  ])
  const cells = table!.props!.cells as TableCells
  const last: CellPlace = [row + cells.length - 1, column + cells[0]!.length - 1]
  flushSync(() => {
    dispatch({ type: "fillTableCells", id, row, column, cells })
    setEditing({ id, cell: last, caret: "end" })
  })
  return true
}
