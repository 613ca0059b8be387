/**
 * Checks an uploaded package, and imports it once its owner agrees. Both can be broken off at any
 * moment, also by a power cut, and start again from the beginning: what is there already stays.
 * Packages are read in a thread of their own.
 */
import { existsSync } from "node:fs"
import { canReadSource, type ImportReason } from "#exchange/importSources.ts"
import { createTurns, startThread } from "../fairness/fairShares.ts"
import type { Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { createImportDesk, type ImportDesk } from "./importDesk.ts"
import { changeJob, packagesOf, readJob, type StoredJob, workingJobs } from "./importJobs.ts"
import type { ImportReport } from "./importReport.ts"
import { PackageRefused } from "./openPackage.ts"

export interface ImportTask {
  readonly job: StoredJob
  readonly spaceId: string
  readonly packageFile: string
  readonly databaseFile: string
}

/** What the thread says: a question for the desk, or how it ended. */
export type ThreadMessage =
  | { readonly ask: keyof ImportDesk; readonly value: unknown }
  | { readonly report: ImportReport }
  | { readonly refused: ImportReason }

/** Nobody wants to know how it ends. */
class ThreadStopped extends Error {
  override name = "ThreadStopped"
}

const failureOf = (error: unknown): unknown =>
  (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY"
    ? new PackageRefused("too_big_to_process")
    : error

/** Ends without an answer, as soon as it is no longer wanted. */
const runImportThread = async (
  task: ImportTask,
  desk: ImportDesk,
  isWanted: () => boolean,
): Promise<ImportReport> => {
  const worker = startThread(new URL("importWorker.ts", import.meta.url), task)
  let watch: NodeJS.Timeout | undefined
  try {
    return await new Promise<ImportReport>((resolve, reject) => {
      const requireWanted = () => {
        if (!isWanted()) throw new ThreadStopped()
      }
      const hear = async (message: ThreadMessage): Promise<void> => {
        if ("report" in message) resolve(message.report)
        else if ("refused" in message) reject(new PackageRefused(message.refused))
        else {
          requireWanted()
          const answer = desk[message.ask] as (value: unknown) => unknown
          worker.postMessage(await answer(message.value))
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

/** The database's own measure. */
const usualLogPages = 1000

/** The imports that write at the moment. */
let writing = 0

const work = async (store: Store, job: StoredJob): Promise<void> => {
  const { id, userId, source } = job
  if (!canReadSource(source)) throw new PackageRefused("format_unknown")
  const spaceId = spaceOf(store, userId)
  const packages = packagesOf(store)
  const packageFile = packages.pathOf(id)
  if (!existsSync(packageFile)) throw new PackageRefused("package_gone")
  const task = { job, spaceId, packageFile, databaseFile: store.db.name }
  // While much is written, the thread clears the log.
  const isWriting = job.status === "importing"
  if (isWriting && writing++ === 0) {
    store.db.pragma(`wal_autocheckpoint = ${usualLogPages * 100}`)
  }
  const report = await runImportThread(
    task,
    createImportDesk(store, job, spaceId),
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

/**
 * Reading a package takes a core and much memory, so only some are read at a time. An account has one
 * import, so a small one comes in while somebody else's large one goes on.
 */
const places = ["first", "second", "third"]
const turns = createTurns()

const freestPlace = (): string =>
  places.reduce((a, b) => (turns.waiting(b) < turns.waiting(a) ? b : a))

const run = async (store: Store, jobId: string): Promise<void> => {
  const job = store.db.open ? readJob(store, jobId) : null
  if (!job || (job.status !== "checking" && job.status !== "importing")) return
  try {
    await work(store, job)
  } catch (error) {
    // The next start goes on with it; one that was cancelled has lost its package.
    if (error instanceof ThreadStopped || !store.db.open || !readJob(store, jobId)) return
    const isRefused = error instanceof PackageRefused
    if (!isRefused) console.error("[import]", jobId, error)
    const reason = isRefused ? error.reason : "server_error"
    const canGoOn = job.status === "importing" && reason !== "package_gone"
    changeJob(store, jobId, { status: canGoOn ? "failed" : "rejected", error: reason })
  }
}

export const startImportWork = (store: Store, jobId: string): void => {
  turns
    .take(freestPlace(), () => run(store, jobId))
    // A disk can be too full to say that it is. Unheard, that would end the server.
    .catch(error => console.error("[import]", jobId, error))
}

/** Goes on with what the server was doing when it ended. */
export const resumeImports = (store: Store): void => {
  packagesOf(store).removeUnneeded()
  for (const { id } of workingJobs(store)) startImportWork(store, id)
}
