import type { SyncedTable, syncedTables } from "#exchange/syncedTables.ts"

/** A value of a column, as SQLite keeps it. */
export type SqlValue = string | number | null

export interface Row {
  readonly id: string
  readonly [column: string]: SqlValue
}

/** Rows travel in buckets: a device holds each of its buckets whole or not at all. */
export const userBucket = (userId: string): string => `user:${userId}`
export const spaceBucket = (spaceId: string): string => `space:${spaceId}`
/** The blocks of one object, which a device asks for when it needs them. */
export const bodyBucket = (objectId: string): string => `body:${objectId}`
export const globalBucket = "global"

/** A column that holds the id of another row, apart from the one that says whose the row is. */
type NamingColumn<T extends SyncedTable> = Exclude<
  Extract<(typeof syncedTables)[T]["columns"][number], `${string}_id`>,
  "space_id" | "user_id"
>

interface TableRule<T extends SyncedTable = SyncedTable> {
  readonly bucket: (row: Row) => string
  /** Under which id devices know the row, where each account has one of its own under the same id. */
  readonly deviceId?: (id: string) => string
  /** A row whose value here isn't null stands in the table and not in the stream. */
  readonly hiddenBy: string
  /** Columns that only the server has. */
  readonly serverColumns?: readonly string[]
  /** Whose the row is, and the column that says so; null for rows that everyone has. */
  readonly owner: readonly ["space" | "user", column: string] | null
  /**
   * The table in which a column names a row, which must then belong to the same account. Null for a
   * column that names no row, or one that the server never looks up.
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
/** Some are in the language of one user. */
const byEveryone = {
  bucket: (row: Row) => (row.user_id ? userBucket(String(row.user_id)) : globalBucket),
  owner: null,
  hiddenBy: "deleted_at",
  serverColumns: ["user_id"],
  names: {},
} as const

/** The id of one account's own row where `deviceId` says how devices call it. */
export const ownRowId = (id: string, userId: string): string => `${id}:${userId}`

/**
 * How the rows of each table travel, whose they are and what they name. Every upload and every
 * request is held to this (see `ownRows.ts`), so a new table needs no checks of its own.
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
  // `deleted_at` of an object only means that it lies in the trash.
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
    // A copied link may lead to somebody else's note, and leads nowhere then.
    names: { object_id: "objects", block_id: "blocks", target_id: null, target_object_id: null },
  },
  object_redirects: {
    ...bySpace,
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
  guides: { ...byEveryone, deviceId: id => id.replace(/:.*/s, "") },
  user_guides: {
    ...byUser,
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
    names: { guide_id: "guides", object_id: "objects" },
  },
}
