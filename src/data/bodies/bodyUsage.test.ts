/*
 * Runs the usage counter on a fake clock with a fresh `localStorage` for each test, and checks
 * both the summary it reports and the record it leaves. The counter's own state lives in its
 * module and outlasts a test, so order matters: the first test starts it for "ann", and the later
 * cases rely on that user still being set.
 */
import type { SyncStreamStatus } from "@powersync/common"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { reporter } from "#shared/lib/reporter.ts"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import {
  bodyUsageOf,
  countBodyOpen,
  dropBodyUsage,
  flushBodyUsage,
  startBodyUsage,
  touchBodyUsage,
} from "./bodyUsage.ts"

const day = 86_400_000
const start = Date.parse("2024-05-01T10:00:00Z")
const key = "plenk-os:body-usage"

beforeEach(() => {
  vi.useFakeTimers({ now: start })
  vi.stubGlobal("localStorage", new MemoryStorage())
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const streams = ["old", "new", "template", "unseen"].map(id => ({
  subscription: {
    name: "object_body",
    parameters: { object_id: id },
    hasExplicitSubscription: true,
  },
})) as unknown as SyncStreamStatus[]

test("four days of use become one summary, and the counts begin anew", () => {
  const timed = vi.spyOn(reporter, "timed")
  touchBodyUsage("old", false)
  touchBodyUsage("gone", false)
  vi.advanceTimersByTime(15_000)
  // Moves the clock without firing timers. The flush at 15 seconds has already set `since`, so the
  // report at 4 days and 30 seconds spans 96.004 hours, rounded to 96.
  vi.setSystemTime(start + 4 * day)
  // Last used four days ago, past the three-day limit, so this raises `stale` and `either`.
  countBodyOpen("cached", bodyUsageOf("old"))
  countBodyOpen("cached", bodyUsageOf("never used"))
  countBodyOpen("memory")
  dropBodyUsage("gone")
  touchBodyUsage("new", true)

  startBodyUsage({
    userId: "ann",
    client: "web",
    ready: () => true,
    streams: () => streams,
    isTemplate: id => id === "template",
  })
  vi.advanceTimersByTime(30_000)
  expect(timed.mock.calls.map(call => call[3])).toEqual([
    {
      subs_total: 4,
      subs_template: 1,
      subs_unknown: 1,
      subs_own: 1,
      subs_extra: 1,
      used_1d: 1,
      used_3d: 1,
      used_7d: 2,
      used_older: 0,
      window_hours: 96,
      opens_total: 3,
      opens_memory: 1,
      opens_cached: 2,
      opens_wait: 0,
      cached_stale_3d: 1,
      cached_beyond_200: 0,
      cached_either: 1,
      cached_unknown: 1,
      client: "web",
    },
  ])
  const { ids, n, since } = JSON.parse(localStorage.getItem(key)!)
  // "old" is kept because it is still subscribed, despite its age.
  expect(Object.keys(ids).sort()).toEqual(["new", "old"])
  expect([n.cached, since]).toEqual([0, start + 4 * day + 30_000])
})

// Unreadable text, a user other than "ann" and a `since` later than now each lead to a new record.
test.each([
  ["damaged", "{"],
  ["another user's", JSON.stringify({ v: 1, user: "bob", since: 5, ids: { theirs: [1, 5] } })],
  ["from the future", JSON.stringify({ v: 1, user: "ann", since: 9e15, ids: { x: [1, 5] } })],
])("a stored record that is %s is not continued", (_, text) => {
  localStorage.setItem(key, text)
  touchBodyUsage("mine", false)
  flushBodyUsage()
  expect(JSON.parse(localStorage.getItem(key)!)).toMatchObject({
    user: "ann",
    since: start,
    ids: { mine: [1, start / 1000] },
  })
  expect(Object.keys(JSON.parse(localStorage.getItem(key)!).ids)).toEqual(["mine"])
})
