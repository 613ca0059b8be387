/*
 * Checks the order, grouping and filtering of backlinks and the choice of a tab, all with plain
 * data and without drawing anything. Small helpers build the entries and reduce each result to
 * short strings or ids, so that an expectation shows the whole order at once.
 */
import { expect, test } from "vitest"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { BlockHit } from "#shared/objectDisplay/ClampedHit.tsx"
import {
  type BacklinkEntry,
  backlinkEntries,
  countBacklinksByClass,
  groupBacklinks,
} from "./backlinkEntries.ts"
import { pickBacklinkTab } from "./backlinkTabs.ts"

/**
 * The title equals the id, so sorting by title here means sorting by id.
 */
const entry = (sourceId: string, classId: string, lastUpdated: number): BacklinkEntry => ({
  hit: { block: {} } as NonNullable<BacklinkEntry["hit"]>,
  sourceId,
  classId,
  title: sourceId,
  lastUpdated,
})

test("links are grouped by their notes, sorted, and filtered by types that still occur", () => {
  const entries = [
    entry("b", "idea", 1),
    entry("a", "page", 3),
    entry("b", "idea", 5),
    entry("c", "idea", 2),
  ]
  // Writes each group as its id and its number of entries, such as b2.
  const order = (...args: [sort: "recent" | "oldest" | "title", ...filter: string[]]) => {
    const [sort, ...filter] = args
    return groupBacklinks(entries, sort, "en", new Set(filter))
      .map(([id, items]) => id + items.length)
      .join(" ")
  }
  // By time the entries are b5, a3, c2, b1. A group stands where its first entry does, so b leads
  // here, and also for "oldest", where b1 comes first.
  expect(order("recent")).toBe("b2 a1 c1")
  expect(order("oldest")).toBe("b2 c1 a1")
  expect(order("title", "idea")).toBe("b2 c1")
  // No entry has this class, so the filter is ignored.
  expect(order("title", "gone")).toBe("a1 b2 c1")
  expect(countBacklinksByClass(entries)).toEqual([
    ["idea", 3],
    ["page", 1],
  ])
})

test("notes whose texts are fetched keep their places in the list", () => {
  const note = (id: string, lastUpdated: number) =>
    ({ id, title: id, objectClassId: "page", lastUpdated }) as ObjectRecord
  // The notes b and c share a time, so their ids decide.
  const objects = new Map([note("a", 9), note("b", 5), note("c", 5)].map(each => [each.id, each]))
  // Imported lines have the time of the import.
  const hit = (objectId: string) => ({ objectId, block: { lastUpdated: 10 } }) as BlockHit
  const order = (fetched: readonly string[]) => {
    // Listed backwards, so the expected order can't simply come from the input.
    const absent = ["c", "b", "a"].filter(id => !fetched.includes(id)).map(id => ({ id, n: 1 }))
    const entries = backlinkEntries([], { hits: fetched.map(hit), absent }, objects)
    return groupBacklinks(entries, "recent", "en", new Set()).map(([id]) => id)
  }
  for (const fetched of [[], ["a"], ["c", "a"], ["c", "b", "a"]]) {
    expect(order(fetched)).toEqual(["a", "b", "c"])
  }
})

test("an empty tab gives way to the first that has something", () => {
  const counts = { tasks: 0, period: 0, backlinks: 0, mentions: 2, children: 0, day: 1 }
  // In the order of the tabs, mentions come before day.
  expect(pickBacklinkTab("tasks", counts)).toBe("mentions")
  expect(pickBacklinkTab("day", counts)).toBe("day")
  expect(pickBacklinkTab("tasks", { ...counts, mentions: 0, day: 0 })).toBeNull()
})
