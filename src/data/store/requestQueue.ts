/** The queue of the data store: writes and reads run one after another, each in its turn. */

import type { LockContext } from "@powersync/common"
import { AppError } from "#model/errors/appError.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { isStorageLost } from "./lostStorage.ts"
import {
  keepRecordedWrites,
  pageInSight,
  type RequestRecord,
  recordWrite,
  type UnfinishedWrite,
} from "./writeJournal.ts"
import { setHindrance } from "./writingPages.ts"

/** One operation of the data store. */
export interface Operation {
  readonly run: (args: never, writes: TurnWrites) => Promise<unknown>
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
  /** The caller keeps the change itself until it is written, and records it for the next page. */
  readonly isKept?: true
}

// Turns

/** The writes that share one transaction, by their ids in the write journal. */
export interface TurnWrites {
  readonly ids: readonly string[]
  readonly isLate: boolean
}

const inTurn = createQueue()

export const noWrites: TurnWrites = { ids: [], isLate: false }
let turn = noWrites

/**
 * Runs the work after all work that was queued before, so that a read sees the writes before it.
 * Work that runs in a turn must not wait for another turn: that would never come.
 */
export const takeTurn = <Result>(work: () => Promise<Result>, writes = noWrites): Promise<Result> =>
  inTurn(() => {
    turn = writes
    return work()
  })

/** The write is in the database already, since another tab has repeated it. */
class WrittenAlready extends Error {}

/**
 * The transaction of a write; each write has exactly one. The write's id is stored with it, so that
 * a later page, which finds the write in the journal, can tell whether it was done.
 *
 * Nothing more is written into a lost database: the server would get it from there and from the
 * next page, and take the two for the words of two people.
 */
export const writeTransaction = async <Result>(
  work: (tx: LockContext) => Promise<Result>,
  { ids, isLate }: TurnWrites = turn,
): Promise<Result> => {
  if (await isStorageLost()) throw new Error("the database is lost")
  return syncDatabase.writeTransaction(async tx => {
    const idList = JSON.stringify(ids)
    if (isLate) {
      const known = "SELECT 1 FROM local_writes WHERE id IN (SELECT value FROM json_each(?))"
      if (await tx.getOptional(known, [idList])) throw new WrittenAlready()
    }
    if (ids.length) {
      const sql = "INSERT OR IGNORE INTO local_writes (id) SELECT value FROM json_each(?)"
      await tx.execute(sql, [idList])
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

const runWrite = ({ run, queue }: Operation, args: WriteArgs, id: string): Promise<unknown> => {
  const writes = { ids: [id], isLate: args.late !== undefined }
  if (queue !== "waits") return run(args as never, writes)
  return takeTurn(async () => {
    await args.after
    return run(args as never, writes)
  }, writes)
}

export const dataStoreQueue = async (
  operation: Operation,
  { name, args }: RequestRecord & { readonly args: WriteArgs },
): Promise<unknown> => {
  const { run, queue, inMemory, isRecorded = true } = operation
  if (inMemory !== "runs" && isInMemory) return inMemory()
  if (inMemory === "runs" || !isRecorded) {
    if (inMemory !== "runs" && (await isStorageLost())) return inMemory()
    const work = async () => run(args as never, noWrites)
    return queue === "waits" ? takeTurn(work) : work()
  }
  const write = recordWrite({ name, args })
  let isForNextPage = false
  try {
    const answer = await runWrite(operation, args, write.id)
    // The database may have been lost during the write.
    const isLost = await isStorageLost()
    setHindrance("fails", isLost)
    isForNextPage = isLost && write.leave()
    return answer
  } catch (error) {
    if (error instanceof AppError) throw error
    setHindrance("fails", true)
    if (!args.isKept && (await isStorageLost({ hasFailed: true }))) {
      isForNextPage = write.leave()
      // If local storage is full, too, the write is nowhere.
      if (isForNextPage) return inMemory()
      throw error
    }
    // A page that the user has left can't show a failure, and another page may have more luck with
    // the write. So this waits until the page is seen again.
    await pageInSight()
    if (write.isTaken()) return inMemory()
    throw error
  } finally {
    if (!isForNextPage) write.forget()
  }
}

/** Repeats a write that a closed page didn't finish. */
export const repeatWrite = async (operation: Operation, write: UnfinishedWrite): Promise<void> => {
  try {
    await runWrite(operation, { ...write.args, late: write.at }, write.id)
  } catch (error) {
    if (!(error instanceof WrittenAlready)) throw error
  }
}
