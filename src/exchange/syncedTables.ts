/** What a column holds. The server refuses rows with other values. */
export interface ColumnRule {
  readonly holds: "text" | "time" | "list" | "record" | "json"
  /** Null is allowed. New columns need this: earlier versions of the application write rows without them. */
  readonly optional?: true
}

/**
 * A table that is synced between devices. The device's schema, its upload triggers and the statements for
 * downloaded rows are derived from this, and so are the columns that the server accepts and sends, and
 * those of merges, versions, exports and imports.
 */
export interface SyncedTableSpec {
  /** The synced columns after `id`, in the order in which the server sends them. */
  readonly columns: readonly string[]
  /** Columns that stay on the device, with their SQL declaration. */
  readonly local?: Readonly<Record<string, string>>
  /** The columns that a device may write and upload. Without any, the table is read-only on devices. */
  readonly writable?: Readonly<Record<string, ColumnRule>>
  /**
   * Has the server's `version` of each row. Updates and deletions then upload the row's old values, too.
   */
  readonly versioned?: boolean
  /** Writable columns whose old value is only uploaded when the column has changed. */
  readonly large?: readonly string[]
  /** Rows are only inserted and deleted, never updated. */
  readonly insertOnly?: boolean
  /** Writable columns that are uploaded with every update, changed or not. */
  readonly always?: readonly string[]
}

const text = { holds: "text" } as const
const optionalText = { ...text, optional: true } as const
const time = { holds: "time" } as const
const optionalTime = { ...time, optional: true } as const
const record = { holds: "record" } as const
const optionalRecord = { ...record, optional: true } as const
const json = { holds: "json" } as const

export const syncedTables = {
  spaces: { columns: ["name", "home_object_id", "created_by", "created_at"] },
  users: { columns: ["display_name", "avatar_url"] },
  objects: {
    columns: [
      "space_id",
      "title",
      "class_id",
      "properties",
      "deleted_at",
      "purged_at",
      "version",
      "import_job_id",
      "created_at",
      "updated_at",
    ],
    writable: {
      space_id: text,
      title: text,
      class_id: text,
      properties: record,
      deleted_at: optionalTime,
    },
    versioned: true,
    large: ["properties"],
  },
  blocks: {
    columns: [
      "space_id",
      "object_id",
      "parent_id",
      "sort_key",
      "part",
      "kind",
      "content",
      "props",
      "version",
      "created_at",
      "updated_at",
    ],
    local: { collapsed: "INTEGER NOT NULL DEFAULT 0" },
    writable: {
      space_id: text,
      object_id: text,
      parent_id: optionalText,
      sort_key: text,
      part: optionalText,
      kind: optionalText,
      content: { holds: "list" },
      props: optionalRecord,
    },
    versioned: true,
    large: ["content", "props"],
  },
  refs: {
    columns: ["object_id", "block_id", "target_type", "target_id", "target_object_id", "part"],
  },
  object_redirects: {
    columns: ["space_id", "target_id", "created_at"],
    writable: { space_id: text, target_id: text },
  },
  object_classes: {
    columns: ["space_id", "class_id", "definition", "deleted_at", "version", "updated_at"],
    writable: { space_id: text, class_id: text, definition: record },
    versioned: true,
  },
  task_log: {
    columns: ["space_id", "task_id", "day", "action", "at", "deleted_at", "created_at"],
    writable: { space_id: text, task_id: text, day: text, action: text, at: time },
    insertOnly: true,
  },
  space_settings: {
    columns: ["space_id", "key", "item", "value", "deleted_at", "version", "updated_at"],
    writable: { space_id: text, key: text, item: optionalText, value: json },
    versioned: true,
  },
  user_settings: {
    columns: ["user_id", "key", "item", "value", "deleted_at", "version", "updated_at"],
    writable: { key: text, item: optionalText, value: json },
    versioned: true,
  },
  rejected_changes: {
    columns: [
      "space_id",
      "user_id",
      "operation_id",
      "table_name",
      "row_id",
      "payload",
      "reason",
      "resolved_at",
      "created_at",
    ],
    writable: { resolved_at: optionalTime },
  },
  official_templates: {
    columns: ["kind", "name", "scopes", "blocks", "sort", "deleted_at", "version", "updated_at"],
  },
  export_jobs: {
    columns: [
      "status",
      "size",
      "counts",
      "error",
      "created_at",
      "started_at",
      "finished_at",
      "expires_at",
    ],
  },
  import_jobs: {
    columns: [
      "source",
      "file_name",
      "size",
      "status",
      "progress",
      "report",
      "error",
      "error_detail",
      "created_at",
      "confirmed_at",
      "finished_at",
    ],
  },
  guides: {
    columns: [
      "name",
      "entry",
      "landing",
      "steps",
      "priority",
      "starts_at",
      "ends_at",
      "sort",
      "deleted_at",
      "version",
      "updated_at",
    ],
  },
  user_guides: {
    columns: [
      "user_id",
      "guide_id",
      "seen_at",
      "started_at",
      "dismissed_at",
      "steps",
      "completed_at",
      "object_id",
      "version",
      "created_at",
      "updated_at",
    ],
    writable: {
      guide_id: text,
      seen_at: optionalTime,
      started_at: optionalTime,
      dismissed_at: optionalTime,
      steps: optionalRecord,
    },
    versioned: true,
    always: ["guide_id"],
  },
} as const satisfies Record<string, SyncedTableSpec>

