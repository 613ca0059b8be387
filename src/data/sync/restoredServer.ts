/**
 * A server that was restored from a backup has lost what people wrote since. Devices that still
 * have these rows send them again, before anything else, and before they take over what the server
 * has now.
 */
import type { CrudEntry } from "@powersync/common"
import { deletionsTx, receivedMark, receivedTx } from "#exchange/returnedRows.ts"
import {
  type SyncedTable,
  type SyncedTableSpec,
  syncedTableEntries,
  syncedTables,
  writableColumns,
} from "#exchange/syncedTables.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { apiFetch } from "../api/apiClient.ts"
import {
  unconfirmedChanges,
  uploadedTable,
  uploadQueueMaxId,
  uploadQueueTable,
} from "../schema/transactionMarks.ts"
import type { SyncDatabase } from "./syncDatabase.ts"
import { endJoining } from "./waitingTexts.ts"

interface UploadAnswer {
  /** The version of what the upload has changed. */
  readonly version?: number
  /** The server's last operation at that time. */
  readonly lastOp?: unknown
  readonly serverStart?: unknown
}

/** An upload that the server has accepted. */
interface AcceptedUpload {
  readonly answer: UploadAnswer
  /** The ids of its first and last change in the queue. */
  readonly from: number
  readonly to: number
  readonly atomic: boolean
  readonly quiet: boolean
}

/**
 * Stores the id of the server's present start, so that the server can tell later whether this
 * device has rows from a time that it has lost.
 */
const storeServerStarts = async (
  db: Pick<SyncDatabase, "execute">,
  starts: unknown,
): Promise<void> => {
  if (typeof starts !== "string") return
  await db.execute(
    `INSERT INTO local_server (id, starts) VALUES (1, ?)
    ON CONFLICT (id) DO UPDATE SET starts = excluded.starts WHERE starts <> excluded.starts`,
    [starts],
  )
}

/**
 * Keeps the accepted uploads, and remembers what this device has deleted, with the version of the deletion.
 * If the server refuses that, the row comes back and is forgotten here. Must be called before the uploads
 * leave the queue.
 */
export const keepUploaded = async (
  database: SyncDatabase,
  uploads: readonly AcceptedUpload[],
): Promise<void> => {
  const known = uploads.filter(({ answer }) => typeof answer.lastOp === "number")
  if (known.length === 0) return
  await storeServerStarts(database, uploads[0]!.answer.serverStart)
  const accepted = JSON.stringify(
    known.map(({ answer: { lastOp, version = null }, from, to, atomic, quiet }) => [
      ...[from, to, lastOp, version],
      ...[Number(atomic), Number(quiet)],
    ]),
  )
  // The cross join makes SQLite begin with the uploads.
  const queued = `json_each(?) AS upload CROSS JOIN ${uploadQueueTable} AS queue
    ON queue.id BETWEEN upload.value ->> 0 AND upload.value ->> 1`
  await database.execute(
    `INSERT INTO ${uploadedTable} (op, tx_id, data, atomic, quiet)
    SELECT upload.value ->> 2, tx_id, json_insert(data, '$.metadata', upload.value ->> 3),
      upload.value ->> 4, upload.value ->> 5
    FROM ${queued} ORDER BY queue.id`,
    [accepted],
  )
  const isMissing = (table: string) =>
    `NOT EXISTS (SELECT 1 FROM ${table} WHERE id = data ->> 'id')`
  await database.execute(
    `INSERT OR REPLACE INTO local_deletions (row_id, type, version, op)
    SELECT data ->> 'id', data ->> 'type', coalesce(data ->> 'metadata', upload.value ->> 3, 0),
      upload.value ->> 2
    FROM ${queued} WHERE data ->> 'op' = 'DELETE' AND data ->> 'type' IN ('blocks', 'objects')
      AND ${isMissing("blocks")} AND ${isMissing("objects")}`,
    [accepted],
  )
}

/**
 * The server's last operation that this device knows, and the id of its start. From them the server
 * can tell what it has lost.
 */
export const lastOpToTell = async (database: SyncDatabase): Promise<string> => {
  const { lastKnown } = await database.get<{ lastKnown: string }>(
    `SELECT max((SELECT coalesce(max(last_op), 0) FROM ps_buckets),
      (SELECT coalesce(max(op), 0) FROM ${uploadedTable}))
      || coalesce('.' || (SELECT starts FROM local_server), '') AS lastKnown`,
  )
  return lastKnown
}

/** The rows of `rejected_changes` are written by the server itself, so they aren't sent back. */
const returned = syncedTableEntries.filter(
  ([table, { writable }]: readonly [string, SyncedTableSpec]) =>
    writable && table !== "rejected_changes",
)

/**
 * How many changes on this device are missing on a server that has lost everything after the given
 * operation.
 */
