/** Joins the rows of the database with what the user is doing to the same outline. */

import type { BlockRow } from "#exchange/rowMappers.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { keepEqualEntries, sameValue } from "#shared/lib/sameValue.ts"
import { sameBlockRow } from "../store/blockVersions.ts"

interface EditMarks {
  /** Blocks that the database has yet to get. They stay as they are here. */
  readonly blocks: ReadonlySet<string>
  /** Those of them whose fold it has yet to get. The others are folded as the database has it. */
  readonly folds: ReadonlySet<string>
}

type RowsById = ReadonlyMap<string, BlockRow>

const byId = (rows: Iterable<BlockRow>): RowsById => new Map(Array.from(rows, row => [row.id, row]))

/** Whether both hold the same blocks, whenever those were written and whatever their order. */
export const sameRows = (a: readonly BlockRow[], b: readonly BlockRow[]): boolean => {
  const rows = byId(a)
  return a.length === b.length && b.every(row => sameBlockRow(rows.get(row.id), row))
}

/** What the outline holds now. */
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
    // Deleted here, and the database doesn't know it yet.
    if (!kept) return []
    return [folds.has(row.id) ? kept : { ...kept, collapsed: row.collapsed }]
  })
  const added = local.filter(({ id }) => unsaved.has(id) && !remoteRows.has(id))
  // As they are read: blocks with equal order keys stand in the order of their ids.
  return [...merged, ...added].sort((a, b) => (a.id < b.id ? -1 : 1))
}

/** Nobody folds away the line that is being written in. */
export const keepInSight = (
  rows: readonly BlockRow[],
  local: readonly BlockRow[],
  line: string,
): BlockRow[] => {
  const localRows = byId(local)
  const open = new Set<string>()
  let above = localRows.get(line)?.parent_id
  // A loop of parents ends where it closes.
  while (above && !open.has(above)) {
    open.add(above)
    above = localRows.get(above)?.parent_id
  }
  const isOpenHere = ({ id }: BlockRow) => open.has(id) && !localRows.get(id)?.collapsed
  return rows.map(row => (row.collapsed && isOpenHere(row) ? { ...row, collapsed: 0 } : row))
}

const sameBlock = (a: Block, b: Block): boolean =>
  a.parentId === b.parentId &&
  a.sortKey === b.sortKey &&
  a.collapsed === b.collapsed &&
  a.kind === b.kind &&
  sameValue(a.content, b.content) &&
  sameValue(a.props, b.props)

/** The new outline, made of what is shown already wherever that is the same. */
export const keepEqualBlocks = (shown: BlockTree, next: BlockTree): BlockTree => {
  const blocks = keepEqualEntries(shown.blocks, next.blocks, sameBlock)
  const children = keepEqualEntries(shown.children, next.children, sameValue)
  return blocks === shown.blocks && children === shown.children ? shown : { blocks, children }
}
