/** The thread that reads the package of an import. */
import { once } from "node:events"
import { parentPort, workerData } from "node:worker_threads"
import { createQueue } from "#shared/lib/queue.ts"
import { importLibrary, libraryReport } from "./importLibrary.ts"
import { checkNotes, importNotes } from "./importNotes.ts"
import type { ImportReport } from "./importReport.ts"
import { openLibrary } from "./libraryFiles.ts"
import type { Ask } from "./mainThreadCalls.ts"
import { noteReaders } from "./noteSources.ts"
import { openPackage, PackageRefused } from "./openPackage.ts"
import { createLogClearing, openReadStore } from "./readStore.ts"
import type { ImportTask, ThreadMessage } from "./runImport.ts"

const port = parentPort!

const say = (message: ThreadMessage): void => port.postMessage(message)

const clearLog = createLogClearing((workerData as ImportTask).databaseFile)

const calls = createQueue()

/**
 * Answers don't say to which question they belong, so the queue lets one question wait for its
 * answer before the next is sent. The listener is set before the question goes out, so that no
 * answer is missed.
 */
const ask: Ask = (name, value) =>
  calls(async () => {
    const answered = once(port, "message")
    say({ ask: name, value })
    const [answer] = await answered
    clearLog()
    return answer
  })

const work = async (task: ImportTask): Promise<ImportReport> => {
  const { source, job } = task
  const { status, report } = job
  const isCheck = status === "checking"
  const opened = await openPackage(task.packageFile)
  const reading = { ...task, store: openReadStore(task.databaseFile) }
  if (source === "plenk-os") {
    const library = await openLibrary(opened)
    if (isCheck) return libraryReport(library)
    // What the check and the confirmation have put into the report stays, unless the import
    // reports a member of the same name.
    return { ...report, ...(await importLibrary(reading, library, ask)) }
  }
  const content = await noteReaders[source](opened)
  if (content.notes.length === 0) throw new PackageRefused("empty_package")
  return isCheck ? checkNotes(reading, content) : importNotes(reading, content, ask)
}

try {
  const report = await work(workerData)
  // Must come before the report, since the main thread terminates this one as soon as it hears it.
  clearLog(true)
  say({ report })
} catch (error) {
  // Other errors end the thread and reach the main thread by its "error" event.
  if (!(error instanceof PackageRefused)) throw error
  say({ refused: error.reason })
}
