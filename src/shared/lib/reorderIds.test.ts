/*
 * Drops entries of a three-letter list before and after others, onto themselves, and with an
 * unknown id.
 */
import { expect, test } from "vitest"
import { reorderIds } from "./reorderIds.ts"

test.each([
  ["a", "c", true, "bca"],
  ["a", "c", false, "bac"],
  ["c", "a", false, "cab"],
  ["a", "a", true, "abc"],
  ["x", "a", true, "abc"],
])("%s dropped at %s", (moved, target, after, order) => {
  expect(reorderIds(["a", "b", "c"], id => id, moved, target, after).join("")).toBe(order)
})
