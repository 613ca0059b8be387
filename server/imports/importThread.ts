/** Packages are read in a thread of their own. */
import type { ImportReason } from "#exchange/importSources.ts"
import { startThread } from "../fairness/startThread.ts"
import type { ImportDesk } from "./importDesk.ts"
import type { StoredJob } from "./importJobRows.ts"
import { PackageRefused } from "./openPackage.ts"

/**
 * The thread gets this as its workerData, so it can hold only data that can be cloned. That is why
 * the database is given by its file and not as an open store.
 */
export interface ImportTask {
  readonly job: StoredJob
  readonly spaceId: string
  readonly packageFile: string
  readonly databaseFile: string
}

export type ImportReport = Readonly<Record<string, unknown>>

/** What the thread says: a question for the desk, or how it ended. */
export type ThreadMessage =
  | { readonly ask: keyof ImportDesk; readonly value: unknown }
  | { readonly report: ImportReport }
  | { readonly refused: ImportReason }

/** Nobody wants to know how it ends. */
export class ThreadStopped extends Error {
  override name = "ThreadStopped"
}

/**
 * A package that fills the thread's memory is refused with a reason that its owner can read. Other
 * errors stay failures.
 */
const failureOf = (error: unknown): unknown =>
  (error as NodeJS.ErrnoException).code === "ERR_WORKER_OUT_OF_MEMORY"
    ? new PackageRefused("too_big_to_process")
    : error

/** Ends without an answer, as soon as it is no longer wanted. */
export const runImportThread = async (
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
          // Asked before each call of the desk, so that an import that was stopped writes nothing
          // more.
          requireWanted()
          const answer = desk[message.ask] as (value: unknown) => unknown
          worker.postMessage(await answer(message.value))
        }
      }
      worker.on("message", message => hear(message).catch(reject))
      worker.on("error", error => reject(failureOf(error)))
      // After a report or a refusal this does nothing, as the promise is settled by then.
      worker.on("exit", () => reject(new Error("The import's thread ended early")))
      watch = setInterval(() => {
        // An error thrown in a timer would reach nobody who catches it, and would end the server.
        // The timer is needed since the thread can read for long without asking.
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
