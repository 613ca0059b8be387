/*
 * Checks with fixed slots, without a page, which index a held tab gets and how far its neighbours
 * move.
 */
import { expect, test } from "vitest"
import { insertedIndex, shiftsFor, sortedIndex } from "./tabGeometry.ts"

/** Three tabs, 100, 36 and 200 pixels wide. */
const slots = [
  { id: "a", left: 0, width: 100 },
  { id: "pinned", left: 102, width: 36 },
  { id: "c", left: 140, width: 200 },
]

// Each row holds x, the sorted index and the inserted index. The middles lie at 50, 120 and 240.
// At 60 the first tab is nearest, so sorting gives 0, but x is past its middle, so inserting gives
// 1.
test.each([
  [-50, 0, 0],
  [40, 0, 0],
  [60, 0, 1],
  [119, 1, 1],
  [230, 2, 2],
  [900, 2, 3],
])("a tab held at %i", (x, sorted, inserted) => {
  expect([sortedIndex(slots, x), insertedIndex(slots, x)]).toEqual([sorted, inserted])
})

test("the tabs between the old and the new place make room, the others stay", () => {
  expect([...shiftsFor(slots, 0, 2)]).toEqual([
    ["pinned", -102],
    ["c", -102],
  ])
  // Moving left pushes the passed tab right by the moved tab's width and the gap: 200 + 2 = 202.
  expect([...shiftsFor(slots, 2, 1)]).toEqual([["pinned", 202]])
  expect(insertedIndex([], 10)).toBe(0)
})
