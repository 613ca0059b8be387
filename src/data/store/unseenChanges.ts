/**
 * While someone writes in a block, another device or tab may change it too, and the row is then newer
 * than what the writer saw. Such a change isn't taken back by the way.
 */
import type { LockContext } from "@powersync/common"
import type { BlockRow } from "#exchange/rowMappers.ts"
import {
  type BlockColumn,
  blockDataColumns,
  sameBlockRow,
  sameColumn,
  takeColumns,
} from "../rows/blockVersions.ts"
import { currentSpaceId } from "../sync/currentSpace.ts"
import { type EditBase, queueEdit, tellEditBases } from "./editBases.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

interface UnseenChange {
  readonly seen: BlockRow
  /** Absent when the row has left the device. */
  readonly stored: BlockRow | undefined
}

/** Who writes a block that isn't there for them has seen no text in it. */
const unseenBlock = (row: BlockRow): BlockRow => ({
  ...row,
  kind: "text",
  content: "[]",
  props: null,
  collapsed: 0,
})

/** By block id; most edits meet none. */
export const findUnseenChanges = async (
  tx: LockContext,
  written: readonly BlockRow[],
  seenBefore: readonly BlockRow[],
): Promise<ReadonlyMap<string, UnseenChange>> => {
  const known = new Set(seenBefore.map(({ id }) => id))
  const added = written.filter(({ id }) => !known.has(id))
  const seen = [...seenBefore, ...added.map(unseenBlock)]
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(seen.map(({ id }) => id))], tx)
  const storedById = new Map(rows.map(row => [row.id, row]))
  return new Map(
    seen.flatMap(row => {
      const stored = storedById.get(row.id)
      // One that comes from another object is only moved.
      if (!known.has(row.id) && stored?.object_id !== row.object_id) return []
      return sameBlockRow(stored, row) ? [] : [[row.id, { seen: row, stored }] as const]
    }),
  )
}

/** The edited block, with the newer values wherever it wasn't edited. */
export const keepUnseenChange = (edited: BlockRow, change: UnseenChange | undefined): BlockRow => {
  if (!change?.stored) return edited
  return takeColumns(edited, change.stored, same => same(change.seen, edited))
}

const uploadedColumns = blockDataColumns.filter(column => column !== "collapsed")

/**
 * Tells the server what the edits were made from. `written` are the rows that this transaction wrote;
 * it deleted the others.
 */
export const uploadWhatWasSeen = async (
  tx: LockContext,
  changes: ReadonlyMap<string, UnseenChange>,
  written: readonly BlockRow[],
  maxIdBefore: number,
): Promise<void> => {
  const writtenById = new Map(written.map(row => [row.id, row]))
  const bases: EditBase[] = []
  for (const [id, { seen, stored }] of changes) {
    const row = writtenById.get(id)
    const isOverwritten = (column: BlockColumn) =>
      !stored || (!sameColumn(seen, stored, column) && !(row && sameColumn(row, stored, column)))
    const columns = uploadedColumns.filter(isOverwritten)
    if (columns.length === 0) continue
    const base: EditBase = {
      table: "blocks",
      id,
      seen: {
        ...(!stored && { space_id: currentSpaceId() }),
        ...Object.fromEntries(columns.map(column => [column, seen[column]])),
      },
    }
    // No row, no trigger: without this the block would come back with the rest of its note.
    if (!stored && !row) await queueEdit(tx, "DELETE", base)
    else bases.push(base)
  }
  await tellEditBases(tx, bases, maxIdBefore)
}
