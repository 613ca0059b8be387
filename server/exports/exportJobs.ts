import { randomUUID } from "node:crypto"
import { existsSync, mkdirSync, rmSync } from "node:fs"
import { rename, rm, stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import type { LibraryCounts } from "#exchange/library/libraryFormat.ts"
import {
  exportPauseMs,
  incompleteExport,
  serverStopped,
  startsExportPause,
} from "#exchange/serverTerms.ts"
import { assetsOf } from "../assets/assetStore.ts"
import { isGivenUp } from "../fairness/crashes.ts"
import { createLanes } from "../fairness/lanes.ts"
import { ownerOf } from "../fairness/owners.ts"
import { inProcess, type Job } from "../fairness/ownProcesses.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import type { LibraryPackage } from "./libraryPackage.ts"

/** A package is kept until the next export is allowed. */
const keptMs = exportPauseMs

const exportsOf = perStore(({ db }) => {
  const folder = join(dirname(db.name), "exports")
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return {
    pathOf: (id: string) => join(folder, `${id}.zip`),
    ofUser: db.prepare<[string], Row>(
      "SELECT * FROM export_jobs WHERE user_id = ? AND deleted_at IS NULL ORDER BY created_at DESC",
    ),
    unfinished: db.prepare<[], Row>(
      "SELECT * FROM export_jobs WHERE status IN ('queued', 'running') ORDER BY created_at",
    ),
    done: db.prepare<[], Row>("SELECT * FROM export_jobs WHERE status = 'done'"),
    aged: db.prepare<[string], Row>(
      "SELECT * FROM export_jobs WHERE status = 'done' AND expires_at <= ?",
    ),
  }
})

const change = (store: Store, id: string, values: Partial<Row>): void =>
  store.writeRow("export_jobs", { ...store.readRow("export_jobs", id), ...values, id } as Row)

const inTime = (ms: number): string => new Date(Date.now() + ms).toISOString()

export interface ExportTask extends LibraryPackage {
  readonly serverPid: number
}

interface ExportMessage {
  readonly counts?: LibraryCounts
  readonly error?: Error
}

/** In megabytes. An export keeps the names of all notes, and one line at a time. */
const firstHeap = 32

const writePackage = (job: Job, library: LibraryPackage): Promise<LibraryCounts> =>
  inProcess({
    file: new URL("exportProcess.ts", import.meta.url),
    ...{ job, megabytes: firstHeap },
    work: async ({ child, ended }) => {
      let watch: NodeJS.Timeout | undefined
      const done = new Promise<LibraryCounts>((resolve, reject) => {
        // The loader of the sources sends messages of its own.
        child.on("message", ({ counts, error }: ExportMessage) => {
          if (counts) resolve(counts)
          else if (error) reject(error)
        })
        const task: ExportTask = { ...library, serverPid: process.pid }
        child.send(task, () => {})
        watch = setInterval(() => {
          try {
            job.check()
          } catch (error) {
            reject(error)
          }
        }, 100)
      })
      return Promise.race([done, ended]).finally(() => clearInterval(watch))
    },
  })

const expire = (store: Store, id: string): void => {
  change(store, id, { status: "expired" })
  rm(exportsOf(store).pathOf(id), { force: true }).catch(error => console.error("export", error))
}

/** The file of a package that isn't complete yet. */
const partOf = (path: string): string => `${path}.part`

const build = async (
  store: Store,
  id: string,
  owner: string,
  checkTime: () => void,
): Promise<void> => {
  // The server is ending. It builds the package again after its next start.
  if (!store.db.open) return
  const path = exportsOf(store).pathOf(id)
  const part = partOf(path)
  try {
    change(store, id, { status: "running", started_at: inTime(0) })
    const accountId = String(store.readRow("export_jobs", id)!.user_id)
    const [spaceId = ""] = spacesOfUser(store, accountId)
    const assets = await assetsOf(store).list(accountId)
    const databaseFile = store.db.name
    const library = { path: part, databaseFile, spaceId, assets }
    const counts = await writePackage({ store, id, owner, check: checkTime }, library)
    await rename(part, path)
    for (const job of exportsOf(store).ofUser.all(accountId))
      if (job.status === "done") expire(store, job.id)
    change(store, id, {
      status: "done",
      ...(counts.missingAssets > 0 && { error: incompleteExport }),
      size: (await stat(path)).size,
      counts: JSON.stringify(counts),
      finished_at: inTime(0),
      expires_at: inTime(keptMs),
    })
  } finally {
    await rm(part, { force: true })
  }
}

/** Few packages are written at a time, since they keep the disk busy for everybody. */
const inLanes = createLanes(
  { places: 1, shareMs: 1000, limitMs: 60_000 },
  { places: 1, shareMs: 10_000, limitMs: 3_600_000 },
)

const run = async (store: Store, id: string): Promise<void> => {
  const owner = ownerOf(store, String(store.readRow("export_jobs", id)?.user_id))
  try {
    await inLanes(owner, checkTime => build(store, id, owner, checkTime))
  } catch (error) {
    if (!store.db.open) return
    console.error("export", id, error)
    change(store, id, { status: "failed", error: "server_error", finished_at: inTime(0) })
  }
}

const enqueue = (store: Store, id: string): void => {
  // Writing "failed" can fail, too, as on a full disk. An uncaught error would end the server.
  run(store, id).catch(error => console.error("export", id, error))
}

type ExportRefusal = "export_running" | "too_soon"

/**
 * Starts an export and returns null, or a reason against it. Devices follow the export by its row.
 * `isIncomplete`: the device couldn't upload everything before.
 */
export const startExport = (
  store: Store,
  accountId: string,
  isIncomplete: boolean,
): ExportRefusal | null => {
  const id = randomUUID()
  const refusal = store.transaction((): ExportRefusal | null => {
    const jobs = exportsOf(store).ofUser.all(accountId)
    if (jobs.some(({ status }) => status === "queued" || status === "running")) {
      return "export_running"
    }
    const last = jobs.find(({ status, error }) => startsExportPause(status, error))
    if (last && Date.parse(String(last.finished_at)) + exportPauseMs > Date.now()) return "too_soon"
    const error = isIncomplete ? incompleteExport : null
    const row = { id, user_id: accountId, status: "queued", error, created_at: inTime(0) }
    store.writeRow("export_jobs", row)
    return null
  })
  if (!refusal) enqueue(store, id)
  return refusal
}

/** The path of the finished package, or null if it isn't kept any more. */
export const finishedPackage = (store: Store, job: Row): string | null =>
  job.status === "done" && String(job.expires_at) > inTime(0)
    ? exportsOf(store).pathOf(job.id)
    : null

/** Continues the exports that the last run of the server didn't finish. */
export const resumeExports = (store: Store): void => {
  const { done, pathOf } = exportsOf(store)
  // Backups contain no packages. Their rows are removed, since they would delay the next export.
  for (const { id } of done.all()) if (!existsSync(pathOf(id))) store.removeRow("export_jobs", id)
  for (const { id } of exportsOf(store).unfinished.all()) {
    if (!isGivenUp(store, id)) {
      enqueue(store, id)
      continue
    }
    rmSync(partOf(pathOf(id)), { force: true })
    change(store, id, { status: "failed", error: serverStopped, finished_at: inTime(0) })
  }
}

export const expireExports = (store: Store, at: Date): void => {
  for (const { id } of exportsOf(store).aged.all(at.toISOString())) expire(store, id)
}
