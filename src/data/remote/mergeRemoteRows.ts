/** Merges the rows of the database with edits of the same outline that aren't saved yet. */

import type { BlockRow } from "#exchange/rowMappers.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { keepEqualEntries, sameValue } from "#shared/lib/sameValue.ts"
import { sameBlockRow } from "../store/blockVersions.ts"

interface EditMarks {
  /** Blocks with unsaved edits. They stay as they are on this page. */
  readonly blocks: ReadonlySet<string>
  /** The edited blocks that were also folded or unfolded here. Others are folded as the database says. */
  readonly folds: ReadonlySet<string>
}

type RowsById = ReadonlyMap<string, BlockRow>

const byId = (rows: Iterable<BlockRow>): RowsById => new Map(Array.from(rows, row => [row.id, row]))

/** Whether both lists have the same blocks, regardless of their times and order. */
export const sameRows = (a: readonly BlockRow[], b: readonly BlockRow[]): boolean => {
  const rows = byId(a)
  return a.length === b.length && b.every(row => sameBlockRow(rows.get(row.id), row))
}

/** The rows that the outline should now show. */
export const mergeRemoteRows = (
  local: readonly BlockRow[],
  remote: readonly BlockRow[],
  { blocks: unsaved, folds }: EditMarks,
): BlockRow[] => {
  const localRows = byId(local)
  const remoteRows = byId(remote)
  const merged = remote.flatMap(row => {
    if (!unsaved.has(row.id)) return [row]
    const kept = localRows.get(row.id)
    // The block was deleted here, and the deletion isn't saved yet.
    if (!kept) return []
    return [folds.has(row.id) ? kept : { ...kept, collapsed: row.collapsed }]
  })
  const added = local.filter(({ id }) => unsaved.has(id) && !remoteRows.has(id))
  // Sorted by id like rows that are read, so that blocks with equal sort keys stand in the same
  // order.
  return [...merged, ...added].sort((a, b) => (a.id < b.id ? -1 : 1))
}

/** Unfolds the blocks above the line with the caret: another device must not fold it away. */
export const keepInSight = (
  rows: readonly BlockRow[],
  local: readonly BlockRow[],
  line: string,
): BlockRow[] => {
  const localRows = byId(local)
  const open = new Set<string>()
  let above = localRows.get(line)?.parent_id
  // Two devices may have put blocks under each other; this ends the loop.
  while (above && !open.has(above)) {
    open.add(above)
    above = localRows.get(above)?.parent_id
  }
  const isOpenHere = ({ id }: BlockRow) => open.has(id) && !localRows.get(id)?.collapsed
  return rows.map(row => (row.collapsed && isOpenHere(row) ? { ...row, collapsed: 0 } : row))
}

/** Whether two blocks are equal apart from their times. */
const sameBlock = (a: Block, b: Block): boolean =>
  sameValue({ ...a, createdAt: 0, lastUpdated: 0 }, { ...b, createdAt: 0, lastUpdated: 0 })

/** The new outline, which keeps every block and list of `shown` that hasn't changed. */
export const keepEqualBlocks = (shown: BlockTree, next: BlockTree): BlockTree => {
  const blocks = keepEqualEntries(shown.blocks, next.blocks, sameBlock)
  const children = keepEqualEntries(shown.children, next.children, sameValue)
  return blocks === shown.blocks && children === shown.children ? shown : { blocks, children }
}
