/** Joins the rows of the database with what the user is doing to the same outline. */

import type { BlockRow } from "#exchange/rowMappers.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { keepEqualEntries, sameValue } from "#shared/lib/sameValue.ts"
import { sameBlockRow } from "../store/blockVersions.ts"

interface LocalEdits {
  /** Blocks that the database has yet to get. */
  readonly unsaved: ReadonlySet<string>
  /** Those of them whose fold it has yet to get. */
  readonly folds: ReadonlySet<string>
  /** The block that holds the caret. */
  readonly caret: string | null
}

interface ProtectedBlocks {
  /** They stay as they are here. */
  readonly protectedIds: ReadonlySet<string>
  /** Those of them that are folded as the database has it. */
  readonly follow: ReadonlySet<string>
}

export const protectLocal = ({ unsaved, folds, caret }: LocalEdits): ProtectedBlocks => {
  const protectedIds = new Set(unsaved)
  if (caret !== null) protectedIds.add(caret)
  return { protectedIds, follow: new Set([...protectedIds].filter(id => !folds.has(id))) }
}

type RowsById = ReadonlyMap<string, BlockRow>

const byId = (rows: Iterable<BlockRow>): RowsById => new Map(Array.from(rows, row => [row.id, row]))

/** Whether both hold the same blocks, whenever those were written and whatever their order. */
export const sameRows = (a: readonly BlockRow[], b: readonly BlockRow[]): boolean => {
  const rows = byId(a)
  return a.length === b.length && b.every(row => sameBlockRow(rows.get(row.id), row))
}

/** What the outline holds now; null when that is what it holds already. */
export const mergeRemoteRows = (
  local: readonly BlockRow[],
  remote: readonly BlockRow[],
  protectedIds: ReadonlySet<string>,
  follow: ReadonlySet<string>,
): BlockRow[] | null => {
  const localRows = byId(local)
  const merged = remote.flatMap(row => {
    if (!protectedIds.has(row.id)) return [row]
    const kept = localRows.get(row.id)
    // Deleted here, and the database doesn't know it yet.
    if (!kept) return []
    const { collapsed } = row
    return [follow.has(row.id) && kept.collapsed !== collapsed ? { ...kept, collapsed } : kept]
  })
  const remoteRows = byId(remote)
  for (const id of protectedIds) {
    const row = localRows.get(id)
    if (row && !remoteRows.has(id)) merged.push(row)
  }
  if (sameRows(local, merged)) return null
  // As they are read: blocks with equal order keys stand in the order of their ids.
  return merged.sort((a, b) => (a.id < b.id ? -1 : 1))
}

/** Nobody folds away the line that is being written in: `held` when that was about to happen. */
export const holdCaretAncestorsOpen = (
  rows: readonly BlockRow[],
  local: readonly BlockRow[],
  caret: string | null,
): { readonly rows: readonly BlockRow[]; readonly held: boolean } => {
  if (caret === null) return { rows, held: false }
  const localRows = byId(local)
  const open = new Set<string>()
  let above = localRows.get(caret)?.parent_id
  while (above && !open.has(above)) {
    const row = localRows.get(above)
    // A loop of parents ends where it closes.
    open.add(above)
    above = row?.parent_id
  }
  let held = false
  const next = rows.map((row): BlockRow => {
    if (!row.collapsed || !open.has(row.id) || localRows.get(row.id)?.collapsed) return row
    held = true
    return { ...row, collapsed: 0 }
  })
  return held ? { rows: next, held } : { rows, held }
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
