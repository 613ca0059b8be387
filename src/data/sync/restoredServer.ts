/**
 * A server that was restored from a backup has lost what people wrote since. Devices that have it send
 * it again, before anything else and before they take over what the server has.
 */

import { type SyncedTableSpec, syncedTableEntries } from "#exchange/syncedTables.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import type { SyncDatabase } from "./syncDatabase.ts"

const lastOp = async (database: SyncDatabase): Promise<number> => {
  const { op } = await database.get<{ op: number }>(
    "SELECT coalesce(max(last_op), 0) AS op FROM ps_buckets",
  )
  return op
}

const mostAtOnce = 90_000

/** What came up to here has been queued again. */
let settledOp = 0

/** The last operation that came from the server, by which it sees what it has lost; 0 once that is settled. */
export const lastOpToTell = async (database: SyncDatabase): Promise<number> => {
  const op = await lastOp(database)
  return op === settledOp ? 0 : op
}

const rowJson = (table: string, { writable = [], versioned }: SyncedTableSpec): string => {
  const members = writable.map(name => `'${name}', data ->> '${name}'`)
  if (versioned) members.push("'base_version', data ->> 'version'")
  // A block that is there already is merged like a change of it.
  if (table === "blocks") members.push("'__before', json_object('content', '[]')")
  return `json_object(${members.join(", ")})`
}

/** Queues the rows that the server says it has lost, as it once sent them. False when there are none. */
export const sendLostRows = async (database: SyncDatabase, answer: unknown): Promise<boolean> => {
  const restoredFrom = isRecord(answer) ? answer.restoredFrom : null
  if (typeof restoredFrom !== "number") return false
  const op = await lastOp(database)
  if (op === settledOp) return true
  await database.writeTransaction(async tx => {
    const waiting = await uploadQueueMaxId(tx)
    for (const [table, spec] of syncedTableEntries) {
      // Refusals are the server's own to note.
      if (!spec.writable || table === "rejected_changes") continue
      // An object that is there already takes only changes.
      for (const kind of table === "objects" ? ["PUT", "PATCH"] : ["PUT"]) {
        await tx.execute(
          `INSERT INTO powersync_crud (op, id, type, data)
          SELECT '${kind}', row_id, '${table}', ${rowJson(table, spec)} FROM ps_oplog
          WHERE row_type = '${table}' AND op_id > ?`,
          [restoredFrom],
        )
      }
    }
    // The server takes no more at once. Transactions that people made have positive numbers.
    await tx.execute(`UPDATE ${uploadQueueTable} SET tx_id = -1 - id / ? WHERE id > ?`, [
      mostAtOnce,
      waiting,
    ])
    // What has been waiting builds on them, and goes behind them.
    const last = await uploadQueueMaxId(tx)
    await tx.execute(`UPDATE ${uploadQueueTable} SET id = id + ? WHERE id <= ?`, [last, waiting])
  })
  settledOp = op
  return true
}
