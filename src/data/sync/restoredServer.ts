/**
 * A server that was restored from a backup has lost what people wrote since. Devices that have it send
 * it again, before anything else and before they take over what the server has.
 */

import {
  type SyncedTable,
  type SyncedTableSpec,
  syncedTableEntries,
} from "#exchange/syncedTables.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { apiFetch } from "../api/apiClient.ts"
import { storedText } from "../prefs/localValues.ts"
import { uploadQueueMaxId, uploadQueueTable } from "../schema/transactionMarks.ts"
import { noVersion } from "../store/editBases.ts"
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

/**
 * Who has written what a transaction holds. Those that people made have positive numbers, and what was
 * received has odd ones: an edit that waits here is no answer to it only because this device sends both.
 */
export const writerOf = (clientId: string, txId = 0): string =>
  txId < 0 && txId % 2 !== 0 ? `${clientId}-received` : clientId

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

/** The rows as JSON, with what the server sent last where that is something else. */
const lostRows = {
  received: (table: SyncedTable, _: SyncedTableSpec, restoredFrom: number) =>
    `SELECT row_id AS id, data, NULL AS old FROM ps_oplog
    WHERE row_type = '${table}' AND op_id > ${restoredFrom}`,
  /** The server may have taken these, too, and had no time to send them back. */
  written: (table: SyncedTable, { columns }: SyncedTableSpec) =>
    `SELECT id, json_object(${columns.map(name => `'${name}', ${name}`).join(", ")}) AS data, (
      SELECT data FROM ps_oplog WHERE row_type = '${table}' AND row_id = id ORDER BY op_id DESC LIMIT 1
    ) AS old
    FROM ${table} WHERE id IN (SELECT row_id FROM ps_updated_rows WHERE row_type = '${table}')`,
}

const textColumns: Partial<Readonly<Record<SyncedTable, readonly string[]>>> = {
  blocks: ["kind", "content", "props"],
  objects: ["title", "class_id", "properties"],
}

/** What no block says. A block that is there already is merged by its version then, like any other edit. */
const noBlock = `json_object('kind', '', 'content', '[{}]', 'props', '{}', 'object_id', '', 'part', '',
  'parent_id', '')`

const uploadsOf = (
  table: SyncedTable,
  { writable = [], versioned }: SyncedTableSpec,
  rows: string,
): string[] => {
  const listOf = (columns: readonly string[], data: string) =>
    columns.map(name => `'${name}', ${data} ->> '${name}'`).join(", ")
  const texts = textColumns[table]
  // Whoever wrote without having seen the last text of the server knew no version.
  const version = `'base_version',
    iif(old ->> 'version' <> data ->> 'version', ${noVersion}, data ->> 'version')`
  const before = `'__before', json(iif(old ->> 'version' = data ->> 'version',
    json_object(${listOf(texts ?? [], "old")}), ${table === "blocks" ? noBlock : "json_object()"}))`
  const row = [
    listOf(writable, "data"),
    ...(versioned ? [version] : []),
    ...(texts ? [before] : []),
  ]
  const upload = (kind: string, changed: string, data: string) =>
    `INSERT INTO powersync_crud (op, id, type, data)
    SELECT '${kind}', id, '${changed}', ${data} FROM (${rows})`
  const changes = `json_object(${row.join(", ")})`
  const put = upload("PUT", table, changes)
  // An object that is there already takes only changes.
  if (table === "objects") return [put, upload("PATCH", table, changes)]
  // What was merged into another note is there again.
  return table === "object_redirects" ? [upload("DELETE", "objects", "'{}'"), put] : [put]
}

/** Queues the rows that the server says it has lost. False when there are none. */
export const sendLostRows = async (database: SyncDatabase, answer: unknown): Promise<boolean> => {
  const restoredFrom = isRecord(answer) ? answer.restoredFrom : null
  if (typeof restoredFrom !== "number") return false
  const op = await lastOp(database)
  if (op === settledOp) return true
  await database.writeTransaction(async tx => {
    const waiting = await uploadQueueMaxId(tx)
    for (const [turn, rowsOf] of [lostRows.received, lostRows.written].entries()) {
      const before = await uploadQueueMaxId(tx)
      for (const [table, spec] of returned) {
        const statements = uploadsOf(table, spec, rowsOf(table, spec, restoredFrom))
        for (const statement of statements) await tx.execute(statement)
      }
      // The server takes no more at once.
      await tx.execute(
        `UPDATE ${uploadQueueTable} SET tx_id = -1 - ${turn} - 2 * CAST(id / ${mostAtOnce} AS INTEGER)
        WHERE id > ?`,
        [before],
      )
    }
    // What has been waiting builds on them, and goes behind them.
    const last = await uploadQueueMaxId(tx)
    await tx.execute(`UPDATE ${uploadQueueTable} SET id = id + ? WHERE id <= ?`, [last, waiting])
  })
  settledOp = op
  return true
}
