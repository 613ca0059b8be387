/*
 * Checks the order of types in the sidebar and which of them are visible, using plain ids and no
 * rendering.
 */
import { expect, test } from "vitest"
import { sidebarTypeOrder, sidebarTypesShown } from "./TypeSection.tsx"

const types = ["a", "b", "c", "d", "e", "f"]

test("pinned classes come first, then the fullest, and the one in view is never hidden", () => {
  const counts = new Map([
    ["b", 1],
    ["e", 9],
    ["f", 1],
  ])
  // "gone" is pinned but not a known type, so it is dropped. "b" and "f" tie at 1 and keep their
  // given order, and "d" counts as 0.
  const ordered = sidebarTypeOrder(types, counts, ["c", "gone", "a"])
  expect(ordered).toEqual(["c", "a", "e", "b", "f", "d"])
  expect(sidebarTypesShown(ordered, false, null)).toEqual({
    shown: ["c", "a", "e", "b"],
    hidden: 2,
  })
  expect(sidebarTypesShown(ordered, false, "d").shown).toEqual(["c", "a", "e", "b", "d"])
  expect(sidebarTypesShown(ordered, true, "a")).toEqual({ shown: ordered, hidden: 0 })
})
