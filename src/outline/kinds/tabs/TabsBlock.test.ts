// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { dropIndexAt, indexAfterDrop } from "./TabsBlock.tsx"

// With a width of 100 the middle is 50. In the first case 90 means gap 3, which becomes 2 once tab
// 0 has left.
test.each([
  ["the first tab onto the right half of the third one", 0, 2, 90, 2],
  ["the first tab onto the left half of the second one", 0, 1, 10, 0],
  ["the third tab onto the left half of the first one", 2, 0, 10, 0],
])("%s", (_what, dragged, over, x, index) => {
  const drop = dropIndexAt(x, { left: 0, width: 100 }, over)
  expect(indexAfterDrop(drop, dragged)).toBe(index)
})
