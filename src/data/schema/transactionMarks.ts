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
