type ColumnAlignment = "left" | "center" | "right" | null

interface PipeTable {
  /** As written, the header row first. All rows have one width. */
  readonly rows: readonly (readonly string[])[]
  readonly align: readonly ColumnAlignment[]
  /** How many lines the table took, the header included. */
  readonly lines: number
}

/** Cut at the pipes that aren't escaped. */
const splitCells = (line: string): string[] => {
  const row = line.trim()
  const cells: string[] = []
  let from = row.startsWith("|") ? 1 : 0
  for (let at = from; at < row.length; at++) {
    if (row[at] === "\\") at++
    else if (row[at] === "|") {
      cells.push(row.slice(from, at).trim())
      from = at + 1
    }
  }
  if (from < row.length) cells.push(row.slice(from).trim())
  return cells
}

const alignmentOf = (cell: string): ColumnAlignment => {
  const [left, right] = [cell.startsWith(":"), cell.endsWith(":")]
  if (left) return right ? "center" : "left"
  return right ? "right" : null
}

/** A line that begins something else ends the table, as does one without columns. */
const endsTable = (line: string): boolean =>
  !line.includes("|") || /^\s*(?:[-*+]\s|\d{1,9}[.)]\s|#{1,6}\s|>|```|~~~)/.test(line)

/** More empty cells than this are not filled in: a few bytes could ask for any number of them. */
const mostPadding = 100_000

/** The table that begins with the header and goes on in the lines from `next`, if there is one. */
export const readPipeTable = (
  header: string,
  lines: readonly string[],
  next: number,
): PipeTable | null => {
  const names = splitCells(header)
  const rules = splitCells(lines[next] ?? "")
  const columns = names.length
  if (rules.length !== columns || !rules.every(rule => /^:?-+:?$/.test(rule))) return null
  const rows = [names]
  let padding = 0
  let end = next + 1
  for (; end < lines.length && !endsTable(lines[end]!); end++) {
    const cells = splitCells(lines[end]!)
    padding += Math.max(0, columns - cells.length)
    if (padding > mostPadding) break
    // Cells beyond the last column keep their text.
    const last = cells.slice(columns - 1).join(" | ")
    rows.push(
      Array.from(names, (_, column) => (column < columns - 1 ? (cells[column] ?? "") : last)),
    )
  }
  return { rows, align: rules.map(alignmentOf), lines: end - next + 1 }
}
