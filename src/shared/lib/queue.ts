export interface Queue {
  /** A failure goes to whoever asked; what comes next runs all the same. */
  <Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** How much runs or waits. */
  readonly waiting: () => number
  /** Resolves once nothing runs or waits. */
  readonly idle: () => Promise<void>
}

/** Runs what it is given one after another. Work that waits for more of its own queue never ends. */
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
