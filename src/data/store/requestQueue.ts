/** The queue of the data store: writes and reads run one after another, each in its turn. */

import type { LockContext } from "@powersync/common"
import { AppError } from "#model/errors/appError.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import {
  keepNotedWrites,
  type LeftWrite,
  noteWrite,
  pageInSight,
  type RequestRecord,
} from "./writeJournal.ts"
import { setHindrance } from "./writingPages.ts"

/** One operation of the data store. */
export interface Operation {
  readonly run: (args: never, writes: NotedTurn) => Promise<unknown>
  /**
   * `waits`: it runs when all that was asked before is done, and what comes after waits for it.
   * `inSteps`: it takes turns itself, by `takeTurn`, as it waits for the server between them.
   * `free`: it only waits or asks the server, so it neither waits for a turn nor holds one.
   */
  readonly queue: "waits" | "inSteps" | "free"
  /** What it answers where nothing may be written. What only reads simply `runs`. */
  readonly inMemory: "runs" | (() => Promise<unknown>)
  /** False for a write that the next page must not make up for when this one is closed. */
  readonly isNoted?: false
}

/** What the arguments of every write may hold. */
export interface WriteArgs {
  /** An earlier part of the same change: when that fails, this one does, too, and writes nothing. */
  readonly after?: Promise<unknown> | undefined
  /**
   * Set for a write that a closed page has left: when that had asked for it. What was changed since
   * then, in another tab or on another device, stays.
   */
  readonly late?: number
}

// Turns

/** The writes of one transaction, by the ids under which they are noted. */
export interface NotedTurn {
  readonly ids: readonly string[]
  readonly isLate: boolean
}

const inTurn = createQueue()

export const noWrites: NotedTurn = { ids: [], isLate: false }
let turn = noWrites

/**
 * Runs the work after all work that asked before, so that a read sees the writes before it. A
 * failure goes to whoever asked. Work that runs in a turn must not wait for another one.
 */
export const takeTurn = <Result>(work: () => Promise<Result>, writes = noWrites): Promise<Result> =>
  inTurn(() => {
    turn = writes
    return work()
  })

/** Another tab has written what a closed page had left. */
class WrittenAlready extends Error {}

/**
 * The one transaction that a write of the data store has. It stores the write's id, so that whoever
 * finds the note of a closed page can tell whether the database has got it.
 */
export const writeTransaction = <Result>(
  work: (tx: LockContext) => Promise<Result>,
  { ids, isLate }: NotedTurn = turn,
): Promise<Result> =>
  syncDatabase.writeTransaction(async tx => {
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

// Requests

let isInMemory = false

/** For a page that may keep nothing: from now on it is answered as if its changes were written. */
export const stopWriting = (): void => {
  isInMemory = true
  keepNotedWrites()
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
  { name, args }: RequestRecord,
): Promise<unknown> => {
  const { run, queue, inMemory, isNoted = true } = operation
  if (inMemory !== "runs" && isInMemory) return inMemory()
  if (inMemory === "runs" || !isNoted) {
    const work = async () => run(args as never, noWrites)
    return queue === "waits" ? takeTurn(work) : work()
  }
  const write = noteWrite({ name, args })
  try {
    const answer = await runWrite(operation, args, write.id)
    setHindrance("fails", false)
    return answer
  } catch (error) {
    if (error instanceof AppError) throw error
    setHindrance("fails", true)
    // Whoever has left the page can't be told, and the next one, or another tab, may have room.
    await pageInSight()
    if (write.isTaken()) return inMemory()
    throw error
  } finally {
    write.forget()
  }
}

/** Writes what a closed page has left. */
export const makeUpFor = async (operation: Operation, left: LeftWrite): Promise<void> => {
  try {
    await runWrite(operation, { ...left.args, late: left.at }, left.id)
  } catch (error) {
    if (!(error instanceof WrittenAlready)) throw error
  }
}
