import { normalizeWidths, tableCellsOf, tableText } from "#model/kinds/table.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

/**
 * A row or column of a table, with its cells as texts that are quick to compare. Tables are merged cell by
 * cell. Since their lines have no ids, those of each version are first matched with the lines of the
 * version that both devices started from.
 */
type Line = readonly string[]

const blank = "[]"

const textsOf = (line: Line): Line => line.filter(text => text !== blank)

/** Whether two lines are equal. Only the texts count, since added columns move the cells. */
const sameLine = (a: Line | undefined, b: Line | undefined): boolean =>
  a && b && a.length !== b.length ? sameValue(textsOf(a), textsOf(b)) : sameValue(a, b)

/** How much two lines have in common. Empty lines match best with each other. */
const likeness = (a: Line, b: Line): number => {
  const known = a.length === b.length ? null : new Set(b)
  const isCommon = (text: string, at: number) => (known ? known.has(text) : text === b[at])
  let common = 0
  for (let at = 0; at < a.length; at++) if (a[at] !== blank && isCommon(a[at]!, at)) common++
  return common * 2 + Number(sameLine(a, b))
}

/** Above this number of compared cells, lines are matched by their order only. */
const mostCompared = 1_000_000

const cellsIn = (lines: readonly Line[]): number =>
  lines.reduce((sum, { length }) => sum + length, 0)

/** For each line its index in `old`, or -1 for a new one. The order stays the same. */
const matchLines = (old: readonly Line[], lines: readonly Line[]): readonly number[] => {
  const places = lines.map(() => -1)
  const shorter = Math.min(old.length, lines.length)
  let start = 0
  while (start < shorter && sameLine(old[start], lines[start])) places[start] = start++
  let end = 0
  while (end < shorter - start && sameLine(old.at(-1 - end), lines.at(-1 - end))) {
    places[lines.length - ++end] = old.length - end
  }
  const [height, width] = [old.length - start - end, lines.length - start - end]
  // Each line is compared with each line of the other version.
  const compared =
    cellsIn(old.slice(start, start + height)) * width +
    cellsIn(lines.slice(start, start + width)) * height
  if (Math.max(height * width, compared / 2) > mostCompared) {
    for (let at = start; at < start + Math.min(height, width); at++) places[at] = at
    return places
  }
  /** The best likeness of all lines from two given ones on. */
  const best = Array.from({ length: height + 1 }, () => new Array<number>(width + 1).fill(0))
  const paired = (i: number, j: number) =>
    best[i + 1]![j + 1]! + 1 + likeness(old[start + i]!, lines[start + j]!)
  for (let i = height - 1; i >= 0; i--) {
    for (let j = width - 1; j >= 0; j--) {
      best[i]![j] = Math.max(paired(i, j), best[i + 1]![j]!, best[i]![j + 1]!)
    }
  }
  for (let i = 0, j = 0; i < height && j < width; ) {
    if (best[i]![j] === paired(i, j)) places[start + j++] = start + i++
    else if (best[i]![j] === best[i + 1]![j]) i++
    else j++
  }
  return places
}

type Side = "now" | "next"

/** The version that both devices started from, the stored one (`now`) and the later device's (`next`). */
type Versions<Value> = Readonly<Record<Side | "old", Value>>

/** A row or column of the merged table: its index in each version that has it. */
type Merged = Partial<Versions<number>>

/** Whether a line has text that the old one lacks. */
const saysMore = (old: Line, line: Line): boolean => {
  const known = new Set(old)
  return line.some(text => text !== blank && !known.has(text))
}

/** Matches the lines of all versions. A removed line stays if the other side has written in it. */
const mergeLines = (lines: Versions<readonly Line[]>): readonly Merged[] => {
  const places = { now: matchLines(lines.old, lines.now), next: matchLines(lines.old, lines.next) }
  const reached = { now: 0, next: 0 }
  const merged: Merged[] = []
  const takeUntil = (side: Side, end: number) => {
    while (reached[side] < end) merged.push({ [side]: reached[side]++ })
  }
  const endOfNew = (side: Side) => {
    let end = reached[side]
    while (places[side][end] === -1) end++
    return end
  }
  /**
   * Adds new lines. A line that both sides have is added once, since a device can send it again after
   * another has brought it back.
   */
  const takeNew = () => {
    const [startNow, startNext] = [reached.now, reached.next]
    const [endNow, endNext] = [endOfNew("now"), endOfNew("next")]
    const added = lines.next.slice(startNext, endNext)
    const twins = matchLines(lines.now.slice(startNow, endNow), added)
    for (const [index, line] of added.entries()) {
      const now = startNow + twins[index]!
      if (now < startNow || !saysMore([], line) || !sameLine(lines.now[now], line)) continue
      takeUntil("now", now)
      takeUntil("next", startNext + index)
      merged.push({ now: reached.now++, next: reached.next++ })
    }
    takeUntil("now", endNow)
    takeUntil("next", endNext)
  }
  const take = (side: Side, old: number): Merged =>
    places[side][reached[side]] === old ? { [side]: reached[side]++ } : {}
  for (let at = 0; ; at++) {
    takeNew()
    const old = lines.old[at]
    if (!old) return merged
    const line: Merged = { old: at, ...take("now", at), ...take("next", at) }
    const { now, next } = line
    const isKept =
      (now !== undefined && next !== undefined) ||
      (now !== undefined && saysMore(old, lines.now[now]!)) ||
      (next !== undefined && saysMore(old, lines.next[next]!))
    if (isKept) merged.push(line)
  }
}

