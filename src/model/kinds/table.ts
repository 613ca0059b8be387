import type { Block, BlockProps } from "../blocks/block.ts"
import { kindHolds } from "../blocks/blockKinds.ts"
import { isContentEmpty, joinWithBreaks } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { repairContent } from "../content/storedContent.ts"

/** Rows of cells. The first row tells how many columns there are. */
export type TableCells = readonly (readonly InlineContent[])[]

/** The colours that a cell can have. */
export const tablePalette = ["#fef08a", "#bbf7d0", "#bfdbfe", "#fbcfe8", "#e9d5ff"] as const

export const newTableCells: TableCells = [
  [[], []],
  [[], []],
]

/** A pasted table has up to 50 columns and 2000 cells. */
export const pastedTableColumnLimit = 50

export const pastedTableRowLimit = (columns: number): number =>
  Math.max(1, Math.floor(2000 / Math.max(1, Math.min(pastedTableColumnLimit, columns))))

/** The cells of a table block, or null when it is none or its stored cells are no grid. */
export const tableCellsOf = (
  block: Pick<Block, "kind" | "props"> | undefined,
): TableCells | null => {
  const cells = kindHolds(block?.kind, "cells") ? block?.props?.cells : null
  const isGrid =
    Array.isArray(cells) && cells.every(row => Array.isArray(row) && row.every(Array.isArray))
  return isGrid ? (cells as TableCells) : null
}

/** Which headers the table has. By default that is the top row; only other choices are stored. */
export const tableHeaders = (props: BlockProps | undefined) => ({
  row: props?.headerRow !== false,
  column: props?.headerColumn === true,
})

/** Stored props with sound cells; the same props when nothing is wrong with them. */
export const repairTableProps = (props: BlockProps): BlockProps => {
  const { cells } = props
  if (!Array.isArray(cells) || !cells.every(Array.isArray)) return props
  const repaired: unknown[][] = cells.map(row => row.map(repairContent))
  const isSound = repaired.every((row, at) =>
    row.every((cell, column) => cell === cells[at]![column]),
  )
  return isSound ? props : { ...props, cells: repaired }
}

/** The place of a cell, counted from 0. */
export type CellPlace = readonly [row: number, column: number]

/** The content of a cell. Undefined if there is no such cell. */
export const cellContentAt = (
  block: Block | undefined,
  [row, column]: CellPlace,
): InlineContent | undefined => tableCellsOf(block)?.[row]?.[column]

type Line = readonly string[]

/**
 * The new index of a row or column after others were inserted or removed. Their place is found by
 * comparing the cells, and their number by the lengths.
 */
const movedLine = (before: readonly Line[], after: readonly Line[], index: number): number => {
  const [fewer, more] = before.length < after.length ? [before, after] : [after, before]
  const shift = more.length - fewer.length
  const likeness = (line: Line, other: Line | undefined) =>
    line.filter(cell => cell !== "[]" && other?.includes(cell)).length
  let [place, best, sum] = [0, 0, 0]
  fewer.forEach((line, at) => {
    sum += likeness(line, more[at]) - likeness(line, more[at + shift])
    if (sum >= best) [place, best] = [at + 1, sum]
  })
  if (index < place) return index
  if (before === fewer) return index + shift
  return index < place + shift ? Math.min(place, after.length - 1) : index - shift
}

/** The new place of a cell after another device has inserted or removed rows or columns. */
export const movedCell = (
  before: TableCells,
  after: TableCells,
  [row, column]: CellPlace,
): CellPlace => {
  const rowsOf = (cells: TableCells): Line[] =>
    cells.map(line => line.map(cell => JSON.stringify(cell)))
  const columnsOf = (cells: TableCells): Line[] =>
    (cells[0] ?? []).map((_, at) => cells.map(line => JSON.stringify(line[at] ?? [])))
  return [
    movedLine(rowsOf(before), rowsOf(after), row),
    movedLine(columnsOf(before), columnsOf(after), column),
  ]
}

/** The content of a table block repeats its cells, so that search and links find what they hold. */
export const tableText = (cells: TableCells): InlineContent => joinWithBreaks(cells.flat())

const sum = (numbers: readonly number[]): number => numbers.reduce((total, n) => total + n, 0)

const inShares = (widths: readonly number[]): number[] => {
  const total = sum(widths)
  return widths.map(width => width / total)
}

/** The widths of the columns as parts of 1. If the stored widths don't fit the columns, all are equal. */
export const normalizeWidths = (widths: unknown, columns: number): number[] => {
  const fits =
    Array.isArray(widths) &&
    widths.length === columns &&
    widths.every(width => Number.isFinite(width) && width > 0)
  return fits ? inShares(widths) : Array(columns).fill(1 / columns)
}

/** Moves the border after a column; the two columns beside it keep their sum. */
export const resizeColumnPair = (
  widths: readonly number[],
  index: number,
  delta: number,
  minWidth: number,
): readonly number[] => {
  const [left, right] = [widths[index], widths[index + 1]]
  if (left === undefined || right === undefined) return widths
  const pair = left + right
  const least = Math.min(minWidth, pair / 2)
  const width = Math.min(pair - least, Math.max(least, left + delta))
  return widths.toSpliced(index, 2, width, pair - width)
}

export const insertColumnWidth = (widths: readonly number[], index: number): number[] => {
  const share = 1 / (widths.length + 1)
  return widths.map(width => width * (1 - share)).toSpliced(index, 0, share)
}

export const removeColumnWidth = (widths: readonly number[], index: number): number[] =>
  inShares(widths.toSpliced(index, 1))

/** Removes empty rows and columns at the end. Null if all cells are empty. */
export const trimTableCells = (cells: TableCells): TableCells | null => {
  const filled = cells.map(row => row.findLastIndex(cell => !isContentEmpty(cell)) + 1)
  const rows = filled.findLastIndex(width => width > 0) + 1
  if (!rows) return null
  const columns = filled.reduce((widest, width) => Math.max(widest, width), 0)
  return cells
    .slice(0, rows)
    .map(row => Array.from({ length: columns }, (_, column) => row[column] ?? []))
}
