import type { LockContext } from "@powersync/common"
import { movedLines } from "#exchange/returnedRows.ts"
import {
  type SyncedTable,
  type SyncedTableSpec,
  syncedTableEntries,
  syncedTables,
  writableColumns,
} from "#exchange/syncedTables.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { uploadQueueMaxId, uploadQueueTable } from "./transactionMarks.ts"

/**
 * Must be raised at every change of `syncedTables`. The next page then adds the new columns and keeps
 * all rows, since the device may have the last copy of a note. Pages of earlier versions, which can be
 * open meanwhile or come back, leave the tables as they are: so new versions only add to them.
 */
export const schemaVersion = 1

/**
 * Tables that exist only on devices, and that are needed before the database is opened for a user.
 */
export const metaStatements = [
  "CREATE TABLE IF NOT EXISTS local_meta (key TEXT PRIMARY KEY, value TEXT)",
  "CREATE TABLE IF NOT EXISTS local_atomic_tx (tx_id INTEGER PRIMARY KEY)",
  "CREATE TABLE IF NOT EXISTS local_quiet_tx (tx_id INTEGER PRIMARY KEY)",
  // The id of the server's start, by which the server can tell later whether it has lost anything.
  "CREATE TABLE IF NOT EXISTS local_server (id INTEGER PRIMARY KEY CHECK (id = 1), starts TEXT NOT NULL)",
  // Changes that the server has accepted but not sent back yet. The sync client deletes them from
  // its own queue at that point.
  `CREATE TABLE IF NOT EXISTS local_uploaded (id INTEGER PRIMARY KEY, op INTEGER NOT NULL,
    tx_id INTEGER NOT NULL, data TEXT NOT NULL, atomic INTEGER NOT NULL, quiet INTEGER NOT NULL)`,
  `CREATE TRIGGER IF NOT EXISTS local_uploaded_came_back AFTER DELETE ON ps_updated_rows
  BEGIN
    DELETE FROM local_uploaded;
  END`,
  // Only the first text of a note may arrive before uploads. After a restore the device fetches all
  // texts again, and these would overwrite what the user has written since.
  `CREATE TRIGGER IF NOT EXISTS local_first_text_came
  AFTER UPDATE OF local_priority, last_synced_at ON ps_stream_subscriptions
  FOR EACH ROW WHEN NEW.local_priority = 0 AND NEW.last_synced_at IS NOT NULL
  BEGIN
    UPDATE ps_stream_subscriptions SET local_priority = NULL WHERE id = NEW.id;
  END`,
  // Deleted rows, since a server that was restored from a backup has them again. For `at` see
  // `forgetOldDeletions`.
  `CREATE TABLE IF NOT EXISTS local_deletions (row_id TEXT PRIMARY KEY, type TEXT NOT NULL,
    version INTEGER, op INTEGER NOT NULL, at INTEGER)`,
  // Up to which number the recorded writes of each page are done. After a crash, local storage may
  // bring older ones back.
  `CREATE TABLE IF NOT EXISTS local_pages
    (seq INTEGER PRIMARY KEY, page TEXT NOT NULL UNIQUE, done INTEGER NOT NULL)`,
  "DELETE FROM local_pages WHERE seq < (SELECT max(seq) FROM local_pages) - 1000",
  // The files that the server doesn't have yet.
  "CREATE TABLE IF NOT EXISTS local_files (id TEXT PRIMARY KEY, mime TEXT NOT NULL, refused INTEGER NOT NULL)",
  // The last texts that were written here, by the ids of their lines.
  "CREATE TABLE IF NOT EXISTS local_texts (id TEXT PRIMARY KEY, content TEXT)",
  "DELETE FROM local_texts WHERE rowid < (SELECT max(rowid) FROM local_texts) - 1000",
  // Words that were written in a line which another device had begun, with the line to which they
  // moved and their last text there.
  `CREATE TABLE IF NOT EXISTS local_own_words (own_id TEXT PRIMARY KEY, line_id TEXT NOT NULL,
    content TEXT, props TEXT)`,
  "DELETE FROM local_own_words WHERE rowid < (SELECT max(rowid) FROM local_own_words) - 1000",
]

