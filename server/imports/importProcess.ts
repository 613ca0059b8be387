/** The process that reads the package of an import. It ends with the server, or when that has its result. */
import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { Worker } from "node:worker_threads"
import { createQueue } from "#shared/lib/queue.ts"
import { importLibrary, libraryReport } from "./importLibrary.ts"
import { checkNotes, importNotes } from "./importNotes.ts"
import { type ImportReport, withShortNames } from "./importReport.ts"
import { openLibrary } from "./libraryFiles.ts"
import { noteReaders } from "./noteSources.ts"
import { openPackage, PackageRefused } from "./openPackage.ts"
import { createLogClearing, openReadStore } from "./readStore.ts"
import type { ImportTask, ProcessMessage } from "./runImport.ts"
import type { Ask } from "./serverCalls.ts"

/**
 * Ends the process when the server has gone, even in the middle of a long text. If it weren't killed,
 * SQLite could tidy up behind it, and remove the log of a database that has been restored meanwhile.
 */
const watchServer = `setInterval(() => {
  if (process.ppid !== require("node:worker_threads").workerData) process.kill(process.pid, "SIGKILL")
}, 200)`

// The server decides when an import ends, also if Ctrl+C reaches both.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {})

// Where the machine's memory is used up, Linux ends this process and not the server.
try {
  writeFileSync("/proc/self/oom_score_adj", "1000")
} catch {}

const say = (message: ProcessMessage): void => {
  process.send!(message)
}

process.on("uncaughtException", error =>
  say(error instanceof PackageRefused ? { refused: error.reason } : { error }),
)

const [task] = (await once(process, "message")) as [ImportTask]
say({ hasStarted: true })
new Worker(watchServer, { eval: true, execArgv: [], workerData: task.serverPid }).unref()

const clearLog = createLogClearing(task.databaseFile)

const calls = createQueue()

const ask: Ask = (name, value) =>
  calls(async () => {
    const answered = once(process, "message")
    say({ ask: name, value })
    const [{ answer }] = await answered
    clearLog()
    return answer
  })

const work = async (): Promise<ImportReport> => {
  const { source, job } = task
  const { status, report } = job
  const isCheck = status === "checking"
  const opened = await openPackage(task.packageFile)
  const reading = { ...task, store: openReadStore(task.databaseFile) }
  if (source === "plenk-os") {
    const library = await openLibrary(opened)
    if (isCheck) return libraryReport(library)
    return { ...report, ...(await importLibrary(reading, library, ask)) }
  }
  const content = await noteReaders[source](opened)
  if (content.notes.length === 0) throw new PackageRefused("empty_package")
  return isCheck ? checkNotes(reading, content) : importNotes(reading, content, ask)
}

const report = withShortNames(await work())
clearLog(true)
say({ report })