export const countLostRows = async (
  database: SyncDatabase,
  restoredFrom: unknown,
): Promise<number> => {
  if (typeof restoredFrom !== "number") return 0
  const tables = JSON.stringify(returned.map(([table]) => table))
  const { n } = await database.get<{ n: number }>(
    `SELECT (SELECT count(*) FROM ps_oplog
        WHERE op_id > ? AND row_type IN (SELECT value FROM json_each(?)))
      + (SELECT count(*) FROM ${uploadedTable}) AS n`,
    [restoredFrom, tables],
  )
  return n
}

/** Asks the server and counts, whoever is signed in: the notes may belong to another account. */
export const askForLostRows = async (database: SyncDatabase): Promise<number> => {
  const address = `/api/auth/powersync/token?lastOp=${await lastOpToTell(database)}`
  const response = await apiFetch(address, { credentials: "same-origin" }, { timeoutMs: 15_000 })
  if (!response.ok) throw new Error(`auth/powersync/token ${response.status}`)
  const { restoredFrom } = (await response.json()) as { restoredFrom: unknown }
  return countLostRows(database, restoredFrom)
}

/**
 * Names the writer of a change. Rows and deletions that are sent back get another name than this
 * device's own edits, so that an edit still counts as not having seen them.
 */
export const writerOf = (clientId: string, txId = 0): string =>
  txId === receivedTx || txId === deletionsTx ? clientId + receivedMark : clientId

/**
 * For rows with queued edits: the values before the first edit of each column. An edit doesn't tell the long
 * texts that it leaves as they are.
 */
const valuesBefore = (
  table: SyncedTable,
  restoredFrom: number,
) => `SELECT id, json_group_object(name, old) AS earlier FROM (
    SELECT data ->> 'id' AS id, columns.key AS name, columns.value AS old, min(place) FROM (
      SELECT id AS place, data FROM ${uploadQueueTable}
      UNION ALL SELECT id - ${2 ** 50}, data FROM ${uploadedTable} WHERE op > ${restoredFrom}
    ), json_each(data, '$.data.__before') AS columns
    WHERE data ->> 'type' = '${table}' AND data ->> 'op' = 'PATCH' GROUP BY 1, 2
  ) GROUP BY id`

/**
 * A line needs its note, and a note its class, even if others have deleted these: what this device
 * still has to send may belong there.
 */
const neededTables: readonly SyncedTable[] = ["objects", "blocks", "object_classes"]

/**
 * Rows that are on this device but no longer in the sync client's store: the device is dropping the
 * note or downloading it anew at this moment, or it has yet to send its changes before it deletes
 * what others have deleted.
 */
const leavingRows = (table: SyncedTable, restoredFrom: number) => `SELECT ${table}.id, json_patch(
    json_object(${syncedTables[table].columns.map(name => `'${name}', ${name}`).join(", ")}),
    ifnull(earlier, '{}')
  )
  FROM ${table} LEFT JOIN (${valuesBefore(table, restoredFrom)}) AS changed ON changed.id = ${table}.id
  WHERE NOT EXISTS (
    SELECT 1 FROM ps_oplog WHERE row_type = '${table}' AND row_id = ${table}.id
  ) AND ${table}.id NOT IN (
    SELECT data ->> 'id' FROM ${unconfirmedChanges}
    WHERE data ->> 'type' = '${table}' AND data ->> 'op' = 'PUT'
  )`

/** Queues the rows of the table that came from the server, as whole rows. */
const queueReceived = (
  table: SyncedTable,
  { versioned }: SyncedTableSpec,
  restoredFrom: number,
): string => {
  const members = writableColumns(table).map(name => `'${name}', data ->> '${name}'`)
  if (versioned) members.push("'base_version', data ->> 'version'")
  return `INSERT INTO powersync_crud (op, id, type, data)
    SELECT 'PUT', row_id, '${table}', json_object(${members.join(", ")}) FROM (
      SELECT row_id, data FROM ps_oplog WHERE row_type = '${table}' AND op_id > ${restoredFrom}
      ${neededTables.includes(table) ? `UNION ALL ${leavingRows(table, restoredFrom)}` : ""}
    )`
}

/** Rows that were already sent back once, before the server was restored again. */
const queueReturned = [
  `INSERT INTO ${uploadQueueTable} (tx_id, data)
  SELECT tx_id, data FROM ${uploadedTable} WHERE tx_id = ${receivedTx} ORDER BY id`,
  `DELETE FROM ${uploadedTable} WHERE tx_id = ${receivedTx}`,
]

/**
 * The last version at which a row was surely still deleted. If another device deleted it, that is the
 * latest version that this device has received.
 */
const goneAt = `iif(type LIKE '%gone %', max(version, (
    SELECT ifnull(max(data ->> 'version'), 0) FROM ps_oplog WHERE row_type = 'objects'
  )), version)`

/**
 * Queues the deletions of this device and of others, except for rows that exist again. Lines that were brought
 * back here and wait for their upload are deleted first, too: the server would take its earlier ones for somebody
 * else's. Deletions that an earlier version of the application has 'heard' of can be lines that went to another
 * note.
 */
