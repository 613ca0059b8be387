/**
 * Checks an uploaded package and imports it once its owner has agreed. Each package is read in a process of
 * its own, since it can take any amount of memory.
 * If the work is interrupted, it starts again from the beginning and skips what is there already.
 */
import { randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { rm } from "node:fs/promises"
import { join } from "node:path"
import { getHeapStatistics } from "node:v8"
import { canReadSource, type ImportReason, type ReadableSource } from "#exchange/importSources.ts"
import { serverStopped } from "#exchange/serverTerms.ts"
import { incomingIn } from "../assets/assetStore.ts"
import { isGivenUp } from "../fairness/crashes.ts"
import { createLanes, type Lane, NeedsTime } from "../fairness/lanes.ts"
import { ownerOf } from "../fairness/owners.ts"
import { inProcess, type Job, OutOfMemory } from "../fairness/ownProcesses.ts"
import type { Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { changeJob, packagesOf, readJob, type StoredJob, workingJobs } from "./importJobs.ts"
import type { ImportReport } from "./importReport.ts"
import { PackageRefused } from "./openPackage.ts"
import { createServerCalls, type ServerCalls } from "./serverCalls.ts"

export interface ImportTask {
  readonly job: StoredJob
  readonly source: ReadableSource
  readonly spaceId: string
  readonly packageFile: string
  readonly databaseFile: string
  readonly serverPid: number
  /** For pictures that have yet to be stored. Deleted at the end. */
  readonly partsFolder: string
}

/** A message from the process: a call of a function of the server, or how the import ended. */
export type ProcessMessage =
  | { readonly ask: keyof ServerCalls; readonly value: unknown }
  | { readonly hasStarted: true }
  | { readonly report: ImportReport }
  | { readonly refused: ImportReason }
  | { readonly error: Error }

/** Thrown if the import was cancelled or the server ends. Nobody waits for a result then. */
class ImportStopped extends Error {
  override name = "ImportStopped"
}

/** In megabytes. 10,000 notes need 100. */
const firstHeap = 64

const isSmallMachine = getHeapStatistics().heap_size_limit < 1500 * 1024 ** 2

const shortLane: Lane = { places: 2, shareMs: 1000, limitMs: 60_000 }

const longLane: Lane = { places: isSmallMachine ? 1 : 2, shareMs: 10_000, limitMs: 3_600_000 }

/** An import that starts again skips what is there already. */
const inLanes = createLanes(shortLane, longLane)

const runImportProcess = (
  job: Job,
  task: ImportTask,
  calls: ServerCalls,
  checkTime: () => void,
): Promise<ImportReport> => {
  const file = new URL("importProcess.ts", import.meta.url)
  return inProcess({
    ...{ job, file, megabytes: firstHeap },
    work: async ({ child, ended }) => {
      /** What the server is writing for the import, which has to end first. */
      let writing: Promise<unknown> | null = null
      let hasStarted = false
      let watch: NodeJS.Timeout | undefined
      const told = new Promise<ImportReport>((resolve, reject) => {
        const checkNow = () => {
          job.check()
          if (hasStarted && !writing) checkTime()
        }
        const hear = async (message: ProcessMessage): Promise<void> => {
          if ("hasStarted" in message) hasStarted = true
          else if ("report" in message) resolve(message.report)
          else if ("refused" in message) reject(new PackageRefused(message.refused))
          else if ("error" in message) reject(message.error)
          // The loader of the sources sends messages of its own.
          else if ("ask" in message) {
            checkNow()
            const call = calls[message.ask] as (value: unknown) => unknown
            writing = Promise.resolve(call(message.value))
            const answer = await writing
            writing = null
            // If the process has ended already, its exit tells so.
            child.send({ answer }, () => {})
          }
        }
        child.on("message", message => hear(message as ProcessMessage).catch(reject))
        child.send(task, () => {})
        watch = setInterval(() => {
          try {
            checkNow()
          } catch (error) {
            reject(error)
          }
        }, 100)
      })
      try {
        return await Promise.race([told, ended])
      } finally {
        clearInterval(watch)
        await (writing as Promise<unknown> | null)?.catch(() => {})
      }
    },
  })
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

const work = async (
  store: Store,
  jobId: string,
  owner: string,
  checkTime: () => void,
): Promise<void> => {
  const job = store.db.open ? readJob(store, jobId) : null
  if (!job || (job.status !== "checking" && job.status !== "importing")) return
  const { id, userId, source } = job
  if (!canReadSource(source)) throw new PackageRefused("format_unknown")
  const spaceId = spaceOf(store, userId)
  const packages = packagesOf(store)
  const packageFile = packages.pathOf(id)
  if (!existsSync(packageFile)) throw new PackageRefused("package_gone")
  const databaseFile = store.db.name
  const partsFolder = join(incomingIn(databaseFile), randomUUID())
  const places = { packageFile, databaseFile, partsFolder }
  const task = { job, source, spaceId, serverPid: process.pid, ...places }
  // During an import its process writes the log into the database.
  const isWriting = job.status === "importing"
  if (isWriting && writing++ === 0) {
    store.db.pragma(`wal_autocheckpoint = ${usualLogPages * 100}`)
  }
  const calls = createServerCalls(store, job, spaceId)
  const check = () => {
    if (!store.db.open || readJob(store, id) === null) throw new ImportStopped()
  }
  const running = runImportProcess({ store, id, owner, check }, task, calls, checkTime)
  const report = await running.finally(async () => {
    await rm(partsFolder, { recursive: true, force: true })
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

/** In bytes. */
const largestShort = 20_000_000

const reasonOf = (error: unknown, { status }: StoredJob): ImportReason | "server_error" => {
  if (error instanceof PackageRefused) return error.reason
  // An import that lacked time goes on when it is started again.
  const isTooBig =
    error instanceof OutOfMemory || (error instanceof NeedsTime && status === "checking")
  return isTooBig ? "too_big_to_process" : "server_error"
}

const retryMs = 1000

/**
 * Records why an import ended. On a full disk it tries again until there is space: until then the account
 * could neither continue this import nor start another one.
 */
const recordEnd = (store: Store, jobId: string, end: Parameters<typeof changeJob>[2]): void => {
  if (!store.db.open) return
  try {
    changeJob(store, jobId, end)
  } catch {
    setTimeout(recordEnd, retryMs, store, jobId, end).unref()
  }
}

const run = async (store: Store, jobId: string): Promise<void> => {
  try {
    const { size = 0, userId = "" } = readJob(store, jobId) ?? {}
    const owner = ownerOf(store, userId)
    await inLanes(
      owner,
      checkTime => work(store, jobId, owner, checkTime),
      size > largestShort ? longLane : shortLane,
    )
  } catch (error) {
    // If the server is ending, it continues the import after its next start.
    const job = store.db.open ? readJob(store, jobId) : null
    if (error instanceof ImportStopped || !job) return
    const reason = reasonOf(error, job)
    if (reason === "server_error") console.error("[import]", jobId, error)
    const canGoOn = job.status === "importing" && reason !== "package_gone"
    recordEnd(store, jobId, { status: canGoOn ? "failed" : "rejected", error: reason })
  }
}

export const startImportWork = (store: Store, jobId: string): void => {
  // An uncaught error would end the server.
  run(store, jobId).catch(error => console.error("[import]", jobId, error))
}

/** Continues the imports that the last run of the server didn't finish. */
export const resumeImports = (store: Store): void => {
  packagesOf(store).removeUnneeded()
  for (const { id } of workingJobs(store)) {
    if (isGivenUp(store, id)) changeJob(store, id, { status: "failed", error: serverStopped })
    else startImportWork(store, id)
  }
}
