/** Uploads an import package in parts, so that an interrupted upload can be continued. */

import { putWithProgress } from "#data/api/apiClient.ts"
import { storedJson } from "#data/prefs/localValues.ts"
import { type ImportSourceId, maxImportBytes } from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { type ImportJob, type ImportUploadState, importJobsStore } from "./importJobs.ts"
import { importsRequest } from "./importRequests.ts"

const workers = 3
/**
 * A worker sends the parts of one request one after another, so at most three parts are on their
 * way at once.
 */
const partsPerRequest = 8
/**
 * Includes the first attempt.
 */
const tries = 3

/** The last unfinished upload of this device. */
interface ImportResumeRecord {
  readonly id: string
  readonly name: string
  readonly size: number
  /**
   * A resumed upload has to cut the file at the same places, or the parts already received
   * wouldn't fit the new ones.
   */
  readonly partSize: number
}

const resumeRecord = storedJson("plenk-os:import-upload", (value): ImportResumeRecord | null => {
  if (!isRecord(value) || typeof value.id !== "string" || typeof value.name !== "string")
    return null
  const { id, name, size, partSize } = value
  // A missing or unreadable size becomes NaN, which fails the comparison, so the record counts as
  // absent.
  return Number(size) > 0 && Number(partSize) > 0
    ? { id, name, size: Number(size), partSize: Number(partSize) }
    : null
})

export const hasImportResumeRecord = (jobId: string): boolean => resumeRecord.read()?.id === jobId

/** Returns the ETag of the part. */
const putImportPart = async (
  address: string,
  bytes: Blob,
  onProgress: (loaded: number) => void,
): Promise<string> => {
  const { ok, status, header } = await putWithProgress(address, bytes, {
    onProgress: ({ loaded }) => onProgress(loaded),
    networkError: () => new Error("part network"),
  })
  // An `AppError` isn't tried again by `send`, unlike the plain errors for other failures.
  if (status === 413) throw new AppError("errors.proxyLimit")
  const etag = header("ETag")
  // Completing the upload needs the ETag of each part, so an answer without one is a failure
  // whatever its status.
  if (!ok || !etag) throw new Error(`part ${status}`)
  return etag
}

/**
 * ETags by part number, counted from 1. The workers share one map and add to it.
 */
type DoneParts = Map<number, string>

const uploadImportParts = async (jobId: string, file: Blob, partSize: number, done: DoneParts) => {
  const total = file.size
  const count = Math.ceil(total / partSize)
  const numbers = Array.from({ length: count }, (_, index) => index + 1)
  const pending = numbers.filter(part => !done.has(part))
  // The last part is shorter: for 55 bytes in parts of 10, part 6 has min(10, 55 - 50) = 5 bytes.
  const bytesOf = (part: number) => Math.min(partSize, total - (part - 1) * partSize)
  // Bytes sent so far of the parts under way. A part leaves this map when it enters `done`, or it
  // would be counted twice.
  const loading = new Map<number, number>()
  let hasFailed = false
  let next = 0

  const publish = () => {
    // Late progress events of other workers must not set the state again after
    // `finishImportUpload` has cleared it.
    if (hasFailed) return
    let sent = 0
    for (const part of done.keys()) sent += bytesOf(part)
    for (const loaded of loading.values()) sent += loaded
    importJobsStore.setState({ upload: { jobId, sent, total } })
  }

  const send = async (part: number, address: string) => {
    const start = (part - 1) * partSize
    const bytes = file.slice(start, start + bytesOf(part))
    // Ends without an error if another worker has failed, since that failure already rejects the
    // whole upload.
    for (let attempt = 1; !hasFailed; attempt++) {
      try {
        const etag = await putImportPart(address, bytes, loaded => {
          loading.set(part, Math.min(loaded, bytes.size))
          publish()
        })
        loading.delete(part)
        done.set(part, etag)
        publish()
        return
      } catch (error) {
        // The bytes of a failed attempt no longer count, so the progress can go back.
        loading.delete(part)
        publish()
        if (attempt === tries || error instanceof AppError) throw error
      }
    }
  }

  const work = async () => {
    while (next < pending.length && !hasFailed) {
      // Claimed before the first `await`, so that no other worker takes the same parts.
      const partNumbers = pending.slice(next, next + partsPerRequest)
      next += partNumbers.length
      const { urls } = await importsRequest(`/${jobId}/parts`, { partNumbers })
      for (const part of partNumbers) {
        const address = isRecord(urls) ? urls[part] : null
        if (typeof address !== "string") throw new AppError("imports.errorUnavailable")
        await send(part, address)
      }
    }
  }

  // Shows parts from an earlier attempt at once: with parts 1, 2 and 5 of the example received, it
  // begins at 30 of 55 bytes.
  publish()
  try {
    await Promise.all(Array.from({ length: workers }, work))
  } catch (error) {
    // `Promise.all` rejects at the first failure but doesn't stop the other workers. They see this
    // flag before their next attempt or request.
    hasFailed = true
    throw error
  }
  // Every number has an ETag here, because it was in `done` from the start or its worker finished
  // without an error.
  return numbers.map(partNumber => ({ partNumber, etag: done.get(partNumber)! }))
}

