/*
 * Serves the requests by which an account uploads a package and steers its import. Each import is
 * a stored job, and its status decides which request is allowed: parts arrive while it is
 * uploading, completing it starts the check, and confirming a ready one starts the writing. A
 * failed one can be continued at the stage where it stopped. Handlers change the job's row first
 * and then call startImportWork without awaiting its end, so an answer only says that the work has
 * begun. Requests in the wrong status end with 409.
 */
import {
  canContinueImport,
  isActiveImport,
  isImportSource,
  maxImportBytes,
} from "#exchange/importSources.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Route, SignedInExchange } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import { failure, json, type Reply } from "../http/reply.ts"
import {
  changeJob,
  createJob,
  jobsOf,
  packagesOf,
  partBytes,
  partCount,
  readJob,
  removeJob,
  type StoredJob,
} from "./importJobs.ts"
import { startImportWork } from "./runImport.ts"

/**
 * The members of the record are still unknown values, so each handler checks those that it takes.
 */
const readRecord = async ({ request }: SignedInExchange): Promise<Record<string, unknown>> => {
  const body = await readJson(request)
  if (!isRecord(body)) throw failure(400, "invalid_request")
  return body
}

/** The router has checked that the import belongs to the account. */
const requireJob = (
  { store, params }: SignedInExchange,
  ...statuses: readonly StoredJob["status"][]
): StoredJob => {
  const job = readJob(store, params.id!)
  // The row can be gone by now, for instance if the import was cancelled while a handler was still
  // reading the request's body.
  if (!job) throw failure(404, "not_found")
  if (!statuses.includes(job.status)) throw failure(409, "wrong_status")
  return job
}

/**
 * Parts count from 1. A package of partBytes + 10 bytes has the parts 1 and 2, and part 3 is
 * refused.
 */
const isPartOf = ({ size }: StoredJob, part: unknown): part is number =>
  Number.isInteger(part) && Number(part) >= 1 && Number(part) <= partCount(size)

const create = async (exchange: SignedInExchange): Promise<Reply> => {
  const { store, account } = exchange
  const { source, fileName, size } = await readRecord(exchange)
  if (!isImportSource(source) || typeof fileName !== "string" || fileName.length > 1000) {
    throw failure(400, "invalid_request")
  }
  // Refuses strings and fractions too, so Number() below only serves the types.
  if (!Number.isSafeInteger(size) || Number(size) <= 0) throw failure(400, "invalid_size")
  if (Number(size) > maxImportBytes) throw failure(413, "too_large")
  const jobs = jobsOf(store, account.id)
  // Nothing is awaited from reading the jobs to creating the new one. With an await in between,
  // two requests could both pass this check.
  if (jobs.some(isActiveImport)) throw failure(409, "import_running")
  // A new import replaces the failed ones, whose packages fill the disk.
  const failed = jobs.filter(({ status }) => status !== "done")
  // In one transaction, so that a second request at the same moment finds the new import.
  const id = store.transaction(() => {
    for (const job of failed) removeJob(store, job.id)
    return createJob(store, account.id, { source, fileName, size: Number(size) })
  })
  // The files go after the rows. If the server stops in between, a package without a row is left,
  // which resumeImports deletes.
  for (const job of failed) await packagesOf(store).remove(job.id)
  return json({ id, partSize: partBytes })
}

const receivePart = async (exchange: SignedInExchange): Promise<Reply> => {
  const job = requireJob(exchange, "uploading")
  // A part that is no number becomes NaN, which isPartOf refuses.
  const part = Number(exchange.params.part)
  if (!isPartOf(job, part)) throw failure(404, "not_found")
  const { store, request } = exchange
  const etag = await packagesOf(store).receive(job, part, request)
  if (etag === null) throw failure(400, "wrong_size")
  // The client must send this tag back when it completes the upload.
  return { status: 204, headers: { ETag: etag } }
}

const startChecking = ({ store }: SignedInExchange, { id }: StoredJob): void => {
  changeJob(store, id, { status: "checking", error: null })
  startImportWork(store, id)
}

