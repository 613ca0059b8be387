/*
 * Each letter stands for one object id, so the order of a list reads as a word.
 */
import { expect, test } from "vitest"
import { reinsertFavorites } from "./favorites.ts"

// For "da", b goes right below a, giving "dab"; for "xb", b is already listed, so only a is added,
// at the top.
test.each([
  { current: "ad", before: "abcd", restored: "bc", expected: "abcd" },
  { current: "da", before: "abcd", restored: "b", expected: "dab" },
  { current: "bc", before: "abc", restored: "a", expected: "abc" },
  { current: "", before: "ab", restored: "ab", expected: "ab" },
  { current: "xb", before: "ab", restored: "ab", expected: "axb" },
])("restored favourites return to $expected", ({ current, before, restored, expected }) => {
  expect(reinsertFavorites([...current], [...before], [...restored]).join("")).toBe(expected)
})
