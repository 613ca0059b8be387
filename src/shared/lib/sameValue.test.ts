/*
 * Checks three-way merges of plain values, lists and records, with the default winner, the value
 * to be stored.
 */
import { expect, test } from "vitest"
import { mergeValue } from "./sameValue.ts"

// The columns are the old value, the stored one, the one to be stored and the result. In the
// removals row, "a" is gone from the stored list and "c" from the new one, both otherwise
// unchanged, so only "b" remains.
test.each([
  ["only the device changed it", 1, 1, 2, 2],
  ["only the others changed it", 1, 2, 1, 2],
  ["both: the device's value", 1, 2, 3, 3],
  ["additions of both sides", ["a"], ["a", "b"], ["c", "a"], ["c", "a", "b"]],
  ["removals of both sides", ["a", "b", "c"], ["b", "c"], ["a", "b"], ["b"]],
  ["lists without a start", undefined, ["a"], ["b"], ["b", "a"]],
  ["numbers can't be told apart", [1, 1], [1, 2], [2, 1], [2, 1]],
  ["a key removed here and changed there stays", { a: 1 }, { a: 2 }, {}, { a: 2 }],
  ["keys of a record", { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, c: 3 }, { a: 2, c: 3 }],
  [
    "records in a list, by id",
    [{ id: "x", name: "X" }],
    [{ id: "x", name: "X2" }, { id: "y" }],
    [{ id: "x", name: "X", color: "red" }],
    [{ id: "x", name: "X2", color: "red" }, { id: "y" }],
  ],
  [
    "an item removed there and edited here stays",
    [{ id: "x", name: "X" }],
    [],
    [{ id: "x", name: "X!" }],
    [{ id: "x", name: "X!" }],
  ],
])("merges values: %s", (_, then, now, next, merged) => {
  expect(mergeValue(then, now, next)).toEqual(merged)
})
