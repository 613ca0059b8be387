/**
 * The imports of each account: the rows by which devices follow them, and the uploaded packages, which
 * arrive in parts and are deleted after the import.
 */
import { createHash, randomUUID } from "node:crypto"
import { constants, readdirSync, rmSync } from "node:fs"
import { open, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import type { Readable } from "node:stream"
import { pipeline } from "node:stream/promises"
import type {
  ImportJobStatus,
  ImportProgress,
  ImportReason,
  ImportSourceId,
} from "#exchange/importSources.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { flush, flushInTurn } from "../fairness/flushes.ts"
import { ownerOf } from "../fairness/owners.ts"
import { nextTurn } from "../fairness/turns.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"

export interface StoredJob {
  readonly id: string
  readonly userId: string
  readonly source: ImportSourceId
  readonly fileName: string
  readonly size: number
  readonly status: ImportJobStatus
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

/** The imports that are being checked or written, or were so when the server ended. */
export const workingJobs = (store: Store): StoredJob[] => statements(store).working.all().map(jobOf)

export const readJob = (store: Store, id: string): StoredJob | null => {
  const row = store.readRow("import_jobs", id)
  return row && row.deleted_at === null ? jobOf(row) : null
}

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

interface JobChange {
  readonly status?: ImportJobStatus
  readonly progress?: ImportProgress
  readonly report?: Readonly<Record<string, unknown>>
  readonly error?: ImportReason | "interrupted" | "server_error" | null
}

const ended = new Set<ImportJobStatus | undefined>(["done", "failed", "rejected"])

/** Changes an import's row. Does nothing if the import was cancelled. */
export const changeJob = (store: Store, id: string, change: JobChange): void =>
  store.transaction(() => {
    const row = store.readRow("import_jobs", id)
    if (!row || row.deleted_at !== null) return
    const { status, progress, report, error } = change
    const now = new Date().toISOString()
    const isStarted = status === "importing"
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

/** The largest part. By default nginx refuses larger requests. */
export const partBytes = 1_000_000

interface ReceivedPart {
  readonly partNumber: number
  readonly etag: string
}

export const partCount = (size: number): number => Math.ceil(size / partBytes)

const sizeOfPart = (size: number, partNumber: number): number =>
  Math.min(partBytes, size - (partNumber - 1) * partBytes)

export const packagesOf = perStore(store => {
  const { db } = store
  const folder = join(dirname(db.name), "imports")
  db.exec(`CREATE TABLE IF NOT EXISTS import_parts (
    job_id TEXT NOT NULL, part INTEGER NOT NULL, etag TEXT NOT NULL, PRIMARY KEY (job_id, part)
  ) WITHOUT ROWID`)
  const list = db.prepare<[string], ReceivedPart>(
    "SELECT part AS partNumber, etag FROM import_parts WHERE job_id = ? ORDER BY part",
  )
  const storePart = db.prepare(
    "INSERT OR REPLACE INTO import_parts (job_id, part, etag) VALUES (?, ?, ?)",
  )
  const forgetPart = db.prepare("DELETE FROM import_parts WHERE job_id = ? AND part = ?")
  const forget = db.prepare("DELETE FROM import_parts WHERE job_id = ?")
  /** The id must be that of a stored import, since it becomes part of a path. */
  const pathOf = (jobId: string) => join(folder, `${jobId}.package`)

  return {
    pathOf,
    parts: (jobId: string): readonly ReceivedPart[] => list.all(jobId),
    /** Writes a part of the package at its place. Null if the part has the wrong length. */
    receive: async (
      { id: jobId, size, userId }: StoredJob,
      partNumber: number,
      bytes: Readable,
    ): Promise<string | null> => {
      const owner = ownerOf(store, userId)
      const expected = sizeOfPart(size, partNumber)
      const hash = createHash("sha256")
      let length = 0
      const measure = async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          await nextTurn(owner)
          length += chunk.length
          if (length > expected) return
          hash.update(chunk)
          yield chunk
        }
      }
      // One handle for the whole part: after a cancelled import, a second one would make a new file.
      const file = await open(pathOf(jobId), constants.O_WRONLY | constants.O_CREAT, 0o600)
      // From the first byte on, an earlier version of the part is overwritten.
      forgetPart.run(jobId, partNumber)
      const start = (partNumber - 1) * partBytes
      await pipeline(bytes, measure, file.createWriteStream({ start }))
      if (length !== expected) return null
      await flushInTurn(owner, () => flush(pathOf(jobId), "r+"))
      const etag = `"${hash.digest("hex")}"`
      storePart.run(jobId, partNumber, etag)
      return etag
    },
    remove: async (jobId: string): Promise<void> => {
      forget.run(jobId)
      await rm(pathOf(jobId), { force: true })
    },
    /** Deletes packages whose import ended right before the server did, or before a backup. */
    removeUnneeded: (): void => {
      for (const file of readdirSync(folder)) {
        const job = readJob(store, basename(file, ".package"))
        if (!job || job.status === "done") rmSync(join(folder, file), { force: true })
      }
    },
  }
})
