/*
 * Checks the number of beads, their wrap at a link's end and the trimming of lines.
 */
import { expect, test } from "vitest"
import { advanceBeads, makeBeads, trimSegment } from "./selectionMarks.ts"

test("beads run along all links, over and over", () => {
  expect([0, 10, 50].map(lines => makeBeads(lines).length)).toEqual([0, 80, 320])
  const beads = [{ line: 0, t: 0.95, speed: 0.2, radius: 2 }]
  advanceBeads(beads, 0.5)
  // 0.95 + 0.2 * 0.5 is 1.05, which wraps to 0.05.
  expect(beads[0]!.t).toBeCloseTo(0.05)
  expect(trimSegment(0, 0, 10, 20, 0, 10)).toBeNull()
  expect(trimSegment(0, 0, 10, 40, 0, 10)).toEqual([10, 0, 30, 0])
})