const queueDeletions = (restoredFrom: number) => [
  `INSERT INTO ${uploadQueueTable} (tx_id, data)
  SELECT ${deletionsTx}, json_object('op', 'DELETE', 'id', row_id, 'type',
    replace(replace(type, 'back ', ''), 'gone ', ''),
    'metadata', gone_at, 'data', json_object('base_version', max(gone_at, 0)))
  FROM (
    SELECT rowid AS place, *, ${goneAt} AS gone_at FROM local_deletions
    WHERE op > ${restoredFrom} AND type NOT LIKE '%heard %'
  )
  WHERE iif(type LIKE 'back %',
      type LIKE '%blocks' AND row_id IN (SELECT data ->> 'id' FROM ${uploadQueueTable}
        WHERE tx_id > 0 AND data ->> 'op' = 'PUT'),
      row_id NOT IN (SELECT id FROM blocks UNION ALL SELECT id FROM objects))
    AND row_id NOT IN (SELECT row_id FROM ps_oplog WHERE row_type IN ('blocks', 'objects'))
  ORDER BY place`,
  // The new upload enters them again.
  `DELETE FROM local_deletions WHERE op > ${restoredFrom}`,
]

/**
 * Queues the accepted changes again, as they were sent at first. Those that the backup has stay out: it can
 * also have what was written after them, and they would pass for somebody else's.
 */
const queueUploaded = (restoredFrom: number) => [
  `INSERT INTO ${uploadQueueTable} (tx_id, data)
  SELECT -2 * abs(tx_id), data FROM ${uploadedTable} WHERE op > ${restoredFrom} ORDER BY id`,
  ...["atomic", "quiet"].map(
    mark => `INSERT OR IGNORE INTO local_${mark}_tx (tx_id)
    SELECT -2 * abs(tx_id) FROM ${uploadedTable} WHERE ${mark} AND op > ${restoredFrom}`,
  ),
  `DELETE FROM ${uploadedTable} WHERE op > ${restoredFrom}`,
]

/**
 * Until this device has what a restored server has now, notes that are to be deleted for good go only into
 * the trash: the server's copy can be the last with a line that was moved to another note. A merged note keeps
 * nothing back.
 */
const softenWaiting = `UPDATE ${uploadQueueTable}
  SET data = json_set(data, '$.op', 'PATCH', '$.data.deleted_at', strftime('%Y-%m-%dT%H:%M:%fZ'))
  WHERE data ->> 'op' = 'DELETE' AND data ->> 'type' = 'objects' AND tx_id > 0 AND data ->> 'id' NOT IN (
    SELECT data ->> 'id' FROM ${uploadQueueTable} WHERE data ->> 'type' = 'object_redirects'
  )`

/**
 * Must be called before changes are uploaded. True if that has changed the queue, so that it must be read
 * again.
 */
export const keepLastCopies = async (
  database: SyncDatabase,
  changes: readonly CrudEntry[],
): Promise<boolean> => {
  const isDeletion = ({ op, table, transactionId = 0 }: CrudEntry) =>
    op === "DELETE" && table === "objects" && transactionId > 0
  if (!changes.some(isDeletion)) return false
  // What was sent back to the server stays here until the device has everything from it.
  const sql = `SELECT 1 FROM ${uploadedTable} WHERE tx_id < 0 LIMIT 1`
  if (!(await database.getOptional(sql))) return false
  return ((await database.execute(softenWaiting)).rowsAffected ?? 0) > 0
}

/** Queues everything that the server says it has lost. False when that is nothing. */
export const sendLostRows = async (database: SyncDatabase, answer: unknown): Promise<boolean> => {
  const { restoredFrom, serverStart } = isRecord(answer) ? answer : {}
  if (typeof restoredFrom !== "number") {
    await storeServerStarts(database, serverStart)
    return false
  }
  await database.writeTransaction(async tx => {
    // Another request has already received the same answer.
    if (await tx.getOptional("SELECT 1 FROM local_server WHERE starts = ?", [serverStart])) return
    await storeServerStarts(tx, serverStart)
    await endJoining(tx)
    const waiting = await uploadQueueMaxId(tx)
    await tx.execute(softenWaiting)
    const received = returned.map(([table, spec]) => queueReceived(table, spec, restoredFrom))
    for (const statement of [...queueReturned, ...received]) await tx.execute(statement)
    // In one transaction, however large: a line can't stand without the line above it.
    await tx.execute(`UPDATE ${uploadQueueTable} SET tx_id = ${receivedTx} WHERE id > ?`, [waiting])
    for (const statement of [...queueDeletions(restoredFrom), ...queueUploaded(restoredFrom)]) {
      await tx.execute(statement)
    }
    // The changes that were waiting build on the restored rows, so they move behind them.
    const last = await uploadQueueMaxId(tx)
    await tx.execute(`UPDATE ${uploadQueueTable} SET id = id + ? WHERE id <= ?`, [last, waiting])
  })
  return true
}
