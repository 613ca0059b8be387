/**
 * While someone writes in a block, another device or tab may change it too, and the row is then newer
 * than what the writer saw. Such a change isn't taken back by the way. Where both changed the same,
 * the server is told what the writer started from; otherwise it would take the edit for an answer to
 * the other one, and nobody would hear of the conflict.
 */
import type { LockContext } from "@powersync/common"
import { type BlockRow, keepEqualJsonText } from "../rows/rowMappers.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { currentSpaceId } from "../sync/currentSpace.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

/** A block belongs to all of its place or to none of it. */
const columnGroups = [
  ["object_id", "part", "parent_id", "sort_key"],
  ["kind"],
  ["content"],
  ["props"],
  ["collapsed"],
] as const satisfies readonly (readonly (keyof BlockRow)[])[]

type Column = (typeof columnGroups)[number][number]

const isEqual = (a: BlockRow, b: BlockRow, column: Column): boolean =>
  column === "content" || column === "props"
    ? keepEqualJsonText(a[column], b[column]) === a[column]
    : a[column] === b[column]

export interface UnseenChange {
  readonly seen: BlockRow
  /** Absent when the row has left the device. */
  readonly stored: BlockRow | undefined
}

/** By block id; most edits meet none. */
export const findUnseenChanges = async (
  tx: LockContext,
  seen: readonly BlockRow[],
): Promise<ReadonlyMap<string, UnseenChange>> => {
  if (seen.length === 0) return new Map()
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(seen.map(({ id }) => id))], tx)
  const storedById = new Map(rows.map(row => [row.id, row]))
  return new Map(
    seen.flatMap(row => {
      const stored = storedById.get(row.id)
      const isSame = stored && columnGroups.flat().every(column => isEqual(stored, row, column))
      return isSame ? [] : [[row.id, { seen: row, stored }] as const]
    }),
  )
}

/** The edited block, with the newer values wherever it wasn't edited. */
export const keepUnseenChange = (edited: BlockRow, change: UnseenChange | undefined): BlockRow => {
  if (!change?.stored) return edited
  const { seen, stored } = change
  const kept = columnGroups
    .filter(group => group.every(column => isEqual(seen, edited, column)))
    .flatMap(group => group.map(column => [column, stored[column]]))
  return { ...edited, ...Object.fromEntries(kept) }
}

const uploadedColumns = columnGroups.flat().filter(column => column !== "collapsed")

/**
 * Corrects what this transaction has queued, which begins after `maxIdBefore`. `written` are the rows
 * that it wrote; it deleted the others.
 */
export const uploadWhatWasSeen = async (
  tx: LockContext,
  changes: ReadonlyMap<string, UnseenChange>,
  written: readonly BlockRow[],
  maxIdBefore: number,
): Promise<void> => {
  for (const [id, { seen, stored }] of changes) {
    const row = written.find(other => other.id === id)
    if (stored) {
      const overwritten = uploadedColumns.filter(
        column => !isEqual(seen, stored, column) && !(row && isEqual(row, stored, column)),
      )
      if (overwritten.length === 0) continue
      await tx.execute(
        `UPDATE ${uploadQueueTable} SET data = json_set(data, '$.data.base_version', 0
          ${overwritten.map(column => `, '$.data.__before.${column}', ?`).join("")})
        WHERE id > ? AND data ->> 'type' = 'blocks' AND data ->> 'id' = ?`,
        [...overwritten.map(column => seen[column]), maxIdBefore, id],
      )
    } else if (!row) {
      // No row, no trigger: without this the block would come back with the rest of its note.
      const before = Object.fromEntries(uploadedColumns.map(column => [column, seen[column]]))
      const data = { base_version: 0, __before: { space_id: currentSpaceId(), ...before } }
      await tx.execute(
        "INSERT INTO powersync_crud (op, id, type, data) VALUES ('DELETE', ?, 'blocks', ?)",
        [id, JSON.stringify(data)],
      )
    }
  }
}
