import type { SyncedTable } from "#data/schema/syncedTables.ts"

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

interface StreamRule {
  readonly bucket: (row: Row) => string
  /** A row whose value here isn't null stands in the table and not in the stream. */
  readonly hiddenBy: string
  /** Columns that only the server has. */
  readonly serverColumns?: readonly string[]
}

const byUser: StreamRule["bucket"] = row => userBucket(String(row.user_id))
const bySpace: StreamRule["bucket"] = row => spaceBucket(String(row.space_id))
const everywhere: StreamRule["bucket"] = () => globalBucket

/** Into which bucket the rows of a table go, and which of them devices don't see. */
export const streamRules: Readonly<Record<SyncedTable, StreamRule>> = {
  spaces: {
    bucket: row => spaceBucket(row.id),
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
  },
  users: {
    bucket: row => userBucket(row.id),
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
  },
  // `deleted_at` of an object only means that it lies in the trash.
  objects: { bucket: bySpace, hiddenBy: "purged_at" },
  blocks: {
    bucket: row => bodyBucket(String(row.object_id)),
    hiddenBy: "deleted_at",
    serverColumns: ["deleted_at"],
  },
  refs: { bucket: bySpace, hiddenBy: "deleted_at", serverColumns: ["space_id", "deleted_at"] },
  object_redirects: { bucket: bySpace, hiddenBy: "deleted_at", serverColumns: ["deleted_at"] },
  object_classes: { bucket: bySpace, hiddenBy: "deleted_at" },
  task_log: { bucket: bySpace, hiddenBy: "deleted_at" },
  space_settings: { bucket: bySpace, hiddenBy: "deleted_at" },
  user_settings: { bucket: byUser, hiddenBy: "deleted_at" },
  rejected_changes: { bucket: byUser, hiddenBy: "deleted_at", serverColumns: ["deleted_at"] },
  official_templates: { bucket: everywhere, hiddenBy: "deleted_at" },
  export_jobs: { bucket: byUser, hiddenBy: "deleted_at", serverColumns: ["user_id", "deleted_at"] },
  import_jobs: { bucket: byUser, hiddenBy: "deleted_at", serverColumns: ["user_id", "deleted_at"] },
  guides: { bucket: everywhere, hiddenBy: "deleted_at" },
  user_guides: { bucket: byUser, hiddenBy: "deleted_at", serverColumns: ["deleted_at"] },
}
