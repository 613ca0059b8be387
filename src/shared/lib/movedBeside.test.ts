/*
 * Checks dropping before and behind a target; an entry dropped on itself finds no target and keeps
 * the order.
 */
import { expect, test } from "vitest"
import { movedBeside } from "./movedBeside.ts"

test.each([
  ["a", "c", true, "bca"],
  ["a", "c", false, "bac"],
  ["c", "a", false, "cab"],
  ["a", "a", true, "abc"],
  ["x", "a", true, "abc"],
])("%s dropped at %s", (moved, target, after, order) => {
  expect(movedBeside(["a", "b", "c"], id => id, moved, target, after).join("")).toBe(order)
})
