import { perStore, type Store } from "../store/openStore.ts"

/**
 * Long work that may pause wherever it yields. What it has written until then stays, so it has to be
 * safe to begin again from the start.
 */
export type Steps<T> = Generator<void, T, void>

/** In one go. */
export const finish = <T>(steps: Steps<T>): T => {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

/** False when it had to pause, because the time was up. */
const advance = <T>(steps: Steps<T>, until: number): IteratorResult<void, T> => {
  let step = steps.next()
  while (!step.done && performance.now() < until) step = steps.next()
  return step
}

interface Write {
  readonly steps: Steps<unknown>
  readonly resolve: (result: never) => void
  readonly reject: (error: unknown) => void
}

/** Others wait for an answer meanwhile, and the first ones in the group for theirs. */
const longestGroupMs = 20

const queuesOf = perStore(() => ({
  /** By account, whose writes come one after another: each knows the rows that the last one left. */
  waiting: new Map<string, Write[]>(),
  /** Accounts whose first write has begun, and who hears when it has ended. */
  halfway: new Map<string, (() => void)[]>(),
}))

const commitWaiting = (store: Store): void => {
  const { waiting, halfway } = queuesOf(store)
  const until = performance.now() + longestGroupMs
  const taken = new Map<Write, string>()
  const answers: (() => void)[] = []
  /** Each account has its turn, and the next one when all others had theirs. */
  const leave = (accountId: string, isDone: boolean) => {
    const writes = waiting.get(accountId)!
    waiting.delete(accountId)
    if (isDone) writes.shift()
    if (writes.length > 0) waiting.set(accountId, writes)
    if (!isDone) {
      if (!halfway.has(accountId)) halfway.set(accountId, [])
      return
    }
    const listeners = halfway.get(accountId) ?? []
    halfway.delete(accountId)
    for (const tell of listeners) answers.push(tell)
  }
  try {
    store.transaction(() => {
      for (const [accountId, [write]] of waiting) {
        if (taken.size > 0 && performance.now() >= until) break
        taken.set(write!, accountId)
        try {
          const step = store.transaction(() => advance(write!.steps, until))
          if (step.done) answers.push(() => write!.resolve(step.value as never))
          leave(accountId, step.done === true)
        } catch (error) {
          // A full disk ends the transaction for all.
          if (!store.db.inTransaction) throw error
          answers.push(() => write!.reject(error))
          leave(accountId, true)
        }
      }
    })
  } catch (error) {
    answers.splice(0)
    const all = new Set([...taken.keys(), ...[...waiting.values()].flat()])
    for (const write of all) answers.push(() => write.reject(error))
    for (const listeners of halfway.values()) answers.push(...listeners)
    waiting.clear()
    halfway.clear()
  }
  for (const answer of answers) answer()
  if (waiting.size > 0) setImmediate(commitWaiting, store)
}

/**
 * Group commit: runs each work in a transaction of its own, and brings those that come at about the
 * same time to the disk together, where each way takes milliseconds. Resolves once it is there. Long
 * work takes several transactions, between which other accounts have their turn.
 */
export const commitInSteps = <T>(store: Store, accountId: string, steps: Steps<T>): Promise<T> =>
  new Promise<T>((resolve, reject) => {
    const { waiting } = queuesOf(store)
    if (waiting.size === 0) setImmediate(commitWaiting, store)
    const write = { steps, resolve, reject }
    const writes = waiting.get(accountId)
    if (writes) writes.push(write)
    else waiting.set(accountId, [write])
  })

export const commitTogether = <T>(store: Store, accountId: string, work: () => T): Promise<T> =>
  commitInSteps(
    store,
    accountId,
    // biome-ignore lint/correctness/useYield: one step.
    (function* () {
      return work()
    })(),
  )

/** Waits while something of the account is written halfway: nobody else may change its rows then. */
export const whenWhole = async (store: Store, accountId: string): Promise<void> => {
  const { halfway } = queuesOf(store)
  while (halfway.has(accountId)) {
    await new Promise<void>(resolve => halfway.get(accountId)!.push(resolve))
  }
}
