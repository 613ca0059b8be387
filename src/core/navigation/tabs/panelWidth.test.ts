/*
 * Works through the arithmetic of the split with plain numbers, mostly for a total of 1000 px,
 * where equal columns are 500 px and the default is 380 px.
 */
import { expect, test } from "vitest"
import {
  clampPanelWidth,
  dragPanelRatio,
  evenOrDefaultRatio,
  panelWidthBounds,
  storedPanelRatio,
} from "./panelWidth.ts"

test("the main area keeps its room as long as the panel has its own", () => {
  expect(panelWidthBounds(1000)).toEqual({ min: 300, max: 580 })
  expect(clampPanelWidth(900, 1000)).toBe(580)
  // Of 600 px the main area's 420 would leave only 180, so both bounds become 300 and each drag
  // ends at half.
  for (const width of [0, 200, 500]) expect(dragPanelRatio(width, 600, false).ratio).toBe(0.5)
})

// 470 is 30 px from the middle: too far to snap (16), too near to leave (36).
test.each([
  [490, false, 0.5, true],
  [484, false, 0.5, true],
  [470, false, 0.47, false],
  [470, true, 0.5, true],
  [460, true, 0.46, false],
])("a drag to %i px of 1000, snapped before: %s", (width, wasSnapped, ratio, snapped) => {
  expect(dragPanelRatio(width, 1000, wasSnapped)).toEqual({ ratio, snapped })
})

test("a double click goes to equal columns and back to the default width", () => {
  expect(evenOrDefaultRatio(0.3, 1000)).toBe(0.5)
  expect(evenOrDefaultRatio(0.5, 1000)).toBe(0.38)
  expect(evenOrDefaultRatio(0.38, 1000)).toBe(0.5)
})

test.each([
  [{ ratio: 0.99, width: 500 }, 0.95],
  [{ width: 500 }, 0.5],
  [{ ratio: Number.NaN }, 0.38],
  [{ ratio: "0.4", width: null }, 0.38],
])("a stored width of %j", (stored, ratio) => {
  expect(storedPanelRatio(stored, 1000)).toBe(ratio)
})
