/**
 * Writes that a page could not finish before it was closed are repeated by the next page or by
 * another tab. Their rows then show like all changes from elsewhere.
 */

import { AppError, toIssue } from "#model/errors/appError.ts"
import { outlineStore, setSaveState } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { hasUnsavedWork } from "../saving/saveScheduler.ts"
import { finishWrite } from "../store/dataStore.ts"
import { otherPageOfWrite, unfinishedWrites } from "../store/recordedWrites.ts"
import { findWritingPages, isPageOpen, whenWritingEnds } from "../store/writingPages.ts"

/**
 * Part of opening the workspace, before anything is read, so that the last words that were typed
 * are there from the first moment.
 */
export const watchUnfinishedWrites = async (): Promise<void> => {
  globalThis.addEventListener?.("storage", finishOtherTab)
  await finishAllWrites()
}

/** How long to wait after a failure, for instance of a full disk. */
const retryMs = 30_000
let retry: ReturnType<typeof setTimeout> | undefined
let hasFailed = false

const finishAll = async (): Promise<void> => {
  const isRetry = retry !== undefined
  clearTimeout(retry)
  retry = undefined
  const writing = await findWritingPages()
  /** Pages of another version of the application, which may know the operations of their writes. */
  const unknown = new Set<string>()
  for (const write of unfinishedWrites()) {
    if (unknown.has(write.page)) continue
    if (writing.has(write.page)) {
      void finishWritesOf(write.page)
      continue
    }
    // This page can't write anything, so the writes stay for the next one.
    if (outlineStore.getState().saveState === "memory") return
    try {
      await finishWrite(write)
    } catch (error) {
      if (!hasFailed) reporter.reportError(error, { op: "takeUpLeftWork", write: write.name })
      hasFailed = true
      if (error instanceof TypeError) {
        unknown.add(write.page)
        continue
      }
      // A write that was refused isn't repeated. Any other failure is tried again, and the writes
      // behind it wait, as they may build on it.
      if (!(error instanceof AppError)) {
        setSaveState("error", toIssue(error))
        retry = setTimeout(finishAllWrites, retryMs)
        return
      }
    }
    write.forget()
  }
  if (isRetry && !hasUnsavedWork()) setSaveState("saved")
}

const inTurn = createQueue()

/** Runs one at a time, or the same write would be repeated twice. */
export const finishAllWrites = (): Promise<void> => inTurn(finishAll)

/**
 * A tab that is closed normally has written everything by then. Short, since a crash of the browser may take
 * the records of the last seconds from local storage.
 */
const closingMs = 250
/** A tab whose writes fail, as on a full disk, may soon succeed itself. */
const failingMs = 3000

const numbersOfWrites = (page: string): number[] =>
  unfinishedWrites().flatMap(write => (write.page === page ? write.number : []))

const awaited = new Set<string>()

/** Once the page can't write any more, takes over the writes that it didn't finish. */
const finishWritesOf = async (page: string): Promise<void> => {
  if (awaited.has(page)) return
  awaited.add(page)
  await whenWritingEnds(page)
  for (let before = numbersOfWrites(page); before.length > 0; ) {
    await pause((await isPageOpen(page)) ? failingMs : closingMs)
    const remaining = numbersOfWrites(page)
    if (before.some(number => remaining.includes(number))) {
      void finishAllWrites()
      break
    }
    before = remaining
  }
  awaited.delete(page)
}

const finishOtherTab = ({ key, newValue }: StorageEvent): void => {
  const page = key && newValue && otherPageOfWrite(key)
  if (page) void finishWritesOf(page)
}
