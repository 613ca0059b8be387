import { expect, test } from "vitest"
import { coverRange, draggedCoverY } from "./ObjectCover.tsx"

const landscape = { width: 1000, height: 500 }

test.each([
  // The width of the band, the image, its place before, the dragged distance, and its place
  // afterwards
  [800, landscape, 50, -100, 100],
  [800, landscape, 50, 50, 25],
  [800, landscape, 10, 300, 0],
  // A wide picture is drawn as high as the band, where its place makes no difference.
  [800, { width: 4000, height: 500 }, 50, -1, 100],
  // The size of the image isn't known yet.
  [800, null, 50, -50, 75],
  [800, { width: 0, height: 0 }, 50, -50, 75],
])("in a band of %i px %j moves from %i by %i px to %i", (width, image, start, distance, end) => {
  expect(draggedCoverY(start, distance, coverRange(width, image))).toBe(end)
})