/** Deletions are remembered for 90 days, counted from the next start of the application. */
export const forgetOldDeletions = [
  "UPDATE local_deletions SET at = unixepoch() WHERE at IS NULL",
  "DELETE FROM local_deletions WHERE at < unixepoch('now', '-90 days')",
]

const tableStatements = syncedTableEntries.map(([table, spec]) => {
  const local = Object.entries(spec.local ?? {}).map(([name, type]) => `${name} ${type}`)
  const columns = ["id TEXT PRIMARY KEY", ...spec.columns, ...local]
  return `CREATE TABLE IF NOT EXISTS ${table} (${columns.join(", ")})`
})

const indexStatements = [
  // For today's page, which is read before all other notes.
  "CREATE INDEX IF NOT EXISTS objects_class ON objects (class_id)",
  "CREATE INDEX IF NOT EXISTS objects_updated ON objects (updated_at)",
  "CREATE INDEX IF NOT EXISTS blocks_object ON blocks (object_id, part)",
  "CREATE INDEX IF NOT EXISTS refs_target ON refs (target_id)",
  "CREATE INDEX IF NOT EXISTS refs_target_object ON refs (target_object_id)",
  "CREATE INDEX IF NOT EXISTS refs_block ON refs (block_id)",
  "CREATE INDEX IF NOT EXISTS settings_key ON space_settings (key)",
  // For every arriving block the trigger below looks up whether it is folded.
  "CREATE INDEX IF NOT EXISTS user_settings_item ON user_settings (item)",
]

/**
 * Whether a block is folded is a column on the device, and one user setting per folded block
 * between devices. These triggers keep both in step for local writes and downloads, and queue the
 * changes that still have to become settings.
 */
const collapseStatements = [
  `CREATE TABLE IF NOT EXISTS local_collapse_queue (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, block_id TEXT NOT NULL, collapsed INTEGER NOT NULL)`,
  `CREATE TRIGGER IF NOT EXISTS blocks_collapse_changed AFTER UPDATE OF collapsed ON blocks
  FOR EACH ROW WHEN NEW.collapsed IS NOT OLD.collapsed
  BEGIN
    INSERT INTO local_collapse_queue (block_id, collapsed) VALUES (NEW.id, NEW.collapsed);
  END`,
  `CREATE TRIGGER IF NOT EXISTS blocks_collapse_new AFTER INSERT ON blocks
  FOR EACH ROW WHEN NEW.collapsed = 1
  BEGIN
    INSERT INTO local_collapse_queue (block_id, collapsed) VALUES (NEW.id, 1);
  END`,
  `CREATE TRIGGER IF NOT EXISTS blocks_collapse_arrived AFTER INSERT ON blocks
  FOR EACH ROW WHEN NEW.collapsed = 0
    AND EXISTS (SELECT 1 FROM user_settings WHERE key = 'collapsed' AND item = NEW.id)
  BEGIN
    UPDATE blocks SET collapsed = 1 WHERE id = NEW.id;
  END`,
  `CREATE TRIGGER IF NOT EXISTS user_settings_collapse_on AFTER INSERT ON user_settings
  FOR EACH ROW WHEN NEW.key = 'collapsed'
  BEGIN
    UPDATE blocks SET collapsed = 1 WHERE id = NEW.item AND collapsed = 0;
  END`,
  `CREATE TRIGGER IF NOT EXISTS user_settings_collapse_off AFTER DELETE ON user_settings
  FOR EACH ROW WHEN OLD.key = 'collapsed'
    AND NOT EXISTS (SELECT 1 FROM user_settings WHERE key = 'collapsed' AND item = OLD.item)
  BEGIN
    UPDATE blocks SET collapsed = 0 WHERE id = OLD.item AND collapsed = 1;
  END`,
]

