/**
 * Places for work that takes seconds to hours, such as imports and exports. Everybody's starts in the first lane,
 * where it soon gives way to that of others, so that small work never waits behind large one.
 */
import { siteOfOwner } from "./owners.ts"
import { createFairLine } from "./turns.ts"

export interface Lane {
  /** How much is done here at the same time, each for somebody else. */
  readonly places: number
  /** After this time, work gives its place to other work that waits for one. */
  readonly shareMs: number
  readonly limitMs: number
}

/** Thrown by work that needs more time than its lane has. It starts again in the next one. */
export class NeedsTime extends Error {
  override name = "NeedsTime"
}

/** Thrown by work that gives its place to other work. */
class GivesWay extends Error {
  override name = "GivesWay"
}

/**
 * Work that can be broken off and begin again. `checkTime` has to be called now and then, and throws an error once
 * the time is up, which counts from the first call: a process that is slow to start isn't to blame.
 */
type LaneWork<Result> = (checkTime: () => void) => Promise<Result>

const openLane = (rule: Lane) => {
  const waiting = createFairLine<() => void>()
  /** The owners of the work that is being done. */
  const inside = new Set<string>()
  const isOutside = (owner: string) => !inside.has(owner)
  /** Whether work is waiting that could have the place of this owner's. Both can be of one family. */
  const isAwaited = (owner: string) => waiting.has(next => next === owner || isOutside(next))
  /** Whether somebody is leaving for the one who waits. */
  let isGivingWay = false
  const leave = (owner: string) => {
    isGivingWay = false
    const sites = new Set([...inside].map(siteOfOwner))
    inside.delete(owner)
    // The place goes to another site, unless all that wait are at those that have one.
    const next = waiting.take(other => !sites.has(siteOfOwner(other))) ?? waiting.take(isOutside)
    next?.()
  }
  return async <Result>(owner: string, shareMs: number, work: LaneWork<Result>) => {
    if (inside.size < rule.places && isOutside(owner)) inside.add(owner)
    else {
      await new Promise<void>(resolve =>
        waiting.add(owner, () => {
          inside.add(owner)
          resolve()
        }),
      )
    }
    let start: number | undefined
    try {
      return await work(() => {
        start ??= performance.now()
        const time = performance.now() - start
        if (time > rule.limitMs) throw new NeedsTime()
        if (time < shareMs || isGivingWay || !isAwaited(owner)) return
        isGivingWay = true
        throw new GivesWay()
      })
    } finally {
      leave(owner)
    }
  }
}

/** Returns a function that does the work in the first of these lanes in which it comes to its end. */
export const createLanes = (...rules: readonly [Lane, ...Lane[]]) => {
  const lanes = rules.map(rule => ({ rule, enter: openLane(rule) }))
  return async <Result>(
    owner: string,
    work: LaneWork<Result>,
    first: Lane = rules[0],
  ): Promise<Result> => {
    let at = rules.indexOf(first)
    let { shareMs } = first
    for (;;) {
      try {
        return await lanes[at]!.enter(owner, shareMs, work)
      } catch (error) {
        const isLast = at === lanes.length - 1
        if (!(error instanceof GivesWay) && (isLast || !(error instanceof NeedsTime))) throw error
        // In the last lane, it gets further each time.
        shareMs = isLast ? 2 * shareMs : lanes[++at]!.rule.shareMs
      }
    }
  }
}
