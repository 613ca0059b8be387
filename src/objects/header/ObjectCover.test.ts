import { expect, test } from "vitest"
import { coverRange, draggedCoverY } from "./ObjectCover.tsx"

const landscape = { width: 1000, height: 500 }

test.each([
  // band width, image, start, distance dragged, place afterwards
  [800, landscape, 50, -100, 100],
  [800, landscape, 50, 50, 25],
  [800, landscape, 10, 300, 0],
  // The height decides how large a wide picture is drawn; it has no way to go.
  [800, { width: 4000, height: 500 }, 50, -1, 100],
  // Size not known yet.
  [800, null, 50, -50, 75],
  [800, { width: 0, height: 0 }, 50, -50, 75],
])("in a band of %i px %j moves from %i by %i px to %i", (width, image, start, distance, end) => {
  expect(draggedCoverY(start, distance, coverRange(width, image))).toBe(end)
})
