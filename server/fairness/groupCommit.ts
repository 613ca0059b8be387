import { groupBy } from "#shared/lib/groupBy.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { inRoom, memoryFor, type Room } from "./memoryBudget.ts"
import { ownerOf, siteOfOwner } from "./owners.ts"
import type { TakeBreak } from "./turns.ts"

/**
 * Long work that can be interrupted at each `yield`. The changes before it are then stored already, so the
 * work must be safe to begin again from the start.
 */
export type Steps<T> = Generator<void, T, void>

/** Runs all steps without an interruption. */
export const finish = <T>(steps: Steps<T>): T => {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

/** Runs all steps of work that only reads, with breaks in between. */
export const readWithBreaks = async <T>(steps: Steps<T>, takeBreak: TakeBreak): Promise<T> => {
  let step = steps.next()
  for (; !step.done; step = steps.next()) await takeBreak()
  return step.value
}

/** Runs steps until the time is up. The result says whether the work is done. */
const advance = <T>(steps: Steps<T>, until: number): IteratorResult<void, T> => {
  let step = steps.next()
  while (!step.done && performance.now() < until) step = steps.next()
  return step
}

/** The room of the work that is running now. */
let runningRoom: Room | undefined

/** Counts what the running work keeps in memory until it ends. Throws an error if others have too much. */
export const needRoom = (bytes: number): void => runningRoom?.need(bytes)

export const leaveRoom = (bytes: number): void => runningRoom?.leave(bytes)

interface Write {
  readonly steps: Steps<unknown>
  readonly room: Room
  readonly resolve: (result: never) => void
  readonly reject: (error: unknown) => void
}

/**
 * The longest time for a group of writes. Other requests wait meanwhile, and so do the writes in the group
 * that are done.
 */
const longestGroupMs = 20

const queuesOf = perStore(() => ({
  /** By account id. An account's writes run one after another, each on the rows of the last one. */
  waiting: new Map<string, Write[]>(),
  /** The accounts whose first write is interrupted, with the functions to call when it has ended. */
  halfway: new Map<string, (() => void)[]>(),
  /** Whether the last group has passed over the interrupted writes. */
  isPassed: false,
  /** The owners of the waiting accounts. */
  owners: new Map<string, string>(),
  /**
   * The owners and sites that have had a turn since the queue was empty. The one with the latest turn comes last.
   * Turns in which writes go on count apart: a short write that was interrupted would else wait for all long ones.
   */
  served: { begun: new Set<string>(), resumed: new Set<string>() },
}))

/**
 * One account of each owner or site, then the second ones, and so on. Those whose last turn was the longest ago come
 * first.
 */
const takingTurns = (
  accountIds: readonly string[],
  served: ReadonlySet<string>,
  groupOf: (accountId: string) => string,
): string[] => {
  const groups = groupBy(accountIds, groupOf)
  const inTurn = [...groups.keys()].filter(group => !served.has(group)).concat(...served)
  const lines = inTurn.map(group => groups.get(group) ?? [])
  const longest = Math.max(0, ...lines.map(({ length }) => length))
  return Array.from({ length: longest }, (_, at) => lines.flatMap(line => line[at] ?? [])).flat()
}

const servedOf = (store: Store, goesOn: boolean): Set<string> =>
  queuesOf(store).served[goesOn ? "resumed" : "begun"]

/** The accounts whose next write goes on or begins, in the order of their turns. */
const accountsInTurn = (store: Store, goesOn: boolean): string[] => {
  const { waiting, halfway, owners } = queuesOf(store)
  const served = servedOf(store, goesOn)
  const meant = [...waiting.keys()].filter(accountId => halfway.has(accountId) === goesOn)
  const ownerOfAccount = (accountId: string) => owners.get(accountId)!
  const byOwner = takingTurns(meant, served, ownerOfAccount)
  return takingTurns(byOwner, served, accountId => siteOfOwner(ownerOfAccount(accountId)))
}

/**
 * Interrupted writes go on in groups of their own, after at most one group of others. Otherwise a short write
 * would wait for a part of each long one, and for all that this part puts on the disk.
 */
const goesOnNow = (store: Store): boolean => {
  const queues = queuesOf(store)
  const { waiting, halfway, isPassed } = queues
  const goesOn = halfway.size > 0 && (isPassed || halfway.size === waiting.size)
  queues.isPassed = halfway.size > 0 && !goesOn
  return goesOn
}

const commitWaiting = (store: Store): void => {
  const { waiting, halfway, owners } = queuesOf(store)
  const goesOn = goesOnNow(store)
  const served = servedOf(store, goesOn)
  const until = performance.now() + longestGroupMs
  const taken = new Map<Write, string>()
  const begun = waiting.size - halfway.size
  /**
   * New writes share the time of their group. If the first long one had all of it, a short one would wait for a
   * group of each.
   */
  const endOfNext = (): number => {
    const now = performance.now()
    return goesOn ? until : now + (until - now) / Math.max(1, begun - taken.size)
  }
  const answers: (() => void)[] = []
  /** Tell those who wait for interrupted writes that these have ended, whether they were stored or not. */
  const ends: (() => void)[] = []
  /** Ends an account's turn. Its next write comes after those of all other accounts. */
  const leave = (accountId: string, isDone: boolean) => {
    const writes = waiting.get(accountId)!
    waiting.delete(accountId)
    if (isDone) writes.shift()
    if (writes.length > 0) waiting.set(accountId, writes)
    if (!isDone) {
      if (!halfway.has(accountId)) halfway.set(accountId, [])
      return
    }
    ends.push(...(halfway.get(accountId) ?? []))
    halfway.delete(accountId)
  }
  try {
    store.transaction(() => {
      let accounts: string[] = []
      while (taken.size === 0 || performance.now() < until) {
        // An account's next writes come after one of each other account.
        if (accounts.length === 0) accounts = accountsInTurn(store, goesOn)
        const accountId = accounts.shift()
        if (accountId === undefined) break
        const [write] = waiting.get(accountId)!
        const owner = owners.get(accountId)!
        for (const group of [owner, siteOfOwner(owner)]) {
          served.delete(group)
          served.add(group)
        }
        const end = endOfNext()
        taken.set(write!, accountId)
        try {
          runningRoom = write!.room
          const step = store.transaction(() => advance(write!.steps, end))
          if (step.done) answers.push(() => write!.resolve(step.value as never))
          leave(accountId, step.done === true)
        } catch (error) {
          // An error such as a full disk undoes the whole group.
          if (!store.db.inTransaction) throw error
          answers.push(() => write!.reject(error))
          leave(accountId, true)
        } finally {
          runningRoom = undefined
        }
      }
    })
  } catch (error) {
    answers.splice(0)
    const all = new Set([...taken.keys(), ...[...waiting.values()].flat()])
    for (const write of all) answers.push(() => write.reject(error))
    for (const listeners of halfway.values()) ends.push(...listeners)
    waiting.clear()
    halfway.clear()
  }
  for (const tell of [...answers, ...ends]) tell()
  if (waiting.size > 0) setImmediate(commitWaiting, store)
  else for (const known of [owners, ...Object.values(queuesOf(store).served)]) known.clear()
}

/**
 * Runs work in a transaction of its own and resolves once it is on the disk. Writes that come at about the
 * same time are flushed together, since each flush takes milliseconds. Long work is split into several
 * transactions, with those of other accounts in between. Without a `room` of the caller's, its memory is that for
 * saving.
 */
export const commitInSteps = <T>(
  store: Store,
  accountId: string,
  steps: Steps<T>,
  ownRoom?: Room,
): Promise<T> =>
  new Promise<T>((resolve, reject) => {
    const { waiting, owners } = queuesOf(store)
    if (waiting.size === 0) setImmediate(commitWaiting, store)
    if (!owners.has(accountId)) owners.set(accountId, ownerOf(store, accountId))
    const room = ownRoom ?? memoryFor.saving.open(owners.get(accountId)!)
    const end = <Value>(tell: (value: Value) => void) => {
      return (value: Value) => {
        if (!ownRoom) room.close()
        tell(value)
      }
    }
    const write = { steps, room, resolve: end(resolve), reject: end(reject) }
    const writes = waiting.get(accountId)
    if (writes) writes.push(write)
    else waiting.set(accountId, [write])
  })

/** The same for work that begins again here, and not at the client, if others have too much of the memory. */
export const commitWithRoom = <T>(
  store: Store,
  accountId: string,
  begin: () => Steps<T>,
  part: "saving" | "reading" = "saving",
): Promise<T> =>
  inRoom({ part, owner: ownerOf(store, accountId) }, room =>
    commitInSteps(store, accountId, begin(), room),
  )

export const commitTogether = <T>(store: Store, accountId: string, work: () => T): Promise<T> =>
  commitInSteps(
    store,
    accountId,
    // biome-ignore lint/correctness/useYield: one step.
    (function* () {
      return work()
    })(),
  )

/**
 * Resolves once no write of the account is interrupted halfway. Its rows may only be read or changed then.
 */
export const whenConsistent = async (store: Store, accountId: string): Promise<void> => {
  const { halfway } = queuesOf(store)
  while (halfway.has(accountId)) {
    await new Promise<void>(resolve => halfway.get(accountId)!.push(resolve))
  }
}