/**
 * Numbers the changes of each object, so that a page can read only the objects that have changed.
 * Counts downloads as well as writes of this and other tabs.
 */
const objectChangeStatements = [
  `CREATE TABLE IF NOT EXISTS local_object_changes (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE)`,
  ...["INSERT", "UPDATE", "DELETE"].map(event => {
    const id = `${event === "DELETE" ? "OLD" : "NEW"}.id`
    return `CREATE TRIGGER IF NOT EXISTS objects_changed_${event.toLowerCase()} AFTER ${event} ON objects
    BEGIN
      DELETE FROM local_object_changes WHERE id = ${id};
      INSERT INTO local_object_changes (id) VALUES (${id});
    END`
  }),
]

const isKnownSince = (id: string, condition: string) =>
  `EXISTS (SELECT 1 FROM local_deletions WHERE row_id = ${id} AND version ${condition})`

/**
 * Remembers what other devices have deleted, with the version of its last state here. Lines that
 * leave together with the whole text of their note weren't deleted, and those of a deleted note come
 * back with it. The names of all buckets begin with the same nine characters, which stand for the
 * server's database.
 */
const deletionStatements = [
  ["blocks", "'body:' || OLD.object_id", "'objects' AND row_id = OLD.object_id"],
  ["objects", "'space:' || OLD.space_id", "'spaces' AND row_id = OLD.space_id"],
].flatMap(([table, bucket, owner]) => [
  `CREATE TRIGGER IF NOT EXISTS ${table}_deleted_elsewhere AFTER DELETE ON ${table}
  FOR EACH ROW WHEN powersync_in_sync_operation()
  BEGIN
    INSERT OR REPLACE INTO local_deletions (row_id, type, version, op)
    SELECT OLD.id, 'gone ${table}', OLD.version, last_op FROM ps_buckets
    WHERE name = (SELECT substr(name, 1, 9) FROM ps_buckets LIMIT 1) || ${bucket}
      AND EXISTS (SELECT 1 FROM ps_oplog WHERE row_type = ${owner})
      AND NOT ${isKnownSince("OLD.id", "> OLD.version")};
  END`,
  // Dropped first, so that an existing database gets the new definition.
  `DROP TRIGGER IF EXISTS ${table}_came_back`,
  // Until the server has a row that was brought back here, a restored one may need its deletion.
  `CREATE TRIGGER IF NOT EXISTS ${table}_came_back AFTER INSERT ON ${table}
  BEGIN
    DELETE FROM local_deletions WHERE row_id = NEW.id AND powersync_in_sync_operation();
    UPDATE local_deletions SET type = 'back ' || type WHERE row_id = NEW.id AND type NOT LIKE 'back %';
  END`,
])

/**
 * A line that went to another note wasn't deleted. The sync client can bring this before or after the line
 * vanishes from the old note.
 */
const moveStatement = `CREATE TRIGGER IF NOT EXISTS line_moved_elsewhere AFTER INSERT ON ps_untyped
  FOR EACH ROW WHEN NEW.type = '${movedLines}'
  BEGIN
    INSERT OR REPLACE INTO local_deletions (row_id, type, version, op)
    SELECT NEW.id, 'moved', NEW.data ->> 'version', 0
    WHERE NOT ${isKnownSince("NEW.id", ">= NEW.data ->> 'version'")};
  END`

// Uploading local writes

/**
 * Triggers that queue every local write as a row operation. They run in the transaction of the
 * write, so the row and its operation are stored together or not at all.
 */

/** Rows that the sync client writes come from the server, and must not be uploaded. */
const localWrite = "NOT powersync_in_sync_operation()"

const changed = (column: string) => `NEW.${column} IS NOT OLD.${column}`

const anyOf = (conditions: readonly string[]) => `(${conditions.join(" OR ")})`

type Member = {
  readonly name: string
  readonly value: string
  /** An SQL condition; without one the member is always part of the object. */
  readonly when?: string
}

