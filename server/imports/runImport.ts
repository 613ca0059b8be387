/**
 * Checks an uploaded package, and imports it once its owner agrees. Both can be broken off at any
 * moment, also by a power cut, and start again from the beginning: what is there already stays.
 */

import { canReadSource } from "#exchange/importSources.ts"
import { spacesOfUser } from "../accounts/accounts.ts"
import { createTurns } from "../fairness/turns.ts"
import type { Store } from "../store/openStore.ts"
import { createImportDesk } from "./importDesk.ts"
import { changeJob, readJob, type StoredJob, workingJobs } from "./importJobRows.ts"
import { runImportThread, ThreadStopped } from "./importThread.ts"
import { PackageRefused } from "./openPackage.ts"
import { packagesOf } from "./packageStore.ts"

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
  const task = { job, spaceId, packageFile: packages.pathOf(id), databaseFile: store.db.name }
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
  const isCheck = job.status === "checking"
  try {
    await work(store, job)
  } catch (error) {
    // The next start goes on with it.
    if (error instanceof ThreadStopped || !store.db.open) return
    const isRefused = error instanceof PackageRefused
    if (!isRefused) console.error("[import]", jobId, error)
    changeJob(store, jobId, {
      status: isCheck ? "rejected" : "failed",
      error: isRefused ? error.reason : "server_error",
    })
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
  for (const { id } of workingJobs(store)) startImportWork(store, id)
}
