/** Turns and breaks, so that the long work of one account doesn't keep all others waiting. */
import { createQueue, type Queue } from "#shared/lib/queue.ts"
import { busy } from "../http/reply.ts"
import { inRoom, type Room } from "./memoryBudget.ts"
import { siteOfOwner } from "./owners.ts"

/** Work that waits, by whose it is. */
interface FairLine<Work> {
  add(owner: string, work: Work): void
  /**
   * Takes the next work, of owners that may go on now. Further work from its site comes after one of each other
   * site, and further work of its owner after one of each other owner there.
   */
  take(mayGo?: (owner: string) => boolean): Work | undefined
  isEmpty(): boolean
  has(isMeant: (owner: string) => boolean): boolean
}

export const createFairLine = <Work>(): FairLine<Work> => {
  /** By site and owner. Whoever had the latest turn comes last. */
  const sites = new Map<string, Map<string, Work[]>>()
  return {
    add: (owner, work) => {
      const site = siteOfOwner(owner)
      const owners = sites.get(site) ?? new Map<string, Work[]>()
      sites.set(site, owners)
      const works = owners.get(owner)
      if (works) works.push(work)
      else owners.set(owner, [work])
    },
    take: (mayGo = () => true) => {
      for (const [site, owners] of sites) {
        for (const [owner, works] of owners) {
          if (!mayGo(owner)) continue
          const work = works.shift()
          owners.delete(owner)
          if (works.length > 0) owners.set(owner, works)
          sites.delete(site)
          if (owners.size > 0) sites.set(site, owners)
          return work
        }
      }
      return undefined
    },
    isEmpty: () => sites.size === 0,
    has: isMeant => [...sites.values()].some(owners => [...owners.keys()].some(isMeant)),
  }
}

/** The work that waits for its break to end. */
const breaks = createFairLine<() => void>()

const continueNext = (): void => {
  breaks.take()!()
  if (!breaks.isEmpty()) setImmediate(continueNext)
}

/**
 * A break in long work, in which other requests are answered. If several wait here, one goes on at a time,
 * so that together they slow down the server no more than one. Hundreds of works of one `owner`, or of
 * owners at one site, hold up those of others no more than one does, either.
 */
export const nextTurn = (owner = ""): Promise<void> =>
  new Promise(resolve => {
    if (breaks.isEmpty()) setImmediate(continueNext)
    breaks.add(owner, resolve)
  })

const longestStretchMs = 10

/** Takes a break if the last one is long ago. */
export type TakeBreak = () => Promise<void>

/** In work for which nobody waits. An answer takes several turns, and each is behind such a stretch. */
export const backgroundStretchMs = 1

/** Returns a function to await now and then in long work. */
export const createBreaks = (owner?: string, longestMs = longestStretchMs): TakeBreak => {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < longestMs) return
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

const questions = createTurns()

/** After this time a question that finds no memory gives way to the next ones of its owner. */
const longestWaitMs = 30_000

/**
 * Reads an account's data for an answer. An owner's questions of one kind are answered one after another and with
 * breaks, so that hundreds of them can't hold up others.
 */
export const answerInTurn = <T>(
  owner: string,
  kind: string,
  read: (takeBreak: TakeBreak, room: Room) => Promise<T>,
): Promise<T> =>
  questions.take(`${owner} ${kind}`, () => {
    const end = performance.now() + longestWaitMs
    const check = () => {
      if (performance.now() > end) throw busy(2)
    }
    return inRoom({ part: "reading", owner, check }, async room => {
      await nextTurn(owner)
      return read(createBreaks(owner), room)
    })
  })
