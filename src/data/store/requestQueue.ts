/** The queue of the data store: writes and reads run one after another, each in its turn. */

import type { LockContext } from "@powersync/common"
import { AppError } from "#model/errors/appError.ts"
import { pageId } from "#shared/lib/pageId.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { isStorageLost } from "./lostStorage.ts"
import {
  doneUpTo,
  keepRecordedWrites,
  type OwnWrite,
  pageInSight,
  type RecordedWrite,
  type RequestRecord,
  recordAllWrites,
  recordWrite,
  type UnfinishedWrite,
} from "./recordedWrites.ts"
import { setHindrance } from "./writingPages.ts"

/** One operation of the data store. */
export interface Operation {
  readonly run: (args: never, record?: RecordedWrite) => Promise<unknown>
  /**
   * `waits`: runs after all earlier operations, and later ones wait for it. `inSteps`: takes turns
   * itself, by `takeTurn`, because it waits for the server between them. `free`: only waits or asks
   * the server, and needs no turn.
   */
  readonly queue: "waits" | "inSteps" | "free"
  /** The answer when the page works in memory only. Operations that only read simply run. */
  readonly inMemory: "runs" | (() => Promise<unknown>)
  /** False for a write that no later page may repeat when this page is closed too early. */
  readonly isRecorded?: false
}

/** Arguments that every write may have. */
export interface WriteArgs {
  /**
   * An earlier part of the same change: if that fails, this write fails as well, and changes
   * nothing.
   */
  readonly after?: Promise<unknown> | undefined
  /**
   * Set when a write of a closed page is repeated: the time at which that page asked for it. What
   * others have changed since then stays.
   */
  readonly late?: number
  /** The caller has recorded the write itself, and keeps the change until it is written. */
  readonly record?: OwnWrite
}

// Turns

const inTurn = createQueue()

/** The records of the write whose turn it is. */
let turn: readonly RecordedWrite[] = []

/**
 * Runs the work after all work that was queued before, so that a read sees the writes before it.
 * Work that runs in a turn must not wait for another turn: that would never come.
 */
export const takeTurn = <Result>(
  work: () => Promise<Result>,
  records: readonly RecordedWrite[] = [],
): Promise<Result> =>
  inTurn(() => {
    turn = records
    return work()
  })

/** The write is in the database already: another tab has repeated it, or a crash has brought it back. */
class WrittenAlready extends Error {}

const isDone = "SELECT 1 FROM local_pages WHERE page = ? AND done >= ?"
const setDone = `INSERT INTO local_pages (page, done) VALUES (?, ?)
  ON CONFLICT (page) DO UPDATE SET done = max(done, excluded.done)`

/**
 * The transaction of a write; each write has exactly one. It also stores which recorded writes are
 * done now, so that a later page, which finds them in local storage, doesn't repeat them.
 *
 * Nothing more is written into a lost database: the server would get it from there and from the
 * next page, and take the two for the words of two people.
 */
export const writeTransaction = async <Result>(
  work: (tx: LockContext) => Promise<Result>,
  records = turn,
): Promise<Result> => {
  if (await isStorageLost()) throw new Error("the database is lost")
  return syncDatabase.writeTransaction(async tx => {
    const own = records.filter(({ page }) => page === pageId)
    if (own.length) await tx.execute(setDone, [pageId, doneUpTo(own)])
    for (const { page, number } of records) {
      if (page === pageId) continue
      if (await tx.getOptional(isDone, [page, number])) throw new WrittenAlready()
      await tx.execute(setDone, [page, number])
    }
    return work(tx)
  })
}

// Requests

let isInMemory = false

/**
 * For a page that can't open its database and goes on in memory: from now on its changes are
 * answered as if they were written.
 */
export const stopWriting = (): void => {
  isInMemory = true
  keepRecordedWrites()
}

const runWrite = (
  { run, queue }: Operation,
  args: WriteArgs,
  record: RecordedWrite,
): Promise<unknown> => {
  if (queue !== "waits") return run(args as never, record)
  return takeTurn(async () => {
    await args.after
    return run(args as never)
  }, [record])
}

export const dataStoreQueue = async (
  operation: Operation,
  { name, args }: RequestRecord & { readonly args: WriteArgs },
): Promise<unknown> => {
  const { run, queue, inMemory, isRecorded = true } = operation
  if (inMemory !== "runs" && isInMemory) return inMemory()
  if (inMemory === "runs" || !isRecorded) {
    if (inMemory !== "runs" && (await isStorageLost())) return inMemory()
    const work = async () => run(args as never)
    return queue === "waits" ? takeTurn(work) : work()
  }
  const record = args.record ?? recordWrite({ name, args })
  let isForNextPage = false
  try {
    const answer = await runWrite(operation, args, record)
    // The database may have been lost during the write.
    const isLost = await isStorageLost()
    setHindrance("fails", isLost)
    isForNextPage = isLost && record.leave()
    return answer
  } catch (error) {
    // The caller still has the change, and replaces its record.
    isForNextPage = args.record !== undefined
    if (error instanceof AppError) throw error
    recordAllWrites()
    setHindrance("fails", true)
    if (!isForNextPage && (await isStorageLost({ hasFailed: true }))) {
      isForNextPage = record.leave()
      // If local storage is full, too, the write is nowhere.
      if (isForNextPage) return inMemory()
      throw error
    }
    // A page that the user has left can't show a failure, and another page may have more luck with
    // the write. So this waits until the page is seen again.
    await pageInSight()
    if (!record.isTaken()) throw error
    isForNextPage = false
    return inMemory()
  } finally {
    if (!isForNextPage) record.forget()
  }
}

/** Repeats a write that a closed page didn't finish. */
export const repeatWrite = async (operation: Operation, write: UnfinishedWrite): Promise<void> => {
  try {
    await runWrite(operation, { ...write.args, late: write.at }, write)
  } catch (error) {
    if (!(error instanceof WrittenAlready)) throw error
  }
}
