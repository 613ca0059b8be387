/**
 * The imports of each account: the rows by which its devices follow them, which only the server writes,
 * and their packages, on the disk while they arrive in parts and until they are imported.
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

/** Those that the server was busy with, also when it ended. */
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

/** Does nothing for a job that was cancelled meanwhile. */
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

/** What nginx lets through unless it is told otherwise. */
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
  const note = db.prepare(
    "INSERT OR REPLACE INTO import_parts (job_id, part, etag) VALUES (?, ?, ?)",
  )
  const forgetPart = db.prepare("DELETE FROM import_parts WHERE job_id = ? AND part = ?")
  const forget = db.prepare("DELETE FROM import_parts WHERE job_id = ?")
  /** The id is one that the server made: it is looked up before it comes here. */
  const pathOf = (jobId: string) => join(folder, `${jobId}.package`)

  return {
    pathOf,
    parts: (jobId: string): readonly ReceivedPart[] => list.all(jobId),
    /** Writes a part at its place. Null when it isn't as long as it has to be. */
    receive: async (
      jobId: string,
      size: number,
      partNumber: number,
      bytes: Readable,
    ): Promise<string | null> => {
      const expected = sizeOfPart(size, partNumber)
      const hash = createHash("sha256")
      let length = 0
      const measure = async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          length += chunk.length
          if (length > expected) return
          hash.update(chunk)
          yield chunk
        }
      }
      // One handle, since an import that is cancelled takes the file away while parts arrive.
      const file = await open(pathOf(jobId), constants.O_WRONLY | constants.O_CREAT, 0o600)
      // What stood there is gone from the first byte on.
      forgetPart.run(jobId, partNumber)
      const start = (partNumber - 1) * partBytes
      await pipeline(bytes, measure, file.createWriteStream({ start, flush: true }))
      if (length !== expected) return null
      const etag = `"${hash.digest("hex")}"`
      note.run(jobId, partNumber, etag)
      return etag
    },
    remove: async (jobId: string): Promise<void> => {
      forget.run(jobId)
      await rm(pathOf(jobId), { force: true })
    },
    /** Those whose import was done, or given up, right before the server ended or in a backup. */
    removeUnneeded: (): void => {
      for (const file of readdirSync(folder)) {
        const job = readJob(store, basename(file, ".package"))
        if (!job || job.status === "done") rmSync(join(folder, file), { force: true })
      }
    },
  }
})
