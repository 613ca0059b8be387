/** The queue of the data store: writes and reads run one after another, each in its turn. */

/** One operation of the data store. */
export interface Operation {
  readonly run: (args: never) => Promise<unknown>
  /**
   * `waits`: it runs when all that was asked before is done, and what comes after waits for it.
   * `inSteps`: it takes turns itself, by `takeTurn`, as it waits for the server between them.
   * `free`: it only waits or asks the server, so it neither waits for a turn nor holds one.
   */
  readonly queue: "waits" | "inSteps" | "free"
  /** What it answers where nothing may be written. What only reads simply `runs`. */
  readonly inMemory: "runs" | (() => Promise<unknown>)
}

let last: Promise<unknown> = Promise.resolve()

/**
 * Runs the work after all work that asked before, so that a read sees the writes before it. A
 * failure goes to whoever asked. Work that runs in a turn must not wait for another one.
 */
export const takeTurn = <Result>(work: () => Promise<Result>): Promise<Result> => {
  const result = last.then(work)
  last = result.catch(() => {})
  return result
}

let isInMemory = false

/** For a page that may keep nothing: from now on it is answered as if its changes were written. */
export const stopWriting = (): void => {
  isInMemory = true
}

export const dataStoreQueue = ({ run, queue, inMemory }: Operation, args: never) => {
  if (isInMemory && inMemory !== "runs") return inMemory()
  const work = async () => run(args)
  return queue === "waits" ? takeTurn(work) : work()
}
