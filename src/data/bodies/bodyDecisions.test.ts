/*
 * Feeds the decisions about followed bodies with plain values, so that no device or server is
 * needed. Eviction gets generated ids, the churn guard a series of invented times, and loading a
 * few small fakes. `churnGuard` returns a new record each time, which the helper passes on from
 * call to call; a second run can thus go on from the record in which the first one ended.
 */
import { expect, test } from "vitest"
import {
  bodySettled,
  type Churn,
  churnGuard,
  evictionPlan,
  isFrozen,
  loadBodyRows,
  noChurn,
} from "./bodyDecisions.ts"

const ids = (name: string, count: number) => Array.from({ length: count }, (_, i) => `${name}${i}`)

test.each<
  [string, { carried?: number; used?: number; shown?: string[]; loaded?: string[] }, string]
>([
  ["nothing up to the target", { carried: 200, used: 250 }, ""],
  ["carried ones first, in their order", { carried: 100, used: 353 }, "c0 c1 c2"],
  ["then those used longest ago", { carried: 1, used: 452 }, "c0 u0 u1"],
  ["never what is on screen", { carried: 2, used: 451, shown: ["c0", "u0"] }, "c1 u1 u2"],
  ["loaded notes last", { used: 453, loaded: ids("u", 451) }, "u451 u452 u0"],
])("eviction takes %s", (_, { carried = 0, used = 0, shown = [], loaded = [] }, expected) => {
  // The target is 450, so the totals of 453 each ask for three bodies. With 1 carried and 452
  // used, `c0` goes first and `u0` and `u1` make up the rest.
  const plan = evictionPlan({
    carried: ids("c", carried),
    // The newest comes first, so that the order of the map isn't the order of use.
    used: ids("u", used)
      .map((id, at) => [id, { lastUsed: at }] as const)
      .reverse(),
    isShown: id => shown.includes(id),
    isLoaded: id => loaded.includes(id),
  })
  expect([...plan.carried, ...plan.used].join(" ")).toBe(expected)
})

const minute = 60_000

/** Adds a new body every `everyMs` until the guard trips. Returns the number of bodies. */
const followUntilFrozen = (
  churn: Churn,
  everyMs: number,
  kind: { extra?: boolean; again?: boolean },
) => {
  // While frozen the guard returns its record unchanged, so a second run has to start where the
  // freeze ends.
  const start = Math.max(churn.frozenUntil, minute)
  for (let count = 1; count <= 5000; count++) {
    const at = start + count * everyMs
    churn = churnGuard(churn, { at, extra: false, again: false, ...kind })
    if (isFrozen(churn, at)) return { count, at, churn }
  }
  return null
}

// At 250 ms four bodies share a second and only new seconds count, so the 301st second begins with
// body 1200. At 2000 ms the window of ten minutes never holds more than 300 seconds, which is
// still allowed.
test.each<[string, number, object, number | null]>([
  ["in 301 seconds of ten minutes", 1000, {}, 301],
  ["many in each second", 250, {}, 1200],
  ["slowly enough for ever", 2000, {}, null],
  ["for reads of the application's own", 1000, { extra: true }, null],
  ["61 that had just been released", 100, { again: true }, 61],
])("following bodies %s", (_, everyMs, kind, expected) => {
  expect(followUntilFrozen(noChurn, everyMs, kind)?.count ?? null).toBe(expected)
})

test("the first freeze ends after ten minutes, the second never", () => {
  const first = followUntilFrozen(noChurn, 1000, {})!
  expect(isFrozen(first.churn, first.at + 10 * minute - 1)).toBe(true)
  expect(isFrozen(first.churn, first.at + 10 * minute)).toBe(false)
  const second = followUntilFrozen(first.churn, 1000, {})!
  // The first excess emptied the lists, so the full allowance is there again.
  expect(second.count).toBe(301)
  expect(isFrozen(second.churn, Number.MAX_SAFE_INTEGER)).toBe(true)
})

test.each([
  { device: "has the rows", before: 1, arrives: false, after: 1, made: false, unknown: false },
  { device: "gets the rows", before: 0, arrives: true, after: 1, made: false, unknown: false },
  { device: "learns it is empty", before: 0, arrives: true, after: 0, made: false, unknown: false },
  { device: "cannot know", before: 0, arrives: false, after: 0, made: false, unknown: true },
  { device: "made it itself", before: 0, arrives: false, after: 0, made: true, unknown: false },
  { device: "gets them late", before: 0, arrives: false, after: 1, made: false, unknown: false },
])("a body that the device $device", async ({ before, arrives, after, made, unknown }) => {
  // Each read takes the next number. If the first finds rows, the second number stays unused.
  const reads = [before, after]
  const readRows = async () => Array.from({ length: reads.shift()! }, () => "row")
  const arrival = async () => arrives
  const wasMade = async () => made
  expect(await loadBodyRows(readRows, arrival, wasMade)).toEqual({
    rows: before + after > 0 ? ["row"] : [],
    bodyUnknown: unknown,
  })
  // Rows play no part here: a device that "gets them late" has some, but does not count as
  // settled.
  expect(await bodySettled(arrival, wasMade)).toBe(arrives || made)
})
