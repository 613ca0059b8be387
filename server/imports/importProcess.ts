/** The process that reads the package of an import. */
import { once } from "node:events"
import { createQueue } from "#shared/lib/queue.ts"
import { receiveTask } from "../fairness/ownProcess.ts"
import { importLibrary, libraryReport } from "./importLibrary.ts"
import { checkNotes, importNotes } from "./importNotes.ts"
import { type ImportReport, withShortNames } from "./importReport.ts"
import { openLibrary } from "./libraryFiles.ts"
import { noteReaders } from "./noteSources.ts"
import { openPackage, PackageRefused } from "./openPackage.ts"
import { createLogClearing, openReadStore } from "./readStore.ts"
import type { ImportTask, ProcessMessage } from "./runImport.ts"
import type { Ask } from "./serverCalls.ts"

const say = (message: ProcessMessage): void => {
  process.send!(message)
}

// Failures of the awaited work below end here too. A `PackageRefused` is told by its reason alone,
// any other error is passed on whole.
process.on("uncaughtException", error =>
  say(error instanceof PackageRefused ? { refused: error.reason } : { error }),
)

const task = await receiveTask<ImportTask>()
say({ hasStarted: true })

const clearLog = createLogClearing(task.databaseFile)

/**
 * Answers carry no name or number, so only one call may be open at a time. A second one would take
 * the answer meant for the first.
 */
const calls = createQueue()

const ask: Ask = (name, value) =>
  calls(async () => {
    // Listens before the question is sent, so that the answer can't arrive unheard.
    const answered = once(process, "message")
    say({ ask: name, value })
    const [{ answer }] = await answered
    clearLog()
    return answer
  })

/**
 * A job comes here in two rounds: with the status "checking" the package is only reported on, with
 * any other it is imported, and the result builds on the report that the job already has.
 */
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