/**
 * An SQL expression for a JSON object. A member whose condition is false becomes null and is then
 * removed, so that a long unchanged text is never encoded. `json_patch` would be no help: it also
 * drops members whose value is null.
 */
const objectExpression = (members: readonly Member[]) => {
  const all = members
    .map(({ name, value, when }) => `'${name}', ${when ? `iif(${when}, ${value}, NULL)` : value}`)
    .join(", ")
  const dropped = members.flatMap(({ name, when }) =>
    // If the condition is false, the path "$._" doesn't exist, and nothing is removed.
    when ? [`iif(${when}, '$._', '$.${name}')`] : [],
  )
  return dropped.length
    ? `json_remove(json_object(${all}), ${dropped.join(", ")})`
    : `json_object(${all})`
}

/**
 * The values before the edit. The server compares them with its own to find edits from elsewhere.
 */
const previousValuesJson = (spec: SyncedTableSpec, operation: "update" | "delete") =>
  objectExpression(
    Object.keys(spec.writable ?? {}).map(name => ({
      name,
      value: `OLD.${name}`,
      ...(operation === "update" && spec.large?.includes(name) ? { when: changed(name) } : {}),
    })),
  )

const versionMembers = (spec: SyncedTableSpec, operation: "update" | "delete"): Member[] =>
  spec.versioned
    ? [
        { name: "base_version", value: "OLD.version" },
        { name: "__before", value: previousValuesJson(spec, operation) },
      ]
    : []

const buildCrudTriggers = (table: SyncedTable, spec: SyncedTableSpec): string[] => {
  const { versioned, insertOnly, always = [] } = spec
  const writable = writableColumns(table)
  if (writable.length === 0) return []

  const trigger = (suffix: string, event: string, when: string, op: string, data: string) =>
    `CREATE TRIGGER IF NOT EXISTS ${table}_crud_${suffix} AFTER ${event} ON ${table}
    FOR EACH ROW WHEN ${when}
    BEGIN
      INSERT INTO powersync_crud (op, id, type, data)
      VALUES ('${op}', ${op === "PUT" ? "NEW" : "OLD"}.id, '${table}', ${data});
    END`

  const inserted = writable.map(name => ({ name, value: `NEW.${name}` }))
  const updated = [
    ...versionMembers(spec, "update"),
    ...writable.map(name => ({
      name,
      value: `NEW.${name}`,
      ...(always.includes(name) ? {} : { when: changed(name) }),
    })),
  ]

  const statements = [trigger("i", "INSERT", localWrite, "PUT", objectExpression(inserted))]
  if (!insertOnly) {
    // Dropped first, so that an existing database gets the new definition.
    if (versioned) statements.push(`DROP TRIGGER IF EXISTS ${table}_crud_u`)
    const differs = `${localWrite} AND ${anyOf(writable.map(changed))}`
    statements.push(
      trigger("u", `UPDATE OF ${writable.join(", ")}`, differs, "PATCH", objectExpression(updated)),
    )
  }
  if (versioned) statements.push(`DROP TRIGGER IF EXISTS ${table}_crud_d`)
  const deleted = objectExpression(versionMembers(spec, "delete"))
  statements.push(trigger("d", "DELETE", localWrite, "DELETE", deleted))
  return statements
}

// The whole schema

/** Creates or refreshes the whole schema. Running it again changes nothing. */
export const schemaStatements: readonly string[] = [
  ...tableStatements,
  ...indexStatements,
  ...syncedTableEntries.flatMap(([table, spec]) => buildCrudTriggers(table, spec)),
  ...collapseStatements,
  ...objectChangeStatements,
  ...deletionStatements,
  moveStatement,
]

const tableNames = syncedTableEntries.map(([table]) => `'${table}'`).join(", ")

