/**
 * Checks an uploaded package and imports it once its owner has agreed. Each package is read in a thread.
 * If the work is interrupted, it starts again from the beginning and skips what is there already.
 */
import { existsSync } from "node:fs"
import { canReadSource, type ImportReason, type ReadableSource } from "#exchange/importSources.ts"
import { createTurns, startThread } from "../fairness/fairShares.ts"
import type { Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { changeJob, packagesOf, readJob, type StoredJob, workingJobs } from "./importJobs.ts"
import type { ImportReport } from "./importReport.ts"
import { createMainThreadCalls, type MainThreadCalls } from "./mainThreadCalls.ts"
import { PackageRefused } from "./openPackage.ts"

export interface ImportTask {
  readonly job: StoredJob
  readonly source: ReadableSource
  readonly spaceId: string
  readonly packageFile: string
  readonly databaseFile: string
}

/** A message from the thread: a call of a function of the main thread, or the result. */
export type ThreadMessage =
  | { readonly ask: keyof MainThreadCalls; readonly value: unknown }
  | { readonly report: ImportReport }
  | { readonly refused: ImportReason }

/** Thrown if the import was cancelled or the server ends. Nobody waits for a result then. */
class ThreadStopped extends Error {
  override name = "ThreadStopped"
}

/** Thrown if the import needs more time than it has. */
class TimeIsUp extends Error {
  override name = "TimeIsUp"
}

const failureOf = (error: unknown): unknown =>
  (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY"
    ? new PackageRefused("too_big_to_process")
    : error

/** Runs an import in a thread. Throws `ThreadStopped` as soon as `isWanted` returns false. */
const runImportThread = async (
  task: ImportTask,
  calls: MainThreadCalls,
  limitMs: number,
  isWanted: () => boolean,
): Promise<ImportReport> => {
  const worker = startThread(new URL("importWorker.ts", import.meta.url), task)
  const end = performance.now() + limitMs
  let watch: NodeJS.Timeout | undefined
  try {
    return await new Promise<ImportReport>((resolve, reject) => {
      /** Whether the main thread is writing what was asked for, which has to end first. */
      let isAnswering = false
      const requireWanted = () => {
        if (!isWanted()) throw new ThreadStopped()
        if (!isAnswering && performance.now() > end) throw new TimeIsUp()
      }
      const hear = async (message: ThreadMessage): Promise<void> => {
        if ("report" in message) resolve(message.report)
        else if ("refused" in message) reject(new PackageRefused(message.refused))
        else {
          requireWanted()
          const answer = calls[message.ask] as (value: unknown) => unknown
          isAnswering = true
          worker.postMessage(await answer(message.value))
          isAnswering = false
        }
      }
      worker.on("message", message => hear(message).catch(reject))
      worker.on("error", error => reject(failureOf(error)))
      worker.on("exit", () => reject(new Error("The import's thread ended early")))
      watch = setInterval(() => {
        try {
          requireWanted()
        } catch (error) {
          reject(error)
        }
      }, 300)
    })
  } finally {
    clearInterval(watch)
    await worker.terminate()
  }
}

const spaceOf = (store: Store, userId: string): string => {
  const [spaceId] = spacesOfUser(store, userId)
  if (spaceId === undefined) throw new Error(`${userId} has no space`)
  return spaceId
}

/** The log's size at which SQLite writes it into the database, in pages. This is its default. */
const usualLogPages = 1000

/** The number of imports that are writing. */
let writing = 0

const work = async (store: Store, job: StoredJob, limitMs: number): Promise<void> => {
  const { id, userId, source } = job
  if (!canReadSource(source)) throw new PackageRefused("format_unknown")
  const spaceId = spaceOf(store, userId)
  const packages = packagesOf(store)
  const packageFile = packages.pathOf(id)
  if (!existsSync(packageFile)) throw new PackageRefused("package_gone")
  const task = { job, source, spaceId, packageFile, databaseFile: store.db.name }
  // During an import the thread writes the log into the database.
  const isWriting = job.status === "importing"
  if (isWriting && writing++ === 0) {
    store.db.pragma(`wal_autocheckpoint = ${usualLogPages * 100}`)
  }
  const report = await runImportThread(
    task,
    createMainThreadCalls(store, job, spaceId),
    limitMs,
    () => store.db.open && readJob(store, id) !== null,
  ).finally(() => {
    if (isWriting && --writing === 0 && store.db.open) {
      store.db.pragma(`wal_autocheckpoint = ${usualLogPages}`)
    }
  })
  if (job.status === "checking") changeJob(store, id, { status: "ready", report })
  else {
    changeJob(store, id, { status: "done", report, error: null })
    await packages.remove(id)
  }
}

interface Lane {
  /** Packages are read here at the same time. There are few, since each needs a processor and much memory. */
  readonly places: readonly string[]
  readonly limitMs: number
  /** Where an import that needs more time starts again. It skips what is there already. */
  readonly next?: Lane
}

const longLane: Lane = { places: ["long 1", "long 2"], limitMs: 3_600_000 }

/** Small imports don't wait behind large ones of somebody else. */
const shortLane: Lane = { places: ["short 1", "short 2"], limitMs: 60_000, next: longLane }

/** In bytes. */
const largestShort = 20_000_000

const turns = createTurns()

const freestPlace = ({ places }: Lane): string =>
  places.reduce((a, b) => (turns.waiting(b) < turns.waiting(a) ? b : a))

const run = async (store: Store, jobId: string, { limitMs, next }: Lane): Promise<void> => {
  const job = store.db.open ? readJob(store, jobId) : null
  if (!job || (job.status !== "checking" && job.status !== "importing")) return
  try {
    await work(store, job, limitMs)
  } catch (error) {
    // If the server is ending, it continues the import after its next start.
    if (error instanceof ThreadStopped || !store.db.open || !readJob(store, jobId)) return
    if (error instanceof TimeIsUp && next) return startIn(next, store, jobId)
    const isRefused = error instanceof PackageRefused
    if (!isRefused) console.error("[import]", jobId, error)
    const isTooBig = error instanceof TimeIsUp && job.status === "checking"
    const reason = isRefused ? error.reason : isTooBig ? "too_big_to_process" : "server_error"
    const canGoOn = job.status === "importing" && reason !== "package_gone"
    changeJob(store, jobId, { status: canGoOn ? "failed" : "rejected", error: reason })
  }
}

const startIn = (lane: Lane, store: Store, jobId: string): void => {
  turns
    .take(freestPlace(lane), () => run(store, jobId, lane))
    // Writing "failed" can fail, too, as on a full disk. An uncaught error would end the server.
    .catch(error => console.error("[import]", jobId, error))
}

export const startImportWork = (store: Store, jobId: string): void => {
  const { size = 0 } = readJob(store, jobId) ?? {}
  startIn(size > largestShort ? longLane : shortLane, store, jobId)
}

/** Continues the imports that the last run of the server didn't finish. */
export const resumeImports = (store: Store): void => {
  packagesOf(store).removeUnneeded()
  for (const { id } of workingJobs(store)) startImportWork(store, id)
}
