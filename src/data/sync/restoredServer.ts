/**
 * A server that was restored from a backup has lost what people wrote since. Devices that have it send
 * it again, before anything else and before they take over what the server has.
 */

import { type SyncedTableSpec, syncedTableEntries } from "#exchange/syncedTables.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { apiFetch } from "../api/apiClient.ts"
import { storedText } from "../prefs/localValues.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import type { SyncDatabase } from "./syncDatabase.ts"

/**
 * The last operation that the server had done when it took an upload. What was uploaded comes back only
 * later, and until then this alone tells that the server had it.
 */
const uploadedOp = storedText("plenk-os:uploaded-op")

export const rememberUploaded = (op: unknown): void => {
  if (typeof op === "number") uploadedOp.write(String(op))
}

const lastOp = async (database: SyncDatabase): Promise<number> => {
  const { op } = await database.get<{ op: number }>(
    "SELECT coalesce(max(last_op), 0) AS op FROM ps_buckets",
  )
  return Math.max(op, Number(uploadedOp.read()))
}

const mostAtOnce = 90_000

/** What came up to here has been queued again. */
let settledOp = 0

/** The last operation of the server that is known here, by which it sees what it has lost; 0 once that is settled. */
export const lastOpToTell = async (database: SyncDatabase): Promise<number> => {
  const op = await lastOp(database)
  return op === settledOp ? 0 : op
}

/** Refusals are the server's own to note. */
const returned = syncedTableEntries.filter(
  ([table, { writable }]: readonly [string, SyncedTableSpec]) =>
    writable && table !== "rejected_changes",
)

/** How many rows of this device a server lacks that has lost all since this operation. */
export const countLostRows = async (
  database: SyncDatabase,
  restoredFrom: unknown,
): Promise<number> => {
  if (typeof restoredFrom !== "number") return 0
  const tables = JSON.stringify(returned.map(([table]) => table))
  const { n } = await database.get<{ n: number }>(
    `SELECT count(*) AS n FROM (
      SELECT row_type, row_id FROM ps_oplog WHERE op_id > ? UNION SELECT * FROM ps_updated_rows
    ) WHERE row_type IN (SELECT value FROM json_each(?))`,
    [restoredFrom, tables],
  )
  return n
}

/** As `countLostRows`, for whoever is signed in, whose notes these need not be. */
export const askForLostRows = async (database: SyncDatabase): Promise<number> => {
  const address = `/api/auth/powersync/token?lastOp=${await lastOp(database)}`
  const response = await apiFetch(address, { credentials: "same-origin" }, { timeoutMs: 15_000 })
  if (!response.ok) throw new Error(`auth/powersync/token ${response.status}`)
  const { restoredFrom } = (await response.json()) as { restoredFrom: unknown }
  return countLostRows(database, restoredFrom)
}

/** Each row is changed as a whole. `read` is how its columns are read. */
const lostRows = (
  table: string,
  { writable = [], versioned }: SyncedTableSpec,
  id: string,
  read: (column: string) => string,
  from: string,
): string[] => {
  const members = writable.map(name => `'${name}', ${read(name)}`)
  if (versioned) members.push(`'base_version', ${read("version")}`)
  // A block that is there already is merged like a change of it.
  if (table === "blocks") members.push("'__before', json_object('content', '[]')")
  const change = (kind: string, changed: string, data: string) =>
    `INSERT INTO powersync_crud (op, id, type, data)
    SELECT '${kind}', ${id}, '${changed}', ${data} FROM ${from}`
  const row = `json_object(${members.join(", ")})`
  const put = change("PUT", table, row)
  // An object that is there already takes only changes.
  if (table === "objects") return [put, change("PATCH", table, row)]
  // What was merged into another note is there again.
  return table === "object_redirects" ? [change("DELETE", "objects", "'{}'"), put] : [put]
}

/** Queues the rows that the server says it has lost, as it once sent them. False when there are none. */
export const sendLostRows = async (database: SyncDatabase, answer: unknown): Promise<boolean> => {
  const restoredFrom = isRecord(answer) ? answer.restoredFrom : null
  if (typeof restoredFrom !== "number") return false
  const op = await lastOp(database)
  if (op === settledOp) return true
  await database.writeTransaction(async tx => {
    const waiting = await uploadQueueMaxId(tx)
    for (const [table, spec] of returned) {
      const received = lostRows(
        table,
        spec,
        "row_id",
        column => `data ->> '${column}'`,
        `ps_oplog WHERE row_type = '${table}' AND op_id > ${restoredFrom}`,
      )
      // It may have taken these as well, and had no time to send them back.
      const written = lostRows(
        table,
        spec,
        "id",
        column => column,
        `${table} WHERE id IN (SELECT row_id FROM ps_updated_rows WHERE row_type = '${table}')`,
      )
      for (const statement of [...received, ...written]) await tx.execute(statement)
    }
    // The server takes no more at once. Transactions that people made have positive numbers.
    await tx.execute(
      `UPDATE ${uploadQueueTable} SET tx_id = -1 - CAST(id / ${mostAtOnce} AS INTEGER) WHERE id > ?`,
      [waiting],
    )
    // What has been waiting builds on them, and goes behind them.
    const last = await uploadQueueMaxId(tx)
    await tx.execute(`UPDATE ${uploadQueueTable} SET id = id + ? WHERE id <= ?`, [last, waiting])
  })
  settledOp = op
  return true
}
