/*
 * Edits tables whose cells live in the props while the block's content repeats them as text.
 * Handlers read the table through one guard, which gives null for anything without a valid grid,
 * and refuse positions that don't exist. Edits of cells write both forms in one step, while
 * widths, headers and colours change a single prop. When the grid changes its shape, the colours
 * are fitted to it, and a prop that would say nothing is dropped.
 */
import { sameValue } from "#shared/lib/sameValue.ts"
import type { Block, BlockProps } from "../blocks/block.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import {
  insertColumnWidth,
  normalizeWidths,
  removeColumnWidth,
  type TableCells,
  tableCellsOf,
  tableHeaders,
  tablePalette,
  tableText,
} from "../kinds/table.ts"
import { propsWith, setProp } from "./blockContent.ts"
import type { OpHandlers } from "./treeOp.ts"

/** The cells and the content that repeats them change together. */
export const setTableCells = (
  tree: TreeDraft,
  block: Block,
  cells: TableCells,
  now: number,
  props: BlockProps | undefined = block.props,
): boolean =>
  tree.edit(block.id, { content: tableText(cells), props: propsWith(props, "cells", cells) }, now)

/**
 * Copies the grid and the one row that changes. The cell must exist, because `with` throws outside
 * the array, so callers look it up first.
 */
export const withCell = (
  cells: TableCells,
  row: number,
  column: number,
  content: TableCells[number][number],
): TableCells => cells.with(row, cells[row]!.with(column, content))

/**
 * One entry per cell, where null means no colour.
 */
type Colors = (string | null)[][]

/** The colours in the shape of the cells, whatever is stored. */
const colorsOf = (cells: TableCells, props: BlockProps | undefined): Colors => {
  // Stored data may have any shape. Missing or odd entries become null and surplus ones fall away:
  // [["#bbf7d0"]] on a grid of two by two gives one colour and three nulls. The arrays are new, so
  // a caller may write into them.
  const stored: unknown = props?.cellColors
  return cells.map((row, r) => {
    const colors: unknown = Array.isArray(stored) ? stored[r] : null
    return row.map((_, c) => {
      const color: unknown = Array.isArray(colors) ? colors[c] : null
      return typeof color === "string" ? color : null
    })
  })
}

/**
 * A grid without a single colour becomes undefined, so the prop isn't kept for nothing.
 */
const colorsOrNone = (colors: Colors): Colors | undefined =>
  colors.some(row => row.some(color => color !== null)) ? colors : undefined

const headerNames = { row: "headerRow", column: "headerColumn" } as const

/** The table with its cells, or null when the block is no table. */
const tableOf = (tree: TreeDraft, id: string): { block: Block; cells: TableCells } | null => {
  const block = tree.blocks.get(id)
  const cells = tableCellsOf(block)
  return block && cells ? { block, cells } : null
}

export const tableOps: OpHandlers<
  | "setTableCell"
  | "fillTableCells"
  | "tableAxis"
  | "setTableWidths"
  | "setTableHeader"
  | "setTableCellColor"
