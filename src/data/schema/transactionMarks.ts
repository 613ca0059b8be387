import type { LockContext } from "@powersync/common"

/** The sync client's queue of local changes, with the columns `id`, `tx_id` and `data`. */
export const uploadQueueTable = "ps_crud"

/**
 * Changes that the server has accepted but not sent back yet, each with the server's last operation
 * at that time. If the server is restored from a backup before that, they can be sent again.
 */
export const uploadedTable = "local_uploaded"

/** The `data` of all changes made here that haven't come back from the server yet. */
export const unconfirmedChanges = `(SELECT data FROM ${uploadQueueTable}
  UNION ALL SELECT data FROM ${uploadedTable})`

/** Notes that were made here and haven't come back yet. Their whole text is on this device. */
export const unconfirmedNotes = `SELECT data ->> 'id' AS id FROM ${unconfirmedChanges}
  WHERE data ->> 'type' = 'objects' AND data ->> 'op' = 'PUT'`

const marks = { atomic: "local_atomic_tx", quiet: "local_quiet_tx" } as const

/** Must be read in the write transaction, before its writes. */
export const uploadQueueMaxId = async (tx: LockContext): Promise<number> => {
  const { id } = await tx.get<{ id: number }>(
    `SELECT coalesce(max(id), 0) AS id FROM ${uploadQueueTable}`,
  )
  return id
}

/** Marks the transaction, if it has queued anything. */
const markTransaction = async (tx: LockContext, table: string, maxIdBefore: number) => {
  await tx.execute(
    `INSERT OR IGNORE INTO ${table} (tx_id)
    SELECT tx_id FROM (SELECT id, tx_id FROM ${uploadQueueTable} ORDER BY id DESC LIMIT 1)
    WHERE id > ? AND tx_id IS NOT NULL`,
    [maxIdBefore],
  )
}

/** Makes the server apply this transaction as a whole or not at all. */
export const markAtomicTransaction = (tx: LockContext, maxIdBefore: number) =>
  markTransaction(tx, marks.atomic, maxIdBefore)

/**
 * Marks writes that the user didn't make, so that the server leaves the object's time of change
 * alone.
 */
export const markQuietTransaction = (tx: LockContext, maxIdBefore: number) =>
  markTransaction(tx, marks.quiet, maxIdBefore)