const complete = async (exchange: SignedInExchange): Promise<Reply> => {
  const { parts } = await readRecord(exchange)
  // The job is read after the body, so that nothing is awaited between the check of its status and
  // the change to "checking". A second request then gets 409.
  const job = requireJob(exchange, "uploading")
  const received = packagesOf(exchange.store).parts(job.id)
  // Both lists must have the same parts in the same order. Of two parts, part 2 alone fails by the
  // length.
  const isWhole =
    Array.isArray(parts) &&
    parts.length === partCount(job.size) &&
    received.length === parts.length &&
    received.every(
      ({ partNumber, etag }, index) =>
        parts[index]?.partNumber === partNumber && parts[index].etag === etag,
    )
  if (!isWhole) throw failure(409, "incomplete")
  startChecking(exchange, job)
  return json({})
}

const startWriting = (
  { store }: SignedInExchange,
  { id, report }: StoredJob,
  choices: Readonly<Record<string, unknown>> = {},
): Reply => {
  // The choices are stored in the report. A continued import passes none, so those of its
  // confirmation stay.
  const change = { status: "importing", error: null, report: { ...report, ...choices } } as const
  changeJob(store, id, change)
  startImportWork(store, id)
  return json({})
}

/**
 * Tells the router in which table to look up the id of a path. Handlers have local constants of
 * the same name.
 */
const job = { id: "import_jobs" } as const

export const importRoutes: readonly Route[] = [
  { method: "POST", path: "/api/imports", handle: create },
  {
    // Used by pages that don't sync the account's rows yet.
    method: "GET",
    path: "/api/imports/:id",
    names: job,
    handle: ({ store, params }) => {
      // Without a row there is no status, which leads to the 404 below.
      const { status, error } = readJob(store, params.id!) ?? {}
      if (!status) throw failure(404, "not_found")
      return json({ status, error })
    },
  },
  {
    method: "POST",
    path: "/api/imports/:id/parts",
    names: job,
    handle: async exchange => {
      const { partNumbers } = await readRecord(exchange)
      const upload = requireJob(exchange, "uploading")
      if (!Array.isArray(partNumbers) || !partNumbers.every(part => isPartOf(upload, part))) {
        throw failure(400, "invalid_request")
      }
      const urls = partNumbers.map(part => [part, `/api/imports/${upload.id}/parts/${part}`])
      return json({ urls: Object.fromEntries(urls) })
    },
  },
  {
    method: "GET",
    path: "/api/imports/:id/parts",
    names: job,
    handle: exchange => {
      const { id } = requireJob(exchange, "uploading")
      return json({ parts: packagesOf(exchange.store).parts(id) })
    },
  },
  {
    method: "PUT",
    path: "/api/imports/:id/parts/:part",
    names: { ...job, part: null },
    handle: receivePart,
  },
  { method: "POST", path: "/api/imports/:id/complete", names: job, handle: complete },
  {
    method: "POST",
    path: "/api/imports/:id/confirm",
    names: job,
    handle: async exchange => {
      const { bringsBack } = await readRecord(exchange)
      // Only a true boolean counts. The text "true" is taken as false.
      return startWriting(exchange, requireJob(exchange, "ready"), {
        bringsBack: bringsBack === true,
      })
    },
  },
  {
    method: "POST",
    path: "/api/imports/:id/continue",
    names: job,
    handle: exchange => {
      const stopped = requireJob(exchange, "failed")
      if (!canContinueImport(stopped)) throw failure(409, "wrong_status")
      // An import that was confirmed goes on with writing, and one that failed before that is
      // checked again.
      if (stopped.confirmedAt !== null) return startWriting(exchange, stopped)
      startChecking(exchange, stopped)
      return json({})
    },
  },
  {
    method: "POST",
    path: "/api/imports/:id/cancel",
    names: job,
    handle: async exchange => {
      const { store } = exchange
      // An import that is being written isn't in this list, so it can't be cancelled.
      const { id } = requireJob(exchange, "uploading", "checking", "ready", "rejected")
      removeJob(store, id)
      await packagesOf(store).remove(id)
      return json({})
    },
  },
]