interface Table {
  readonly props: Readonly<Record<string, unknown>>
  readonly rows: readonly Line[]
  readonly width: number
}

/**
 * The most cells, since a merge on the server holds up all other requests. A single long row among many
 * short ones would also make a table that nobody can use.
 */
const mostCells = 10_000

const readTable = (text: unknown): Table | null => {
  const props = typeof text === "string" ? parseJsonText(text) : null
  const cells = isRecord(props) ? tableCellsOf({ kind: "table", props }) : null
  if (!isRecord(props) || !cells) return null
  const width = cells.reduce((widest, row) => Math.max(widest, row.length), 0)
  if (cells.length * width > mostCells) return null
  return { props, rows: cells.map(row => row.map(cell => JSON.stringify(cell))), width }
}

const itemAt = (list: unknown, index: number | undefined): unknown =>
  Array.isArray(list) && index !== undefined ? list[index] : undefined

/** Merges colours, alignment and widths. Where both sides have changed one, the later device's counts. */
const mergeLooks = (
  tables: Versions<Table>,
  rows: readonly Merged[],
  columns: readonly Merged[],
): Table["props"] => {
  const { old, now, next } = tables
  const sideOf = (name: string): Side =>
    sameValue(old.props[name], next.props[name]) ? "now" : "next"
  const perColumn = (name: string, other: unknown) => {
    const side = sideOf(name)
    const list = tables[side].props[name]
    return Array.isArray(list)
      ? columns.map(column => itemAt(list, column[side]) ?? other)
      : undefined
  }
  const colors = rows.map(row =>
    columns.map(column => {
      const colorIn = (side: Side | "old") =>
        itemAt(itemAt(tables[side].props.cellColors, row[side]), column[side]) ?? null
      return colorIn(colorIn("next") === colorIn("old") ? "now" : "next")
    }),
  )
  const widths = perColumn("colWidths", 1 / columns.length)
  const names = Object.keys({ ...now.props, ...next.props })
  return {
    ...Object.fromEntries(names.map(name => [name, tables[sideOf(name)].props[name]])),
    cellColors: colors.some(row => row.some(color => color !== null)) ? colors : undefined,
    align: perColumn("align", null),
    colWidths: widths && normalizeWidths(widths, columns.length),
  }
}

interface MergedTable {
  readonly props: string
  /** The text of all cells. */
  readonly content: string
  /** Whether both sides have written in the same cell. It keeps the stored text. */
  readonly isClash: boolean
}

/** Merges the stored props of three versions of a table. Null if one of them isn't a table. */
export const mergeTables = (then: unknown, now: unknown, next: unknown): MergedTable | null => {
  const [old, present, wanted] = [then, now, next].map(readTable)
  if (!old || !present || !wanted) return null
  const tables = { old, now: present, next: wanted }
  const rows = mergeLines({ old: old.rows, now: present.rows, next: wanted.rows })
  const textIn = (side: Side | "old", row: Merged, column: number | undefined) =>
    tables[side].rows[row[side] ?? -1]?.[column ?? -1]
  const columnsOf = (side: Side | "old"): Line[] =>
    Array.from({ length: tables[side].width }, (_, column) =>
      rows.map(row => textIn(side, row, column) ?? blank),
    )
  const columns = mergeLines({
    old: columnsOf("old"),
    now: columnsOf("now"),
    next: columnsOf("next"),
  })

  let isClash = false
  const mergeCell = (row: Merged, column: Merged): string => {
    const textOf = (side: Side | "old") => textIn(side, row, column[side])
    const [was, is, wants] = [textOf("old"), textOf("now"), textOf("next")]
    if (wants === undefined || wants === was || wants === is) return is ?? wants ?? blank
    // If one side has emptied a cell and the other has changed it, the text stays.
    if (is === undefined || is === was || is === blank) return wants
    if (wants !== blank) isClash = true
    return is
  }
  const cells = rows.map(row => columns.map(column => JSON.parse(mergeCell(row, column))))
  const props = { ...mergeLooks(tables, rows, columns), cells }
  return { props: JSON.stringify(props), content: JSON.stringify(tableText(cells)), isClash }
}
