import { randomBytes } from "node:crypto"
import { crc32 } from "node:zlib"
import type { Database } from "better-sqlite3"
import { serialize, setInternalBufferSize } from "bson"
import { movedLines } from "#exchange/returnedRows.ts"
import { type SyncedTable, syncedTableEntries, syncedTables } from "#exchange/syncedTables.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { bodyBucket, type Row, type SqlValue, tableRules } from "./buckets.ts"

/**
 * The rows of the synced tables, and the stream of operations that brings them to devices.
 *
 * Every change of a row appends an operation to the log of the row's bucket: PUT with the whole row, or
 * REMOVE. The row's earlier operation is emptied, and only its checksum stays. Each bucket has the sum of
 * its checksums, by which a device knows that it missed nothing, and the number of operations that aren't
 * empty.
 */
export interface RowStore {
  /** The row with all its columns, even if it is deleted. Undefined if there is none. */
  readRow(table: SyncedTable, id: string): Row | undefined
  /**
   * Inserts or replaces the whole row. Missing columns become null. With `deleted_at` (for objects:
   * `purged_at`) devices delete the row, and the server can still read it.
   */
  writeRow(table: SyncedTable, row: Row): void
  /** Deletes the row here and on devices. */
  removeRow(table: SyncedTable, id: string): void
  /** Tells devices that the line wasn't deleted from its old note but is in another one now. */
  tellMoved(from: string, line: Row): void
  readonly start: ServerStart
  /** The lowest `version` that a row can get now. */
  firstVersion(): number
  /**
   * Makes sure that new operations and versions get higher numbers than before a loss of data. `reached` is a
   * version that this server has surely been at.
   */
  countOnFrom(reached: number): void
}

/** One run of the server. */
export interface ServerStart {
  readonly id: string
  /** The number of the last operation before this run. */
  readonly after: number
}

/** All columns of a table on the server except `id`: first the synced ones, then the server's own. */
export const storedColumns = (table: SyncedTable): readonly string[] => [
  ...syncedTables[table].columns,
  ...(tableRules[table].serverColumns ?? []),
]

export const rowStoreSchema = `
  CREATE TABLE IF NOT EXISTS buckets (
    id INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE,
    checksum INTEGER NOT NULL, count INTEGER NOT NULL, last_op INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS ops (
    op_id INTEGER PRIMARY KEY, bucket INTEGER NOT NULL, checksum INTEGER NOT NULL,
    replaced_by INTEGER, entry BLOB
  );
  CREATE INDEX IF NOT EXISTS ops_bucket ON ops (bucket, op_id);
  -- The runs of the server that have written anything.
  CREATE TABLE IF NOT EXISTS server_starts (id TEXT PRIMARY KEY, after INTEGER NOT NULL);
  ${syncedTableEntries
    .map(
      ([table]) =>
        `CREATE TABLE IF NOT EXISTS ${table} (id TEXT PRIMARY KEY, ${storedColumns(table).join(", ")}, stream_op INTEGER);`,
    )
    .join("\n")}
  CREATE INDEX IF NOT EXISTS objects_space ON objects (space_id);
  -- Finds live blocks without a look at deleted ones, which can be most of an old note.
  CREATE INDEX IF NOT EXISTS blocks_of_object ON blocks (object_id, deleted_at);
  DROP INDEX IF EXISTS blocks_object;
  CREATE INDEX IF NOT EXISTS blocks_parent ON blocks (parent_id);
  -- By spaces, since anybody can link to a note whose id they know, and a million times.
  CREATE INDEX IF NOT EXISTS refs_to_target ON refs (target_id, space_id);
  CREATE INDEX IF NOT EXISTS refs_to_object ON refs (target_object_id, space_id, object_id);
  DROP INDEX IF EXISTS refs_target;
  DROP INDEX IF EXISTS refs_target_object;
  CREATE INDEX IF NOT EXISTS refs_block ON refs (block_id);
  CREATE INDEX IF NOT EXISTS refs_object ON refs (object_id);
  CREATE INDEX IF NOT EXISTS object_redirects_target ON object_redirects (target_id);
  -- In the order of their ids, since the first row of a name counts.
  CREATE INDEX IF NOT EXISTS object_classes_name ON object_classes (space_id, class_id, deleted_at, id);
  CREATE INDEX IF NOT EXISTS space_settings_name ON space_settings (space_id, key, item, deleted_at, id);
  CREATE INDEX IF NOT EXISTS user_settings_name ON user_settings (user_id, key, item, deleted_at, id);
  DROP INDEX IF EXISTS object_classes_class;
  DROP INDEX IF EXISTS space_settings_key;
  DROP INDEX IF EXISTS user_settings_key;
  CREATE INDEX IF NOT EXISTS user_guides_guide ON user_guides (user_id, guide_id, version)
    WHERE deleted_at IS NULL;
  DROP INDEX IF EXISTS user_guides_user;
  CREATE INDEX IF NOT EXISTS rejected_changes_operation ON rejected_changes (operation_id);
  CREATE INDEX IF NOT EXISTS spaces_owner ON spaces (created_by);
`

