export interface Queue {
  /** Runs the work after everything before it. If it fails, only its own promise rejects. */
  <Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** How many pieces of work are running or waiting. */
  readonly waiting: () => number
  /** Resolves when no work is running or waiting. */
  readonly idle: () => Promise<void>
}

/**
 * Runs pieces of work one after another. Work must not wait for later work of the same
 * queue, which would never end.
 */
export const createQueue = (): Queue => {
  let last: Promise<unknown> = Promise.resolve()
  let count = 0
  const done = () => {
    count -= 1
  }
  const run = <Result>(work: () => Result | Promise<Result>): Promise<Result> => {
    count += 1
    const result = last.then(work)
    last = result.then(done, done)
    return result
  }
  const idle = async (): Promise<void> => {
    while (count) await last
  }
  return Object.assign(run, { waiting: () => count, idle })
}
