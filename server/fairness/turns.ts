/** Lets work of one key run one after another. */
interface Turns {
  take<T>(key: string, work: () => Promise<T>): Promise<T>
  /** How many have taken a turn and aren't done. */
  waiting(key: string): number
}

export const createTurns = (): Turns => {
  const queues = new Map<string, { last: Promise<unknown>; count: number }>()
  return {
    waiting: key => queues.get(key)?.count ?? 0,
    take: async (key, work) => {
      const queue = queues.get(key) ?? { last: Promise.resolve(), count: 0 }
      queues.set(key, queue)
      queue.count++
      const turn = queue.last.then(work)
      // Whoever comes next doesn't mind how this one ended.
      queue.last = turn.catch(() => {})
      try {
        return await turn
      } finally {
        if (--queue.count === 0) queues.delete(key)
      }
    },
  }
}