/** Adds columns to tables that an earlier version of the server has made without them. */
export const addNewColumns = (db: Database): void => {
  for (const [table] of syncedTableEntries) {
    const present = new Set(
      db.prepare<[], string>(`SELECT name FROM pragma_table_info('${table}')`).pluck().all(),
    )
    for (const column of storedColumns(table)) {
      if (present.size > 0 && !present.has(column))
        db.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`)
    }
  }
}

/**
 * Operations and versions are numbered by the clock: after a loss of data no number is given twice, also if
 * the whole machine has returned to an earlier state while the server was running.
 */
const opsPerMs = 1000

/**
 * Added to what the server had reached, because versions can be ahead of operations, and devices can have
 * received some more. No server makes so many edits in one run.
 */
const marginMs = 30 * dayMs

/** Whatever the clock says: larger numbers soon lose their last digits. */
const highestOp = 2 ** 52

/** The bytes of an operation without its data. */
const longestFrame = 10_000

/** `bucketChanged` is called with the bucket of every new operation. */
export const createRowStore = (db: Database, bucketChanged: (bucket: string) => void): RowStore => {
  const lastOp = db.prepare<[], number | null>("SELECT max(op_id) FROM ops").pluck()
  const start: ServerStart = { id: randomBytes(6).toString("hex"), after: lastOp.get() ?? 0 }
  let lowest = start.after + 1
  /** The lowest number for the next operation. It never falls, whatever the clock does. */
  const firstOp = () => {
    lowest = Math.max(lowest, Math.min(Date.now() * opsPerMs, highestOp))
    return lowest
  }
  const nameStart = db.prepare<[string, number]>(
    "INSERT OR REPLACE INTO server_starts (id, after) VALUES (?, ?)",
  )
  const raiseBucket = db
    .prepare<[string, number, number, number], number>(
      `INSERT INTO buckets (name, checksum, count, last_op) VALUES (?, ?, ?, ?)
       ON CONFLICT (name) DO UPDATE SET checksum = (checksum + excluded.checksum) % 4294967296,
         count = count + excluded.count, last_op = excluded.last_op
       RETURNING id`,
    )
    .pluck()
  const insertOp = db.prepare(
    "INSERT INTO ops (op_id, bucket, checksum, entry) VALUES (?, ?, ?, ?)",
  )
  const replaceOp = db.prepare("UPDATE ops SET replaced_by = ?, entry = NULL WHERE op_id = ?")
  const bucketOfOp = db
    .prepare<[number], string>(
      "SELECT name FROM buckets WHERE id = (SELECT bucket FROM ops WHERE op_id = ?)",
    )
    .pluck()

  /** `data` is the row as JSON text, or null if devices have to delete the row. */
  const appendOp = (
    bucket: string,
    table: SyncedTable | typeof movedLines,
    id: string,
    data: string | null,
    replaces: number | null,
  ): number => {
    const last = lastOp.get() ?? 0
    if (last === start.after) nameStart.run(start.id, start.after)
    const opId = Math.max(last + 1, firstOp())
    const checksum = crc32(data ?? "", crc32(`${opId} ${table} ${id}`))
    // Longer entries would be cut without an error.
    setInternalBufferSize(Buffer.byteLength(data ?? "") + longestFrame)
    const entry = serialize({
      op_id: String(opId),
      op: data === null ? "REMOVE" : "PUT",
      object_type: table,
      object_id: id,
      checksum,
      data,
    })
    const bucketId = raiseBucket.get(bucket, checksum, replaces === null ? 1 : 0, opId)
    insertOp.run(opId, bucketId, checksum, entry)
    if (replaces !== null) replaceOp.run(opId, replaces)
    bucketChanged(bucket)
    return opId
  }

  const statements = Object.fromEntries(
    syncedTableEntries.map(([table]) => {
      const columns = ["id", ...storedColumns(table)]
      const { owner, names } = tableRules[table]
      // A row never gets another owner, whoever writes it. A row that has the id of another row, as
      // a redirect has the id of its note, belongs to the owner of that row.
      const keepsOwner =
        owner && !names.id ? `WHERE ${table}.${owner[1]} IS excluded.${owner[1]}` : ""
      return [
        table,
        {
          columns,
          read: db.prepare<[string], Row>(
            `SELECT ${columns.join(", ")} FROM ${table} WHERE id = ?`,
          ),
          streamOp: db
            .prepare<[string], number | null>(`SELECT stream_op FROM ${table} WHERE id = ?`)
            .pluck(),
          write: db.prepare<SqlValue[]>(
            `INSERT INTO ${table} (${columns.join(", ")}, stream_op)
             VALUES (${"?, ".repeat(columns.length)}?)
             ON CONFLICT (id) DO UPDATE SET
               ${[...columns.slice(1), "stream_op"].map(name => `${name} = excluded.${name}`).join(", ")}
             ${keepsOwner}`,
          ),
          remove: db.prepare<[string]>(`DELETE FROM ${table} WHERE id = ?`),
        },
      ]
    }),
  )
  const of = (table: SyncedTable) => statements[table]!

  const rowText = (table: SyncedTable, row: Row): string => {
    const data: Record<string, SqlValue> = {}
    for (const name of syncedTables[table].columns) data[name] = row[name] ?? null
    return JSON.stringify(data)
  }

  /**
   * Appends the operations that tell devices of a change. Returns the one with the row's present state, or
   * null if devices don't see the row.
   */
  const stream = (table: SyncedTable, id: string, row: Row | null): number | null => {
    const rule = tableRules[table]
    const deviceId = rule.deviceId?.(id) ?? id
    const visible = row !== null && (row[rule.hiddenBy] ?? null) === null
    const bucket = visible ? rule.bucket(row) : null
    let replaces = of(table).streamOp.get(id) ?? null
    const oldBucket = replaces === null ? null : bucketOfOp.get(replaces)!
    if (oldBucket !== null && oldBucket !== bucket) {
      appendOp(oldBucket, table, deviceId, null, replaces)
      replaces = null
    }
    return visible && bucket !== null
      ? appendOp(bucket, table, deviceId, rowText(table, row), replaces)
      : null
  }

  return {
    start,
    firstVersion: () => Math.floor(firstOp() / opsPerMs),
    countOnFrom: reached => {
      if (reached * opsPerMs > firstOp()) lowest = (reached + marginMs) * opsPerMs
    },
    readRow: (table, id) => of(table).read.get(id),
    writeRow: (table, row) => {
      const streamOp = stream(table, row.id, row)
      const values = of(table).columns.map(name => row[name] ?? null)
      const { changes } = of(table).write.run(...values, streamOp)
      if (changes === 0) throw new Error(`${table} ${row.id} belongs to somebody else`)
    },
    removeRow: (table, id) => {
      stream(table, id, null)
      of(table).remove.run(id)
    },
    tellMoved: (from, { id, version }) => {
      appendOp(bodyBucket(from), movedLines, id, JSON.stringify({ version }), null)
    },
  }
}
