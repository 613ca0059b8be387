import type { LockContext } from "@powersync/common"
import {
  type SyncedTable,
  type SyncedTableSpec,
  syncedTableEntries,
  syncedTables,
} from "#exchange/syncedTables.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { uploadQueueMaxId, uploadQueueTable } from "./transactionMarks.ts"

/**
 * To be raised with every change of `syncedTables`. A device that has tables of another version gives them
 * the columns that have come since, and reads its rows as they are: it may hold the last copy of a note.
 */
export const schemaVersion = 1

/** Device-only tables that the open needs before anything else. */
export const metaStatements = [
  "CREATE TABLE IF NOT EXISTS local_meta (key TEXT PRIMARY KEY, value TEXT)",
  "CREATE TABLE IF NOT EXISTS local_atomic_tx (tx_id INTEGER PRIMARY KEY)",
  "CREATE TABLE IF NOT EXISTS local_quiet_tx (tx_id INTEGER PRIMARY KEY)",
  // What the server says of its starts, by which it sees later whether it has lost anything.
  "CREATE TABLE IF NOT EXISTS local_server (id INTEGER PRIMARY KEY CHECK (id = 1), starts TEXT NOT NULL)",
  // What the server has taken and not yet sent back. With that the sync client forgets what was written.
  `CREATE TABLE IF NOT EXISTS local_uploaded (id INTEGER PRIMARY KEY, op INTEGER NOT NULL,
    tx_id INTEGER NOT NULL, data TEXT NOT NULL, atomic INTEGER NOT NULL, quiet INTEGER NOT NULL)`,
  `CREATE TRIGGER IF NOT EXISTS local_uploaded_came_back AFTER DELETE ON ps_updated_rows
  BEGIN
    DELETE FROM local_uploaded;
  END`,
  // What this device has deleted. A server that is restored from a backup has it again.
  `CREATE TABLE IF NOT EXISTS local_deletions (row_id TEXT PRIMARY KEY, type TEXT NOT NULL,
    version INTEGER, op INTEGER NOT NULL)`,
  "DELETE FROM local_deletions WHERE rowid < (SELECT max(rowid) FROM local_deletions) - 20000",
  // The notes in which this device has written, each with the last operation of the server by then.
  "CREATE TABLE IF NOT EXISTS local_written_notes (id TEXT PRIMARY KEY, op INTEGER NOT NULL)",
  // The last writes of the data store. Their notes in local storage can be back after a crash.
  "CREATE TABLE IF NOT EXISTS local_writes (seq INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE)",
  "DELETE FROM local_writes WHERE seq < (SELECT max(seq) FROM local_writes) - 1000",
  // Where the words have gone that were begun in a line of somebody else, and what they were last.
  `CREATE TABLE IF NOT EXISTS local_own_words (own_id TEXT PRIMARY KEY, line_id TEXT NOT NULL,
    content TEXT, props TEXT)`,
  "DELETE FROM local_own_words WHERE rowid < (SELECT max(rowid) FROM local_own_words) - 1000",
]

const tableStatements = syncedTableEntries.map(([table, spec]) => {
  const local = Object.entries(spec.local ?? {}).map(([name, type]) => `${name} ${type}`)
  const columns = ["id TEXT PRIMARY KEY", ...spec.columns, ...local]
  return `CREATE TABLE IF NOT EXISTS ${table} (${columns.join(", ")})`
})

const indexStatements = [
  // Today's page is read before all other notes.
  "CREATE INDEX IF NOT EXISTS objects_class ON objects (class_id)",
  "CREATE INDEX IF NOT EXISTS objects_updated ON objects (updated_at)",
  "CREATE INDEX IF NOT EXISTS blocks_object ON blocks (object_id, part)",
  "CREATE INDEX IF NOT EXISTS refs_target ON refs (target_id)",
  "CREATE INDEX IF NOT EXISTS refs_target_object ON refs (target_object_id)",
  "CREATE INDEX IF NOT EXISTS refs_block ON refs (block_id)",
  "CREATE INDEX IF NOT EXISTS settings_key ON space_settings (key)",
  // Every block that arrives asks whether it is folded.
  "CREATE INDEX IF NOT EXISTS user_settings_item ON user_settings (item)",
]

