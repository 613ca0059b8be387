/**
 * What pages could not write before they were closed is written by the next one, or by another tab. The
 * rows then show as those that change elsewhere do.
 */

import { AppError, toIssue } from "#model/errors/appError.ts"
import { outlineStore, setSaveState } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { hasUnsavedWork } from "../saving/saveScheduler.ts"
import { writeLeft } from "../store/dataStore.ts"
import { leftWrites, pageOfLeftKey } from "../store/writeJournal.ts"
import { findWritingPages, whenWritingEnds } from "../store/writingPages.ts"

/** For the open sequence, before anything is read: what was typed last is there from the first moment. */
export const watchLeftWork = async (): Promise<void> => {
  globalThis.addEventListener?.("storage", takeUpOtherTab)
  await takeUpLeftWork()
}

/** After a failure, perhaps of a full disk. */
const retryMs = 30_000
let retry: ReturnType<typeof setTimeout> | undefined
let hasFailed = false

const takeUpAll = async (): Promise<void> => {
  const isRetry = retry !== undefined
  clearTimeout(retry)
  retry = undefined
  const writing = await findWritingPages()
  for (const left of leftWrites()) {
    if (writing.has(left.page)) {
      void takeUpAfter(left.page)
      continue
    }
    // Nothing would be written, and the next page has to find it.
    if (outlineStore.getState().saveState === "memory") return
    try {
      await writeLeft(left)
    } catch (error) {
      if (!hasFailed) reporter.reportError(error, { op: "takeUpLeftWork", write: left.name })
      hasFailed = true
      // Another version of the application may understand it.
      if (error instanceof TypeError) continue
      // A refusal is an answer. Otherwise it is tried again, and what follows may build on it.
      if (!(error instanceof AppError)) {
        setSaveState("error", toIssue(error))
        retry = setTimeout(takeUpLeftWork, retryMs)
        return
      }
    }
    left.forget()
  }
  if (isRetry && !hasUnsavedWork()) setSaveState("saved")
}

const inTurn = createQueue()

/** One after the other: what a running one writes would be written twice. */
export const takeUpLeftWork = (): Promise<void> => inTurn(takeUpAll)

/** A tab that closes in peace has long written everything by then. */
const leftBehindMs = 3000

const notesOf = (page: string): string[] =>
  leftWrites().flatMap(left => (left.page === page ? left.id : []))

const awaited = new Set<string>()

/** Once a page writes no more by itself, what it has noted and not written is for others. */
const takeUpAfter = async (page: string): Promise<void> => {
  if (awaited.has(page)) return
  awaited.add(page)
  await whenWritingEnds(page)
  for (let before = notesOf(page); before.length > 0; ) {
    await pause(leftBehindMs)
    const left = notesOf(page)
    if (before.some(id => left.includes(id))) {
      void takeUpLeftWork()
      break
    }
    before = left
  }
  awaited.delete(page)
}

const takeUpOtherTab = ({ key, newValue }: StorageEvent): void => {
  const page = key && newValue && pageOfLeftKey(key)
  if (page) void takeUpAfter(page)
}
