/*
 * Checks one three-way merge twice, once with another editor's changes in the row and once
 * without, where the device's values win.
 */
import { expect, test } from "vitest"
import { mergeProperties } from "./threeWayMerge.ts"

test("properties merge key by key, sets item by item, and other clashes are set aside", () => {
  // The device leaves `note` as it was, so its absence from `now` stands, while `old` is missing
  // from `next` and gets deleted.
  const then = { tags: ["a"], due: "1", old: true, note: "n" }
  const now = { tags: ["a", "b"], due: "2", old: true, mergeCandidate: "x" }
  const next = { tags: ["a", "c"], due: "3", size: 4, note: "n" }
  expect(mergeProperties(then, now, next, () => true)).toEqual({
    merged: { tags: ["a", "c", "b"], due: "2", size: 4, mergeCandidate: "x" },
    clashes: { due: "3" },
  })
  // Nobody else changed the row: what differs is the server's own doing.
  expect(mergeProperties(then, now, next, () => false)).toEqual({
    merged: { tags: ["a", "c"], due: "3", size: 4, mergeCandidate: "x" },
    clashes: {},
  })
})
