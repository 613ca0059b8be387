/** Exports of the whole library. The server makes the package, and this follows its jobs. */
import { type ApiAnswer, apiRequest, refusalOf } from "#data/api/apiClient.ts"
import { queuedSql } from "#data/store/dataStore.ts"
import { addNotices, type NewNotice, noticeStore } from "#data/sync/notices.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import { isoToMs } from "#exchange/rowMappers.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import { AppError } from "#model/errors/appError.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { exportPauseMs, serverStopped, startsExportPause } from "../exchange/serverTerms.ts"
import { formatFileSize } from "../shared/lib/downloads.ts"

export interface ExportJob {
  readonly id: string
  readonly status: "queued" | "running" | "done" | "failed" | "expired"
  /** In bytes. */
  readonly size: number | null
  readonly error: string | null
  /** Times in epoch milliseconds. */
  readonly createdAt: number
  readonly finishedAt: number | null
  readonly expiresAt: number | null
}

/** Newest first. */
export const exportJobsStore = createStateStore<{ readonly jobs: readonly ExportJob[] }>({
  jobs: [],
})

/** Older failures aren't mentioned any more. */
const failureNewsMs = 7 * dayMs

const isBusy = ({ status }: ExportJob): boolean => status === "queued" || status === "running"

export const isExportDownloadable = (
  { status, expiresAt }: ExportJob,
  now: number = Date.now(),
): boolean => status === "done" && expiresAt !== null && now < expiresAt

interface ExportAvailability {
  readonly canExport: boolean
  readonly running?: ExportJob
  /** When the next export may begin. */
  readonly nextAt?: number
}

export const libraryExportAvailability = (
  jobs: readonly ExportJob[],
  now: number,
): ExportAvailability => {
  const running = jobs.find(isBusy)
  if (running) return { canExport: false, running }
  const last = jobs.find(
    ({ status, error, finishedAt }) => startsExportPause(status, error) && finishedAt !== null,
  )
  const nextAt = (last?.finishedAt ?? -Infinity) + exportPauseMs
  return now < nextAt ? { canExport: false, nextAt } : { canExport: true }
}

export const exportJobNotices = (
  jobs: readonly ExportJob[],
  told: ReadonlySet<string>,
  now: number,
): readonly NewNotice[] =>
  jobs.flatMap((job, index) => {
    const at = job.finishedAt ?? job.createdAt
    const hasFailed = job.status === "failed" && index === 0 && now - at < failureNewsMs
    if (told.has(job.id) || !(hasFailed || isExportDownloadable(job, now))) return []
    const failure = job.error === serverStopped ? "exports.stopped" : "exports.failed"
    return {
      code: hasFailed ? failure : "exports.ready",
      at,
      exportId: job.id,
      ...(job.size && { params: { v0: formatFileSize(job.size) } }),
    }
  })

// Requests

const refusals: Readonly<Record<string, MessageKey>> = {
  too_soon: "exports.tooSoon",
  export_running: "exports.running",
  expired: "exports.expired",
}

const exportsApi = async (path: string, method: "GET" | "POST"): Promise<ApiAnswer["body"]> => {
  const answer = await apiRequest(
    `/api/exports${path}`,
    { method, credentials: "same-origin" },
    { offline: () => new AppError("exports.offline") },
  )
  if (answer.ok) return answer.body
  throw refusalOf(answer, refusals, "exports.unavailable")
}

/** When this page has asked for an export that it still waits for; 0 if it doesn't. */
let requestedAt = 0

/**
 * Asks the server for an export. `isIncomplete`: this device has changes that the server lacks, and
 * the user has agreed to export without them.
 */
export const startLibraryExport = async (isIncomplete = false): Promise<void> => {
  await exportsApi(isIncomplete ? "?incomplete" : "", "POST")
  // Allows for a server whose clock is behind.
  requestedAt = Date.now() - 60_000
  // A small library may be exported already.
  await loadExportJobs()
}

export const downloadLibraryExport = async (jobId: string): Promise<void> => {
  const job = exportJobsStore.getState().jobs.find(({ id }) => id === jobId)
  if (job && !isExportDownloadable(job)) throw new AppError("exports.expired")
  // The file's name contains the date in the user's time zone, which the server doesn't know.
  const day = job ? `?day=${dayOfTime(job.createdAt)}` : ""
  const { url } = await exportsApi(`/${jobId}/download${day}`, "GET")
  if (typeof url !== "string" || !url) throw new AppError("exports.unavailable")
  const link = document.createElement("a")
  link.href = url
  link.rel = "noopener"
  // Makes the browser download the answer instead of opening it. The server names the file.
  link.download = ""
  link.click()
}

// Following the jobs

interface ExportJobRow {
  readonly id: string
  readonly status: ExportJob["status"]
  readonly size: number | null
  readonly error: string | null
  readonly created_at: string | null
  readonly finished_at: string | null
  readonly expires_at: string | null
}

const loadExportJobs = async (): Promise<void> => {
  const rows = await queuedSql.rows<ExportJobRow>(
    `SELECT id, status, size, error, created_at, finished_at, expires_at
     FROM export_jobs ORDER BY created_at DESC LIMIT 20`,
  )
  const jobs = rows.map(
    ({ created_at, finished_at, expires_at, size, ...job }): ExportJob => ({
      ...job,
      size: size || null,
      createdAt: isoToMs(created_at) ?? 0,
      finishedAt: isoToMs(finished_at),
      expiresAt: isoToMs(expires_at),
    }),
  )
  exportJobsStore.setState({ jobs })
  const told = new Set(
    noticeStore.getState().items.flatMap(({ exportId }) => (exportId ? [exportId] : [])),
  )
  addNotices(exportJobNotices(jobs, told, Date.now()))
  const isOwnDone = ({ status, finishedAt }: ExportJob) =>
    status === "done" && finishedAt !== null && finishedAt >= requestedAt
  if (requestedAt === 0 || !jobs.some(isOwnDone)) return
  requestedAt = 0
  emitEvent("export.completed", { format: "library" })
}

let isWatching = false

export const watchExportJobs = (): void => {
  if (isWatching) return
  isWatching = true
  const load = () => loadExportJobs().catch(() => {})
  void load()
  watchTable("export_jobs", load)
}
