/** Reads tables from the clipboard, copied from web pages and spreadsheets. */
import { DOMParser, type Schema } from "prosemirror-model"
import { withoutCountlessRuns } from "#exchange/markdown/drawingLimits.ts"
import { linkifyText, normalizeLineEnds } from "#exchange/markdown/textScanners.ts"
import { joinContent, joinWithBreaks } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  pastedTableColumnLimit,
  pastedTableRowLimit,
  type TableCells,
  trimTableCells,
} from "#model/kinds/table.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { editorNodeToContent } from "../content/schema.ts"
import { isBlank, isWords } from "./pageLooks.ts"

/** Splits the text of inline code at its line ends, which become line breaks. */
const textLines = (text: string, marks: readonly InlineMark[]): InlineContent =>
  joinWithBreaks(text.split("\n").map(line => linkifyText(line, marks)))

/** Marks text that was copied from a note, in which every blank counts. */
const noteText = "[data-pm-slice], [style*='break-spaces']"

/** Whether a page shows the line ends of an element's text, as posts and chats do. */
const keepsLines = (element: Element): boolean => {
  const styled = element.closest<HTMLElement>("[style*='white-space']")
  return Boolean(styled?.style.whiteSpace.startsWith("pre"))
}

/** Keeps blanks between words behind a paragraph, which the parser drops if they stand alone. */
const keepBlanks = (root: Element): void => {
  for (const next of root.querySelectorAll("* + *")) {
    const blank = next.previousSibling!
    const before = blank.previousSibling
    // Browsers put text that has no element into a `span`.
    const isLoose = /^(?:#text|span)$/i.test(blank.nodeName) && blank.childNodes.length < 2
    if (!isLoose || !/^[ \t\r\n]+$/.test(blank.textContent!)) continue
    if (!isWords(before) || !isWords(next)) continue
    const isAlone = /\S$/.test(before!.textContent!) && /^\S/.test(next.textContent!)
    if (isAlone && !next.closest("pre, [style*='white-space: pre']")) blank.textContent = "\u00a0"
  }
}

/** The content of an element. Its paragraphs are joined by line breaks. */
export const htmlFragmentToContent = (element: Element, schema: Schema): InlineContent => {
  const nodes: InlineNode[] = []
  const isNoteText = Boolean(element.closest(noteText) ?? element.querySelector(noteText))
  // Browsers write blanks beside bold text, links and code as non-breaking ones.
  const textOf = (text: string) => (isNoteText ? text : text.replaceAll("\u00a0", " "))
  const preserveWhitespace = isNoteText || keepsLines(element)
  if (!preserveWhitespace) keepBlanks(element)
  const slice = DOMParser.fromSchema(schema).parseSlice(element, { preserveWhitespace })
  let isAfterParagraph = false
  slice.content.descendants((node, _from, paragraph) => {
    // Text can follow a paragraph without being in one.
    const isLoose = isAfterParagraph && !paragraph && node.type.name !== "hardBreak"
    const text = isLoose ? node.text?.trimStart() : node.text
    if (text === "") return false
    const last = nodes.at(-1)
    const isNewLine = (node.isTextblock || isLoose) && last && last.type !== "hardBreak"
    if (isNewLine) nodes.push({ type: "hardBreak" })
    if (!paragraph) isAfterParagraph = node.isTextblock
    if (node.isTextblock) return true
    const stored = editorNodeToContent(node.toJSON())
    if (stored.type !== "text") nodes.push(stored)
    else for (const part of textLines(textOf(text!), stored.marks ?? [])) nodes.push(part)
    return false
  })
  // Pages and mails often end a text with line breaks that don't show.
  while (!isNoteText && nodes.at(-1)?.type === "hardBreak") nodes.pop()
  return withoutCountlessRuns(joinContent(nodes))
}

const childrenNamed = (parent: Element, name: RegExp): Element[] =>
  [...parent.children].filter(({ tagName }) => name.test(tagName))

export const tableRows = (table: Element): Element[] =>
  childrenNamed(table, /^(?:tr|thead|tbody|tfoot)$/i).flatMap(child =>
    /^tr$/i.test(child.tagName) ? [child] : childrenNamed(child, /^tr$/i),
  )

export const rowCells = (row: Element): Element[] => childrenNamed(row, /^t[dh]$/i)

const lineTags =
  "article, blockquote, br, dd, div, dt, figcaption, h1, h2, h3, h4, h5, h6, li, p, pre, section, summary, td, th"

/** Replaces a table inside of a cell by lines: one for its caption and one for each row. */
const flattenTable = (table: Element): void => {
  // Text in separate lines must stay apart.
  for (const line of table.querySelectorAll(lineTags)) {
    line.before(" ")
    line.after(" ")
  }
  const lines = table.ownerDocument.createElement("div")
  const caption = childrenNamed(table, /^caption$/i)
  for (const cells of [caption, ...tableRows(table).map(rowCells)]) {
    const line = lines.ownerDocument.createElement("p")
    for (const cell of cells.filter(cell => !isBlank(cell))) {
      for (const element of cell.querySelectorAll(":not(a[href])")) {
        while (element.firstChild) element.before(element.firstChild)
        element.remove()
      }
      if (line.firstChild) line.append(" ")
      for (const node of [...cell.childNodes]) line.append(node)
    }
    if (line.firstChild) lines.append(line)
  }
  table.replaceWith(lines)
}

export const htmlCellToContent = (cell: Element, schema: Schema): InlineContent => {
  const copy = cell.cloneNode(true) as Element
  for (const control of copy.querySelectorAll(
    "button, svg, script, style, input, select, textarea",
  )) {
    control.remove()
  }
  for (const table of copy.querySelectorAll("table")) {
    if (copy.contains(table)) flattenTable(table)
  }
  return htmlFragmentToContent(copy, schema)
}

const spanOf = (cell: Element, attribute: "colspan" | "rowspan", limit: number): number => {
  const span = Number.parseInt(cell.getAttribute(attribute) ?? "", 10)
  return clamp(span || 1, 1, limit)
}

const columnCount = (rows: readonly Element[]): number =>
  rows.slice(0, 50).reduce((widest, row) => {
    const spans = rowCells(row).map(cell => spanOf(cell, "colspan", pastedTableColumnLimit))
    return Math.max(
      widest,
      spans.reduce((sum, span) => sum + span, 0),
    )
  }, 0)

interface ReadTable {
  readonly cells: TableCells
  /** The number of rows in the whole table. Undefined if nothing was cut off. */
  readonly cut?: number
}

export const htmlTableToCells = (table: Element, schema: Schema): ReadTable | null => {
  const rows = tableRows(table)
  const kept = rows.slice(0, pastedTableRowLimit(columnCount(rows)))
  const grid: (InlineContent | undefined)[][] = kept.map(() => [])
  let isCut = kept.length < rows.length
  kept.forEach((row, top) => {
    let column = 0
    for (const cell of rowCells(row)) {
      while (grid[top]![column]) column++
      if (column >= pastedTableColumnLimit) {
        isCut ||= Boolean(cell.textContent.trim())
        continue
      }
      const width = spanOf(cell, "colspan", pastedTableColumnLimit - column)
      const height = spanOf(cell, "rowspan", kept.length - top)
      for (let y = top; y < top + height; y++) {
        for (let x = column; x < column + width; x++) grid[y]![x] ??= []
      }
      grid[top]![column] = htmlCellToContent(cell, schema)
      column += width
    }
  })
  const cells = trimTableCells(grid.map(row => Array.from(row, cell => cell ?? [])))
  if (!cells) return null
  return isCut ? { cells, cut: rows.length } : { cells }
}

export const showTablePasteCut = (rows: number): void => {
  showToast(translate("tableBlock.pasteCut", { rows }), { id: "table-paste-cut", duration: 6000 })
}

// Plain text

/** Ordinary text, or rows that were copied from a spreadsheet. */
type PastedPart = string | PastedRows

export interface PastedRows {
  readonly rows: readonly (readonly string[])[]
  /** The number of rows that were copied. There are fewer in `rows` if the table was too large. */
  readonly total: number
  /** Set if columns were cut off. */
  readonly narrowed?: true
}

/** The marks of list items in plain text: •, 1., iv. or 十一、. Most have a tab behind them. */
const listMarks =
  /^[ \t]*(?:[^\p{L}\p{N}\s]|o|[(（]?(?:\p{N}{1,4}|\p{L}|[ivxIVX一二三四五六七八九十]{2,4})[.)）、])(?: |\t(?=[^\t\n]*$))/gmu

export const withoutListMarks = (text: string): string => text.replace(listMarks, "")

const countTabs = (line: string): number => line.split("\t").length - 1

const readRows = (lines: readonly string[], tabs: number): PastedRows => {
  const cells = lines
    .slice(0, pastedTableRowLimit(tabs + 1))
    .map(line => line.split("\t").map(cell => cell.trim()))
  const isNarrowed = cells.some(row => row.slice(pastedTableColumnLimit).some(Boolean))
  return {
    rows: cells.map(row => row.slice(0, pastedTableColumnLimit)),
    total: lines.length,
    ...(isNarrowed && { narrowed: true }),
  }
}

/** Splits a text into tables and the text between them. Null if it has no table, or code. */
export const detectPastedTables = (text: string): PastedPart[] | null => {
  if (!text.includes("\t")) return null
  const source = normalizeLineEnds(text)
  if (/^[^\S\n]*(?:```|~~~)/m.test(source)) return null
  const lines = source.split("\n")
  const parts: PastedPart[] = []
  let hasTable = false
  let textFrom = 0
  const endText = (to: number): void => {
    const plain = lines.slice(textFrom, to).join("\n")
    if (plain.trim()) parts.push(plain)
  }
  for (let from = 0, to = 0; from < lines.length; from = to) {
    const tabs = countTabs(lines[from]!)
    for (to = from + 1; tabs && to < lines.length && countTabs(lines[to]!) === tabs; ) to++
    const run = lines.slice(from, to)
    // Tabs that indent a line or follow a list mark don't make columns.
    if (run.length < 2 || !run.some(line => /\S\t/.test(withoutListMarks(line)))) continue
    endText(from)
    parts.push(readRows(run, tabs))
    hasTable = true
    textFrom = to
  }
  endText(lines.length)
  return hasTable ? parts : null
}
