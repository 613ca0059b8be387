/** The rows by which an account's devices follow its imports. Only the server writes them. */
import { randomUUID } from "node:crypto"
import type {
  ImportJobStatus,
  ImportProgress,
  ImportReason,
  ImportSourceId,
} from "#exchange/importSources.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"

export interface StoredJob {
  readonly id: string
  readonly userId: string
  readonly source: ImportSourceId
  readonly fileName: string
  readonly size: number
  readonly status: ImportJobStatus
  /**
   * An empty object if the column holds no JSON object, so readers need no check for null.
   */
  readonly report: Readonly<Record<string, unknown>>
  /** ISO text. */
  readonly confirmedAt: string | null
  readonly error: string | null
}

const statements = perStore(({ db }) => ({
  ofUser: db.prepare<[string], Row>(
    "SELECT * FROM import_jobs WHERE user_id = ? AND deleted_at IS NULL",
  ),
  working: db.prepare<[], Row>(
    "SELECT * FROM import_jobs WHERE status IN ('checking', 'importing') AND deleted_at IS NULL",
  ),
}))

/**
 * `source` and `status` are cast and not checked, so a value that the types don't know would pass
 * through here unnoticed.
 */
const jobOf = (row: Row): StoredJob => {
  const report = parseJsonText(row.report as string | null)
  return {
    id: row.id,
    userId: String(row.user_id),
    source: row.source as ImportSourceId,
    fileName: String(row.file_name),
    size: Number(row.size),
    status: row.status as ImportJobStatus,
    report: isRecord(report) ? report : {},
    confirmedAt: row.confirmed_at as string | null,
    error: row.error as string | null,
  }
}

export const jobsOf = (store: Store, userId: string): StoredJob[] =>
  statements(store).ofUser.all(userId).map(jobOf)

/** Those that the server was busy with, also when it ended. */
export const workingJobs = (store: Store): StoredJob[] => statements(store).working.all().map(jobOf)

/**
 * Null both for an unknown id and for a row whose `deleted_at` is set. The id alone decides, and
 * `userId` in the result tells whose job it is.
 */
export const readJob = (store: Store, id: string): StoredJob | null => {
  const row = store.readRow("import_jobs", id)
  return row && row.deleted_at === null ? jobOf(row) : null
}

/**
 * A new job starts as "uploading", which `workingJobs` doesn't select: it shows up there only once
 * `changeJob` has set "checking" or "importing".
 */
export const createJob = (
  store: Store,
  userId: string,
  { source, fileName, size }: Pick<StoredJob, "source" | "fileName" | "size">,
): string => {
  const id = randomUUID()
  store.writeRow("import_jobs", {
    id,
    user_id: userId,
    source,
    file_name: fileName,
    size,
    status: "uploading",
    progress: "{}",
    created_at: new Date().toISOString(),
  })
  return id
}

/**
 * A field that is left out keeps its stored value. Only `error` can be cleared, by passing null.
 */
interface JobChange {
  readonly status?: ImportJobStatus
  readonly progress?: ImportProgress
  readonly report?: Readonly<Record<string, unknown>>
  readonly error?: ImportReason | "interrupted" | "server_error" | null
}

/**
 * Holds `undefined` in its type so that a change without a status can be looked up, too.
 */
const ended = new Set<ImportJobStatus | undefined>(["done", "failed", "rejected"])

/** Does nothing for a job that was cancelled meanwhile. */
export const changeJob = (store: Store, id: string, change: JobChange): void =>
  store.transaction(() => {
    // Read within the transaction, because the whole row is written back below: columns from an
    // earlier read could undo a change made in between.
    const row = store.readRow("import_jobs", id)
    if (!row || row.deleted_at !== null) return
    const { status, progress, report, error } = change
    const now = new Date().toISOString()
    const isStarted = status === "importing"
    // The later spreads win over the old row. If a failed job goes back to "importing",
    // `finished_at` is emptied while `confirmed_at` keeps its first time; "done", "failed" or
    // "rejected" then sets `finished_at` anew.
    store.writeRow("import_jobs", {
      ...row,
      ...(status && { status }),
      ...(progress && { progress: JSON.stringify(progress) }),
      ...(report && { report: JSON.stringify(report) }),
      ...(error !== undefined && { error }),
      ...(isStarted && { confirmed_at: row.confirmed_at ?? now, finished_at: null }),
      ...(ended.has(status) && { finished_at: now }),
    })
  })

export const removeJob = (store: Store, id: string): void => store.removeRow("import_jobs", id)
