import type { LockContext } from "@powersync/common"

/** The sync client's queue of local row operations, one row each: `id`, `tx_id`, `data`. */
export const uploadQueueTable = "ps_crud"

/**
 * What the server took comes back only later, and until then it would be lost with the server. So the
 * device keeps it beside the last operation that the server had done by then.
 */
export const uploadedTable = "local_uploaded"

/** What was written here and has yet to come back from the server: the `data` of each change. */
export const changesNotBack = `(SELECT data FROM ${uploadQueueTable}
  UNION ALL SELECT data FROM ${uploadedTable})`

/** The notes that were made here and have yet to come back: all of their text is on this device. */
export const notesNotBack = `SELECT data ->> 'id' AS id FROM ${changesNotBack}
  WHERE data ->> 'type' = 'objects' AND data ->> 'op' = 'PUT'`

/**
 * The notes in which this device has written since an operation of the server, and whose text it has let go
 * of. The words of a line that was deleted here may stand there, and a copy of the server has them only in
 * that line.
 */
export const notesLetGo = (since: number): string => `WITH RECURSIVE written (id) AS (
    SELECT id FROM local_written_notes WHERE op > ${since}
    UNION SELECT target_id FROM object_redirects JOIN written USING (id)
  )
  SELECT id FROM written WHERE id IN (SELECT id FROM objects) AND id NOT IN (
    SELECT object_id FROM blocks WHERE id NOT IN (
      SELECT data ->> 'id' FROM ${uploadQueueTable} WHERE data ->> 'op' = 'PUT'
    )
  ) LIMIT 1`

const marks = { atomic: "local_atomic_tx", quiet: "local_quiet_tx" } as const

/** To be read inside the write transaction, before its writes. */
export const uploadQueueMaxId = async (tx: LockContext): Promise<number> => {
  const { id } = await tx.get<{ id: number }>(
    `SELECT coalesce(max(id), 0) AS id FROM ${uploadQueueTable}`,
  )
  return id
}

/** Marks what this transaction has queued; one that queued nothing marks nothing. */
const markTransaction = async (tx: LockContext, table: string, maxIdBefore: number) => {
  await tx.execute(
    `INSERT OR IGNORE INTO ${table} (tx_id)
    SELECT tx_id FROM (SELECT id, tx_id FROM ${uploadQueueTable} ORDER BY id DESC LIMIT 1)
    WHERE id > ? AND tx_id IS NOT NULL`,
    [maxIdBefore],
  )
}

/** The server shall apply this transaction as one unit or not at all. */
export const markAtomicTransaction = (tx: LockContext, maxIdBefore: number) =>
  markTransaction(tx, marks.atomic, maxIdBefore)

/** These writes are not a user's edit and leave the object's update time alone. */
export const markQuietTransaction = (tx: LockContext, maxIdBefore: number) =>
  markTransaction(tx, marks.quiet, maxIdBefore)
