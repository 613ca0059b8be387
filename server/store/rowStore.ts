import { randomBytes } from "node:crypto"
import { crc32 } from "node:zlib"
import type { Database } from "better-sqlite3"
import { serialize } from "bson"
import { type SyncedTable, syncedTableEntries, syncedTables } from "#exchange/syncedTables.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { type Row, type SqlValue, tableRules } from "./buckets.ts"

/**
 * The rows of the synced tables, each with its place in the stream to the devices.
 *
 * Every change appends an operation to the log of the row's bucket, ready to be sent: a PUT with
 * the whole row, or a REMOVE. It replaces the operation that stood for the row before, of which
 * only the checksum stays. A bucket keeps the sum of all its checksums, by which a device proves
 * that it missed nothing, and the number of operations that still hold something.
 */
export interface RowStore {
  /** The row with all its columns, a tombstone too; undefined when there is none. */
  readRow(table: SyncedTable, id: string): Row | undefined
  /**
   * Inserts or replaces the whole row; a column that is left out becomes null. With `deleted_at`
   * set (`purged_at` for an object) devices lose the row and its tombstone stays readable here.
   */
  writeRow(table: SyncedTable, row: Row): void
  /** Deletes the row without a trace in the table. */
  removeRow(table: SyncedTable, id: string): void
  readonly start: ServerStart
  /** The lowest number for the `version` of a row that this start may give. */
  firstVersion(): number
  /** Gives no number of an operation again that devices know from a server whose data were lost. */
  passOver(lastOfDevice: number): void
}

/** One run of the server. */
export interface ServerStart {
  readonly id: string
  /** The last operation before it. */
  readonly after: number
}

/** Every column of a table on the server after `id`: the synced ones, then the server's own. */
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
  -- Those that have written anything.
  CREATE TABLE IF NOT EXISTS server_starts (id TEXT PRIMARY KEY, after INTEGER NOT NULL);
  ${syncedTableEntries
    .map(
      ([table]) =>
        `CREATE TABLE IF NOT EXISTS ${table} (id TEXT PRIMARY KEY, ${storedColumns(table).join(", ")}, stream_op INTEGER);`,
    )
    .join("\n")}
  CREATE INDEX IF NOT EXISTS objects_space ON objects (space_id);
  -- Passes over what was deleted, which in a long-lived note can be most.
  CREATE INDEX IF NOT EXISTS blocks_of_object ON blocks (object_id, deleted_at);
  DROP INDEX IF EXISTS blocks_object;
  CREATE INDEX IF NOT EXISTS blocks_parent ON blocks (parent_id);
  CREATE INDEX IF NOT EXISTS refs_target ON refs (target_id);
  CREATE INDEX IF NOT EXISTS refs_target_object ON refs (target_object_id);
  CREATE INDEX IF NOT EXISTS refs_block ON refs (block_id);
  CREATE INDEX IF NOT EXISTS refs_object ON refs (object_id);
  CREATE INDEX IF NOT EXISTS object_redirects_target ON object_redirects (target_id);
  CREATE INDEX IF NOT EXISTS object_classes_class ON object_classes (space_id, class_id);
  CREATE INDEX IF NOT EXISTS space_settings_key ON space_settings (space_id, key, item);
  CREATE INDEX IF NOT EXISTS user_settings_key ON user_settings (user_id, key, item);
  CREATE INDEX IF NOT EXISTS user_guides_user ON user_guides (user_id);
  CREATE INDEX IF NOT EXISTS rejected_changes_operation ON rejected_changes (operation_id);
  CREATE INDEX IF NOT EXISTS spaces_owner ON spaces (created_by);
`

/** Tables that an earlier version made lack the columns that have come since. */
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

/** Operations and versions are both counted from the clock, so that neither comes again after a loss. */
const opsPerMs = 1000

/** How far versions may have run ahead of the operations: nobody edits as often in one run of a server. */
const marginMs = 30 * dayMs

/** Far from any clock, and from where numbers lose their last digits. Devices may say anything. */
const highestOp = 2 ** 52

/** `bucketChanged` hears the bucket of every operation that is appended. */
export const createRowStore = (db: Database, bucketChanged: (bucket: string) => void): RowStore => {
  const lastOp = db.prepare<[], number | null>("SELECT max(op_id) FROM ops").pluck()
  const start: ServerStart = { id: randomBytes(6).toString("hex"), after: lastOp.get() ?? 0 }
  // A server that was restored from a backup, or begins anew, doesn't give numbers again that devices
  // know already, unless its clock is behind.
  let firstOp = Math.max(start.after + 1, Date.now() * opsPerMs)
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

  /** `data` is the row as JSON text, or null when the devices are to drop it. */
  const appendOp = (
    bucket: string,
    table: SyncedTable,
    id: string,
    data: string | null,
    replaces: number | null,
  ): number => {
    const last = lastOp.get() ?? 0
    if (last === start.after) nameStart.run(start.id, start.after)
    const opId = Math.max(last + 1, firstOp)
    const checksum = crc32(data ?? "", crc32(`${opId} ${table} ${id}`))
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
      // Whatever asks for it, a row never goes to another owner, unless its id is that owner's.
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

  /** Tells the devices, and returns the operation that now stands for the row, if they see it. */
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
    firstVersion: () => Math.floor(firstOp / opsPerMs),
    passOver: lastOfDevice => {
      if (lastOfDevice < firstOp || lastOfDevice > highestOp) return
      firstOp = Math.floor(lastOfDevice) + marginMs * opsPerMs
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
  }
}
