import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"

interface Write {
  readonly work: () => unknown
  readonly resolve: (result: never) => void
  readonly reject: (error: unknown) => void
}

/** Others wait for an answer meanwhile, and the first ones in the group for theirs. */
const longestGroupMs = 20

const waiting = perStore((): Write[] => [])

const commitWaiting = (store: Store): void => {
  const writes = waiting(store)
  const begin = performance.now()
  const taken: Write[] = []
  const answers: (() => void)[] = []
  try {
    store.transaction(() => {
      while (writes.length > 0 && performance.now() - begin < longestGroupMs) {
        const write = writes.shift()!
        taken.push(write)
        try {
          const result = store.transaction(write.work) as never
          answers.push(() => write.resolve(result))
        } catch (error) {
          // A full disk ends the transaction for all.
          if (!store.db.inTransaction) throw error
          answers.push(() => write.reject(error))
        }
      }
    })
    for (const answer of answers) answer()
  } catch (error) {
    for (const write of [...taken, ...writes.splice(0)]) write.reject(error)
  }
  if (writes.length > 0) setImmediate(commitWaiting, store)
}

/**
 * Group commit: runs each work in a transaction of its own, and brings those that come at about the
 * same time to the disk together, where each way takes milliseconds. Resolves once it is there.
 */
export const commitTogether = <T>(store: Store, work: () => T): Promise<T> =>
  new Promise<T>((resolve, reject) => {
    const writes = waiting(store)
    if (writes.length === 0) setImmediate(commitWaiting, store)
    writes.push({ work, resolve, reject })
  })
