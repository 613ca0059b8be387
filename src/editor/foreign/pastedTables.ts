import { pastedTableColumnLimit, pastedTableRowLimit } from "#model/kinds/table.ts"
import { normalizeLineEnds } from "#shared/lib/normalizeLineEnds.ts"

/** A stretch of ordinary text, or rows copied from a spreadsheet. */
type PastedPart = string | PastedRows

export interface PastedRows {
  readonly rows: readonly (readonly string[])[]
  /** How many rows there were; more than `rows` when the table was too large. */
  readonly total: number
  /** There were more columns than the rows have. */
  readonly narrowed?: true
}

/** In plain text, list items have their marks, mostly with a tab behind them: •, 1., iv. or 十一、 */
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

/** Null when the text holds no table. Text with code in it is never read as one. */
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
    // Tabs that only indent, or stand behind the marks of a list, are no columns.
    if (run.length < 2 || !run.some(line => /\S\t/.test(withoutListMarks(line)))) continue
    endText(from)
    parts.push(readRows(run, tabs))
    hasTable = true
    textFrom = to
  }
  endText(lines.length)
  return hasTable ? parts : null
}