> = {
  setTableCell: (tree, { id, row, column, content }, { now }) => {
    const table = tableOf(tree, id)
    const cell = table?.cells[row]?.[column]
    // An empty cell is an empty array and passes this test; only a missing one is refused.
    if (!table || !cell || sameValue(cell, content)) return false
    return setTableCells(tree, table.block, withCell(table.cells, row, column, content), now)
  },

  fillTableCells: (tree, { id, row, column, cells: added }, { now }) => {
    const table = tableOf(tree, id)
    const columns = table?.cells[0]?.length
    if (!table || !columns || !table.cells[row]?.[column]) return false
    // The table grows but doesn't shrink: one row of three cells put at row 2, column 1 of a table
    // with three rows and two columns needs max(3, 3) rows and max(2, 4) columns.
    const height = Math.max(table.cells.length, row + added.length)
    const width = Math.max(columns, column + (added[0]?.length ?? 0))
    // Added cells win, then the old ones, then empty ones. Left of or above the range the offsets
    // are negative and find nothing. An added empty cell still counts and clears what was there.
    const cells = Array.from({ length: height }, (_, r) =>
      Array.from(
        { length: width },
        (_, c) => added[r - row]?.[c - column] ?? table.cells[r]?.[c] ?? [],
      ),
    )
    if (sameValue(cells, table.cells)) return false
    let { props } = table.block
    if (props?.colWidths && width > columns) {
      // Stored widths need one share per column, so the new columns join one by one at the right
      // end.
      let widths = normalizeWidths(props.colWidths, columns)
      while (widths.length < width) widths = insertColumnWidth(widths, widths.length)
      props = propsWith(props, "colWidths", widths)
    }
    // Colours are read in the shape of the new cells, which pads the added rows and columns with
    // null.
    props = propsWith(props, "cellColors", colorsOrNone(colorsOf(cells, props)))
    return setTableCells(tree, table.block, cells, now, props)
  },

  tableAxis: (tree, { id, axis, index, remove }, { now }) => {
    const table = tableOf(tree, id)
    const columns = table?.cells[0]?.length
    if (!table || !columns) return false
    const count = axis === "row" ? table.cells.length : columns
    // Inserting may use an index equal to the count, which appends.
    if (!Number.isInteger(index) || index < 0 || index > count) return false
    // Removing needs an existing row or column and leaves the last one in place.
    if (remove && (count === 1 || index === count)) return false

    // The same step serves cells, colours and alignment, so they stay in line with each other. It
    // returns a copy.
    const change = <Item>(list: readonly Item[], added: Item): Item[] =>
      remove ? list.toSpliced(index, 1) : list.toSpliced(index, 0, added)
    const { block } = table
    const colors = colorsOf(table.cells, block.props)
    let props = block.props
    let cells: TableCells
    let cellColors: Colors
    if (axis === "row") {
      cells = change(table.cells, Array(columns).fill([]))
      cellColors = change(colors, Array(columns).fill(null))
    } else {
      cells = table.cells.map(row => change(row, []))
      cellColors = colors.map(row => change(row, null))
      if (Array.isArray(props?.align)) {
        props = propsWith(props, "align", change<unknown>(props.align, null))
      }
      if (props?.colWidths) {
        // Widths are normalized to the old number of columns first, as the index refers to those.
        const widths = normalizeWidths(props.colWidths, columns)
        const changeWidths = remove ? removeColumnWidth : insertColumnWidth
        props = propsWith(props, "colWidths", changeWidths(widths, index))
      }
    }
    props = propsWith(props, "cellColors", colorsOrNone(cellColors))
    return setTableCells(tree, block, cells, now, props)
  },

  setTableWidths: (tree, { id, widths }, { now }) => {
    const table = tableOf(tree, id)
    if (!table) return false
    if (!widths) return setProp(tree, table.block, "colWidths", undefined, now)
    const columns = table.cells[0]?.length ?? 0
    // Each column needs a finite width above zero. The shares below are computed in any case but
    // stored only if this holds: 2 and 1 become 0.6667 and 0.3333.
    const fit = widths.length === columns && widths.every(n => Number.isFinite(n) && n > 0)
    const shares = normalizeWidths(widths, columns).map(share => Math.round(share * 1e4) / 1e4)
    return fit && setProp(tree, table.block, "colWidths", shares, now)
  },

  setTableHeader: (tree, { id, which, on }, { now }) => {
    const table = tableOf(tree, id)
    // Only a departure from the default is stored. Switching the header row on writes undefined,
    // switching it off writes false.
    const stored = on === tableHeaders(undefined)[which] ? undefined : on
    return table !== null && setProp(tree, table.block, headerNames[which], stored, now)
  },

  setTableCellColor: (tree, { id, row, column, color }, { now }) => {
    const table = tableOf(tree, id)
    if (!table?.cells[row]?.[column]) return false
    const colors = colorsOf(table.cells, table.block.props)
    const isKnown = color === null || (tablePalette as readonly string[]).includes(color)
    if (!isKnown) return false
    // This writes into the copy from colorsOf and leaves the stored prop as it was.
    colors[row]![column] = color
    return setProp(tree, table.block, "cellColors", colorsOrNone(colors), now)
  },
}