const addColumns = async (tx: LockContext, table: SyncedTable, present: ReadonlySet<string>) => {
  const { columns, local = {} }: SyncedTableSpec = syncedTables[table]
  const isMissing = (name: string) => !present.has(name)
  const received = columns.filter(isMissing)
  const own = Object.keys(local).filter(isMissing)
  for (const name of [...received, ...own]) {
    await tx.execute(`ALTER TABLE ${table} ADD COLUMN ${name} ${local[name] ?? ""}`)
  }
  if (received.length === 0) return
  const names = `(${received.join(", ")})`
  const sent = (id: string) =>
    `(SELECT ${received.map(name => `data ->> '${name}'`).join(", ")} FROM ps_oplog
      WHERE row_type = '${table}' AND row_id = ${id} ORDER BY op_id DESC LIMIT 1)`
  await tx.execute(`UPDATE ${table} SET ${names} = ${sent(`${table}.id`)}`)
  // A tab of the earlier version may still be open, and store arriving rows without these columns.
  const values = `(${received.map(name => `NEW.${name}`).join(", ")})`
  for (const event of ["INSERT", "UPDATE"]) {
    await tx.execute(`CREATE TRIGGER ${table}_later_columns_${event.toLowerCase()} AFTER ${event} ON ${table}
      FOR EACH ROW WHEN NOT ${localWrite} AND ${values} IS NOT ${sent("NEW.id")}
      BEGIN
        UPDATE ${table} SET ${names} = ${sent("NEW.id")} WHERE id = NEW.id;
      END`)
  }
}

/** Tables that were made before 30 December 2026 don't have the times of deletions. */
const addDeletionTimes = async (tx: LockContext) => {
  const sql = "SELECT 1 FROM pragma_table_info('local_deletions') WHERE name = 'at'"
  if (await tx.getOptional(sql)) return
  await tx.execute("ALTER TABLE local_deletions ADD COLUMN at INTEGER")
}

/**
 * Adds the missing columns to tables of another version, without needing the server. Their values
 * are on the device already, since the server sends each row whole, and only once.
 */
export const reshapeTables = async (tx: LockContext): Promise<void> => {
  // The old triggers name old columns, and would queue the following updates for upload.
  const triggers = await tx.getAll<{ name: string }>(
    `SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name IN (${tableNames})`,
  )
  for (const { name } of triggers) await tx.execute(`DROP TRIGGER ${name}`)
  await addDeletionTimes(tx)
  const columns = await tx.getAll<{ owner: SyncedTable; name: string }>(
    `SELECT made.name AS owner, info.name FROM sqlite_master AS made, pragma_table_info(made.name) AS info
    WHERE made.type = 'table' AND made.name IN (${tableNames})`,
  )
  for (const [table, present] of groupBy(columns, ({ owner }) => owner)) {
    await addColumns(tx, table, new Set(present.map(({ name }) => name)))
  }
}

const untypedTable = "ps_untyped"

/**
 * The sync client keeps rows of unknown tables in a table of its own. Those whose tables exist by now are
 * moved there. The triggers take these inserts for local writes, so the operations that they queue are
 * deleted.
 */
export const moveUntypedRows = async (tx: LockContext) => {
  const store = await tx.getOptional(
    "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?",
    [untypedTable],
  )
  if (!store) return
  const parked = await tx.getAll<{ type: SyncedTable }>(
    `SELECT DISTINCT type FROM ${untypedTable} WHERE type IN (${tableNames})`,
  )
  if (parked.length === 0) return

  const maxIdBefore = await uploadQueueMaxId(tx)
  for (const { type: table } of parked) {
    const { columns } = syncedTables[table]
    const values = columns.map(name => `json_extract(data, '$.${name}')`)
    await tx.execute(
      `INSERT OR IGNORE INTO ${table} (id, ${columns.join(", ")})
      SELECT id, ${values.join(", ")} FROM ${untypedTable} WHERE type = ?`,
      [table],
    )
    await tx.execute(`DELETE FROM ${untypedTable} WHERE type = ?`, [table])
  }
  await tx.execute(`DELETE FROM ${uploadQueueTable} WHERE id > ?`, [maxIdBefore])
}
