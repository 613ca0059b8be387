/*
 * Checks the scroll step at both edges of a note, beyond them and between them.
 */
import { expect, test } from "vitest"
import { edgeScrollStep } from "./edgeScroll.ts"

// In a height of 90 the zone shrinks to 30, so 10 gives 28 × 20 / 30, rounded to 19.
test.each([
  [300, 600, 0],
  [56, 600, 0],
  [28, 600, -14],
  [-40, 600, -28],
  [590, 600, 23],
  [700, 600, 28],
  [10, 90, -19],
  [45, 90, 0],
])("a pointer at %i in a note %i high scrolls by %i", (y, height, step) => {
  expect(edgeScrollStep(y, 0, height)).toBe(step)
})
