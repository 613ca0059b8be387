/** Turns and breaks, so that the long work of one account doesn't keep all others waiting. */
import { createQueue, type Queue } from "#shared/lib/queue.ts"

/** The work that waits for its break to end, by whose it is. */
const waiting = new Map<string, (() => void)[]>()

const continueNext = (): void => {
  const [owner, works] = waiting.entries().next().value!
  // The owner's next work comes after one of each other owner.
  waiting.delete(owner)
  works.shift()!()
  if (works.length > 0) waiting.set(owner, works)
  if (waiting.size > 0) setImmediate(continueNext)
}

/**
 * A break in long work, in which other requests are answered. If several wait here, one goes on at a time,
 * so that together they slow down the server no more than one. Hundreds of works of one `owner` hold up
 * those of others no more than one does, either.
 */
export const nextTurn = (owner = ""): Promise<void> =>
  new Promise(resolve => {
    const works = waiting.get(owner)
    if (works) works.push(resolve)
    else if (waiting.set(owner, [resolve]).size === 1) setImmediate(continueNext)
  })

const longestStretchMs = 10

/** Returns a function to await now and then in long work. It takes a break if the last one is long ago. */
export const createBreaks = (owner?: string): (() => Promise<void>) => {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestStretchMs) return
    await nextTurn(owner)
    since = performance.now()
  }
}

/** Runs the calls with the same key one after another. */
interface Turns {
  take<T>(key: string, work: () => Promise<T>): Promise<T>
  /** The number of calls that are waiting or running. */
  waiting(key: string): number
}

export const createTurns = (): Turns => {
  const queues = new Map<string, Queue>()
  return {
    waiting: key => queues.get(key)?.waiting() ?? 0,
    take: async (key, work) => {
      const queue = queues.get(key) ?? createQueue()
      queues.set(key, queue)
      try {
        return await queue(work)
      } finally {
        if (!queue.waiting()) queues.delete(key)
      }
    },
  }
}