export type SyncedTable = keyof typeof syncedTables

/** All synced tables, in the order in which they are created. */
export const syncedTableEntries = Object.entries(syncedTables) as readonly (readonly [
  SyncedTable,
  SyncedTableSpec,
])[]

/** The tables that devices write. */
export type WritableTable = {
  [Table in SyncedTable]: "writable" extends keyof (typeof syncedTables)[Table] ? Table : never
}[SyncedTable]

/** The columns that devices write, except for `space_id`: a row never leaves its space. */
export type ValueColumn<Table extends WritableTable> = {
  [Each in WritableTable]: Exclude<keyof (typeof syncedTables)[Each]["writable"], "space_id">
}[Table]

export const writableColumns = (table: SyncedTable): readonly string[] =>
  Object.keys((syncedTables[table] as SyncedTableSpec).writable ?? {})

export const valueColumns = <Table extends WritableTable>(
  table: Table,
): readonly ValueColumn<Table>[] =>
  writableColumns(table).filter(column => column !== "space_id") as ValueColumn<Table>[]

/** The writable columns that hold JSON. */
export const jsonColumns = (table: SyncedTable): readonly string[] => {
  const { writable = {} }: SyncedTableSpec = syncedTables[table]
  return writableColumns(table).filter(
    column => !["text", "time"].includes(writable[column]!.holds),
  )
}

/** The SQL that the sync client runs for downloaded rows of one table. */
interface RawTableStatements {
  put: { sql: string; params: ("Id" | { Column: string })[] }
  delete: { sql: string; params: "Id"[] }
  clear: string
}

/**
 * The first text of a note can arrive while changes wait for their upload or for the answer to it. Rows with
 * such changes stay as they are, and deleted ones stay away: otherwise somebody would write on in the
 * server's text, and the server would take this for an edit of the words that it gets from the queue. The sync
 * client writes these rows again once it has everything back.
 */
const isSettled = (table: string) => `NOT EXISTS (
        SELECT 1 FROM ps_updated_rows WHERE row_type = '${table}' AND row_id = ?1
      ) OR NOT EXISTS (
        SELECT 1 FROM ps_kv AS target
        LEFT JOIN ps_kv AS seen ON seen.key = 'last_seen_checkpoint_request_id'
        WHERE target.key = 'target_checkpoint_request_id'
          AND CAST(target.value AS INTEGER) > ifnull(CAST(seen.value AS INTEGER), 0)
      )`

const statementsFor = (table: string, { columns }: SyncedTableSpec): RawTableStatements => ({
  put: {
    // An upsert: REPLACE would fire the delete triggers and lose the local columns.
    sql: `INSERT INTO ${table} (id, ${columns.join(", ")})
      SELECT ?1${", ?".repeat(columns.length)} WHERE ${isSettled(table)}
      ON CONFLICT (id) DO UPDATE SET ${columns.map(name => `${name} = excluded.${name}`).join(", ")}`,
    params: ["Id", ...columns.map(name => ({ Column: name }))],
  },
  delete: { sql: `DELETE FROM ${table} WHERE id = ?`, params: ["Id"] },
  clear: `DELETE FROM ${table}`,
})

export const rawTableStatements = Object.fromEntries(
  syncedTableEntries.map(([table, spec]) => [table, statementsFor(table, spec)]),
) as Record<SyncedTable, RawTableStatements>
