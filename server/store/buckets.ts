import type { SyncedTable, syncedTables } from "#exchange/syncedTables.ts"

/** A value in a column, as SQLite returns it. */
export type SqlValue = string | number | null

export interface Row {
  readonly id: string
  readonly [column: string]: SqlValue
}

/** Buckets are the groups in which rows are synced: a device has a bucket either completely or not at all. */
export const userBucket = (userId: string): string => `user:${userId}`
export const spaceBucket = (spaceId: string): string => `space:${spaceId}`
/** The blocks of one object. Devices only ask for those that they need. */
export const bodyBucket = (objectId: string): string => `body:${objectId}`
export const globalBucket = "global"

/** A column with the id of another row, except for the columns that name the owner. */
type NamingColumn<T extends SyncedTable> = Exclude<
  Extract<(typeof syncedTables)[T]["columns"][number], `${string}_id`>,
  "space_id" | "user_id"
>

interface TableRule<T extends SyncedTable = SyncedTable> {
  readonly bucket: (row: Row) => string
  /** The id under which devices know the row, if each account has its own row of that id. */
  readonly deviceId?: (id: string) => string
  /** A row with a value in this column is deleted for devices. The server keeps it. */
  readonly hiddenBy: string
  readonly serverColumns?: readonly string[]
  /** The kind of owner and the column with the owner's id. Null for rows that everyone has. */
  readonly owner: readonly ["space" | "user", column: string] | null
  /**
   * For each column with an id, the table of the row that it names. That row must belong to the same
   * account. Null for ids that name no row or are never looked up.
   */
  readonly names: Readonly<Record<NamingColumn<T>, SyncedTable | null>> & {
    readonly id?: SyncedTable
  }
}

const bySpace = {
  bucket: (row: Row) => spaceBucket(String(row.space_id)),
  owner: ["space", "space_id"],
} as const
const byUser = {
  bucket: (row: Row) => userBucket(String(row.user_id)),
  owner: ["user", "user_id"],
} as const
/** Rows with a `user_id` are in the language of that user. The others are for everyone. */
const byEveryone = {
  bucket: (row: Row) => (row.user_id ? userBucket(String(row.user_id)) : globalBucket),
  owner: null,
  hiddenBy: "deleted_at",
  serverColumns: ["user_id"],
  names: {},
} as const

/** The server's id for a row that each account has for itself. Devices know it by `id` (see `deviceId`). */
export const ownRowId = (id: string, owner: string): string => `${id}:${owner}`

const withoutOwner = (id: string): string => id.replace(/:.*/s, "")

/**
 * For each table: how its rows are synced, who owns them and which rows they name. All uploads and
 * requests are checked against this (see `ownRows.ts`), so a new table needs no checks of its own.
 */
export const tableRules: { readonly [T in SyncedTable]: TableRule<T> } = {
  spaces: {
    bucket: row => spaceBucket(row.id),
    owner: ["user", "created_by"],
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { home_object_id: "objects" },
  },
  users: {
    bucket: row => userBucket(row.id),
    owner: ["user", "id"],
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: {},
  },
  // `deleted_at` of an object means that it is in the trash.
  objects: {
    ...bySpace,
    hiddenBy: "purged_at",
    names: { class_id: null, import_job_id: "import_jobs" },
  },
  blocks: {
    ...bySpace,
    bucket: row => bodyBucket(String(row.object_id)),
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { object_id: "objects", parent_id: "blocks" },
  },
  refs: {
    ...bySpace,
    hiddenBy: "deleted_at",
    serverColumns: ["space_id", "deleted_at"],
    // Somebody can paste a link to another account's note. It then leads nowhere.
    names: { object_id: "objects", block_id: "blocks", target_id: null, target_object_id: null },
  },
  object_redirects: {
    ...bySpace,
    deviceId: withoutOwner,
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { id: "objects", target_id: "objects" },
  },
  object_classes: { ...bySpace, hiddenBy: "deleted_at", names: { class_id: null } },
  task_log: { ...bySpace, hiddenBy: "deleted_at", names: { task_id: "objects" } },
  space_settings: { ...bySpace, hiddenBy: "deleted_at", names: {} },
  user_settings: { ...byUser, hiddenBy: "deleted_at", names: {} },
  rejected_changes: {
    ...byUser,
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { operation_id: null, row_id: null },
  },
  official_templates: byEveryone,
  export_jobs: {
    ...byUser,
    hiddenBy: "deleted_at",
    serverColumns: ["user_id", "deleted_at"],
    names: {},
  },
  import_jobs: {
    ...byUser,
    hiddenBy: "deleted_at",
    serverColumns: ["user_id", "deleted_at"],
    names: {},
  },
  guides: { ...byEveryone, deviceId: withoutOwner },
  user_guides: {
    ...byUser,
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { guide_id: null, object_id: "objects" },
  },
}