const finishImportUpload = async (
  jobId: string,
  file: Blob,
  partSize: number,
  done: DoneParts,
): Promise<void> => {
  try {
    const parts = await uploadImportParts(jobId, file, partSize, done)
    await importsRequest(`/${jobId}/complete`, { parts })
    // Noted before `upload` is cleared, so that `ownUpload` goes on showing a full bar until the
    // status changes. The resume record goes only after the server has accepted the completion.
    sentHere.add(jobId)
    resumeRecord.remove()
  } finally {
    importJobsStore.setState({ upload: null })
  }
}

/**
 * Set while an upload begins. Its row may arrive in the list of imports before this page knows the
 * id, and may only later say that the upload has ended.
 */
let isStarting = false
const sentHere = new Set<string>()

/** The progress of an upload of this page, also while it is just beginning or ending. */
export const ownUpload = (
  { id, size, status }: Pick<ImportJob, "id" | "size" | "status">,
  running: ImportUploadState | null,
): ImportUploadState | null => {
  if (status !== "uploading") return null
  if (running?.jobId === id) return running
  const isSent = sentHere.has(id)
  // While an upload begins its id is unknown, so any row with the status `uploading` is taken for
  // it and shown with 0 bytes.
  return isStarting || isSent ? { jobId: id, sent: isSent ? size : 0, total: size } : null
}

/** `onBegun` is called with the id of the import. */
export const startImportUpload = async (
  source: ImportSourceId,
  file: File,
  onBegun: (id: string) => void = () => {},
): Promise<void> => {
  const { name, size } = file
  if (size > maxImportBytes) throw new AppError("imports.errorTooLarge")
  isStarting = true
  const { id, partSize } = await importsRequest("", { source, fileName: name, size }).finally(
    () => {
      isStarting = false
    },
  )
  // Written as a negation so that NaN is refused too.
  if (typeof id !== "string" || !(Number(partSize) > 0)) {
    throw new AppError("imports.errorUnavailable")
  }
  // Stored before the first part is sent, so that an interruption at any later point can be
  // resumed. It replaces the record of an earlier upload.
  resumeRecord.write({ id, name, size, partSize: Number(partSize) })
  onBegun(id)
  await finishImportUpload(id, file, Number(partSize), new Map())
}

export const resumeImportUpload = async (file: File): Promise<void> => {
  const record = resumeRecord.read()
  if (!record || record.name !== file.name || record.size !== file.size) {
    throw new AppError("imports.notSameFile")
  }
  const { parts } = await importsRequest(`/${record.id}/parts`)
  const done: DoneParts = new Map()
  for (const part of Array.isArray(parts) ? parts : []) {
    // The keys have to be numbers, since a `Map` doesn't find the key "3" when asked for 3.
    if (isRecord(part)) done.set(Number(part.partNumber), String(part.etag))
  }
  await finishImportUpload(record.id, file, record.partSize, done)
}
