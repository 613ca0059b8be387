/** The account's imports, and messages about them. */

import { addNotices, type NewNotice, noticeStore, removeNotices } from "#data/sync/notices.ts"
import { syncDatabase, watchTable } from "#data/sync/syncDatabase.ts"
import {
  canContinueImport,
  type ImportJobStatus,
  type ImportProgress,
  type ImportSourceId,
  isActiveImport,
  isImportSource,
} from "#exchange/importSources.ts"
import { isoToMs } from "#exchange/rowMappers.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { type ImportJobReport, readImportReport } from "./importReport.ts"
import { confirmedHere } from "./importRequests.ts"

export interface ImportJob {
  readonly id: string
  readonly source: ImportSourceId
  readonly fileName: string
  readonly size: number
  readonly status: ImportJobStatus
  readonly progress: ImportProgress
  readonly report: ImportJobReport | null
  /** The reason why the import was refused or stopped. */
  readonly error: string | null
  readonly errorDetail: unknown
  /** Times in epoch milliseconds. */
  readonly createdAt: number
  readonly confirmedAt: number | null
  readonly finishedAt: number | null
}

export interface ImportUploadState {
  readonly jobId: string
  readonly sent: number
  readonly total: number
}

export const importJobsStore = createStateStore<{
  /** Newest first. */
  readonly jobs: readonly ImportJob[]
  /** The upload that is running on this page. */
  readonly upload: ImportUploadState | null
}>({ jobs: [], upload: null })

type JobRow = Readonly<Record<string, string | null>> & { readonly id: string }

/**
 * Columns arrive as text or null, so JSON and numbers are converted here. Progress that isn't an
 * object becomes an empty one, which lets readers take its fields without a check. The source is
 * only cast: loadImportJobs filters out unknown ones before.
 */
const jobOf = (row: JobRow): ImportJob => {
  const progress = parseJsonText(row.progress ?? null)
  return {
    id: row.id,
    source: row.source as ImportSourceId,
    fileName: row.file_name ?? "",
    size: Number(row.size ?? 0),
    status: row.status as ImportJobStatus,
    progress: isRecord(progress) ? progress : {},
    report: readImportReport(parseJsonText(row.report ?? null)),
    error: row.error ?? null,
    errorDetail: parseJsonText(row.error_detail ?? null),
    createdAt: isoToMs(row.created_at) ?? 0,
    confirmedAt: isoToMs(row.confirmed_at),
    finishedAt: isoToMs(row.finished_at),
  }
}

const week = 7 * dayMs

/**
 * Relies on the order of the list, newest first. An active job wins at any age; after that comes
 * the first job that isn't done or was done less than a week ago. A done job without a finishing
 * time is passed over.
 */
export const currentImportJob = (jobs: readonly ImportJob[], now: number): ImportJob | undefined =>
  jobs.find(isActiveImport) ??
  jobs.find(
    ({ status, finishedAt }) =>
      status !== "done" || (finishedAt !== null && now - finishedAt < week),
  )

/**
 * Null stands for states that aren't worth a message, such as a running import.
 */
const statusNotice = (job: ImportJob): NewNotice["code"] | null => {
  switch (job.status) {
    case "ready":
      return "imports.noticeReady"
    case "rejected":
      return "imports.noticeRejected"
    case "done":
      return "imports.noticeDone"
    case "failed":
      return canContinueImport(job) ? "imports.noticeFailed" : "imports.noticeFailedStopped"
    default:
      return null
  }
}

/** Messages that this device hasn't shown yet. */
export const importJobNotices = (
  jobs: readonly ImportJob[],
  postedKeys: ReadonlySet<string>,
): NewNotice[] => {
  const ofStatus = jobs.flatMap((job): NewNotice[] => {
    const { id, status, fileName, report, finishedAt, createdAt } = job
    const code = statusNotice(job)
    // Made of job and status, so one job can be announced as ready and later as done, but not
    // twice for the same status.
    const importKey = `${id}:${status}`
    if (code === null || postedKeys.has(importKey)) return []
    const params = { v0: fileName, count: report?.notes ?? 0 }
    return [{ code, at: finishedAt ?? createdAt, importKey, params }]
  })
  // Images have a stage of their own within a done job, so they get a separate key. Otherwise the
  // notice for "done" would suppress this one.
  const ofImages = jobs.flatMap(({ id, status, fileName, progress }): NewNotice[] => {
    const importKey = `${id}:images`
    const { imagesStage, imagesTotal = 0, imagesFailed = 0 } = progress
    if (status !== "done" || imagesStage !== "done" || postedKeys.has(importKey)) return []
    const params = { v0: fileName, count: imagesTotal - imagesFailed }
    // The job carries no time for the end of its images, so the moment of noticing is used.
    return [{ code: "imports.noticeImagesDone", at: Date.now(), importKey, params }]
  })
  return [...ofStatus, ...ofImages]
}

/**
 * Brings the store and the notices in line with the table. Outdated notices are removed before the
 * posted keys are read, and new ones are added last, so that the comparison uses what is really
 * left.
 */
const loadImportJobs = async (): Promise<void> => {
  const rows = await syncDatabase.getAll<JobRow>(
    `SELECT id, source, file_name, size, status, progress, report, error, error_detail, created_at,
     confirmed_at, finished_at FROM import_jobs ORDER BY created_at DESC LIMIT 20`,
  )
  // Filtering keeps the order of the query, which currentImportJob needs.
  const jobs = rows.filter(({ source }) => isImportSource(source)).map(jobOf)
  importJobsStore.setState({ jobs })

  const foreign = rows.filter(({ source }) => !isImportSource(source))
  // The colon belongs to the prefix: without it, id "1" would also match the key "12:done".
  removeNotices(({ importKey }) => foreign.some(({ id }) => importKey?.startsWith(`${id}:`)))
  // The user has imported or cancelled these since.
  const ready = new Set(jobs.flatMap(({ id, status }) => (status === "ready" ? `${id}:ready` : [])))
  // Covers jobs that have moved on to another status as well as those no longer among the loaded
  // rows.
  removeNotices(({ importKey }) => importKey?.endsWith(":ready") === true && !ready.has(importKey))
  const postedKeys = new Set(
    noticeStore.getState().items.flatMap(({ importKey }) => importKey ?? []),
  )
  const now = Date.now()
  // Older jobs are still in the store but aren't announced, so a device without any notices
  // doesn't start with messages about imports from long ago.
  const recent = jobs.filter(job => now - (job.finishedAt ?? job.createdAt) < week)
  addNotices(importJobNotices(recent, postedKeys))

  for (const { id, source, status } of jobs) {
    // The status is tested first, so an id stays in confirmedHere until its import is done.
    // Deleting it then makes later loads skip the event, which is thus sent only for imports
    // confirmed here.
    if (status === "done" && confirmedHere.delete(id)) emitEvent("import.completed", { source })
  }
}

/**
 * Shared by all callers of watchImportJobs, so that repeated calls don't add further watchers.
 */
let isWatching = false

export const watchImportJobs = (): void => {
  if (isWatching) return
  isWatching = true
  // If it fails, the next change of the table repeats it.
  loadImportJobs().catch(() => {})
  // The catch is needed here too, as a failed reload would otherwise end as an unhandled
  // rejection. The store then keeps the jobs it had.
  watchTable("import_jobs", () => loadImportJobs().catch(() => {}), 300)
}