/**
 * The folded state of a block is a column of the device. Between devices it travels as one user
 * setting per folded block. These triggers keep both in step, for local writes and downloads alike,
 * and queue what has yet to become a setting.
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
 * Which objects have changed, each with the number of its last change: a page that follows them need
 * not go through all. What came from the server counts as well as what was written here or in another tab.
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

// What is written goes to the server

/**
 * Triggers that turn every local write into a queued row operation. They run inside the writer's
 * transaction, so a row and its operation are kept or lost together.
 */

/** The sync client writes downloaded rows itself; those must never be uploaded again. */
const localWrite = "NOT powersync_in_sync_operation()"

const changed = (column: string) => `NEW.${column} IS NOT OLD.${column}`

const anyOf = (conditions: readonly string[]) => `(${conditions.join(" OR ")})`

type Member = {
  readonly name: string
  readonly value: string
  /** Without a condition the member is always there. */
  readonly when?: string
}

/**
 * An SQL expression for a JSON object. A member whose condition fails is built as null and then
 * removed, so that an unchanged long text is never encoded. Merging two objects would not do:
 * `json_patch` drops nulls, and null is a value here.
 */
const objectExpression = (members: readonly Member[]) => {
  const all = members
    .map(({ name, value, when }) => `'${name}', ${when ? `iif(${when}, ${value}, NULL)` : value}`)
    .join(", ")
  const dropped = members.flatMap(({ name, when }) =>
    // A path that doesn't exist removes nothing.
    when ? [`iif(${when}, '$._', '$.${name}')`] : [],
  )
  return dropped.length
    ? `json_remove(json_object(${all}), ${dropped.join(", ")})`
    : `json_object(${all})`
}

/** The old values that the server compares with its own to find edits made elsewhere. */
const previousValuesJson = (spec: SyncedTableSpec, operation: "update" | "delete") =>
  objectExpression(
    (spec.writable ?? []).map(name => ({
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
  const { writable, versioned, insertOnly, always = [] } = spec
  if (!writable) return []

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
    // Replaced on every run, so that an old file takes over a new definition.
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

// All of it

/** Creates or refreshes the whole schema. Running it again changes nothing. */
export const schemaStatements: readonly string[] = [
  ...tableStatements,
  ...indexStatements,
  ...syncedTableEntries.flatMap(([table, spec]) => buildCrudTriggers(table, spec)),
  ...collapseStatements,
  ...objectChangeStatements,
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
  await tx.execute(
    `UPDATE ${table} SET (${received.join(", ")}) = (
      SELECT ${received.map(name => `data ->> '${name}'`).join(", ")} FROM ps_oplog
      WHERE row_type = '${table}' AND row_id = ${table}.id ORDER BY op_id DESC LIMIT 1
    )`,
  )
}

/**
 * Makes tables of another version ready for today's schema, without a server and with all their rows. The
 * values of new columns are here already: the server sends each row whole, and only once.
 */
export const reshapeTables = async (tx: LockContext): Promise<void> => {
  // They name the columns of their time, and would take what follows for something to upload.
  const triggers = await tx.getAll<{ name: string }>(
    `SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name IN (${tableNames})`,
  )
  for (const { name } of triggers) await tx.execute(`DROP TRIGGER ${name}`)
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
 * The sync client parks rows of tables that the schema didn't know when they arrived, as the guides once
 * were. This takes them out of there. The insert triggers see local writes, but the rows came from the
 * server, so what they queue is removed again.
 */
export const moveUntypedGuideRows = async (tx: LockContext) => {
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
