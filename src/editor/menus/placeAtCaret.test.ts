/*
 * Checks the place of a list in windows of several sizes, with the browser's globals replaced by
 * plain values, since placeAtCaret reads them directly.
 */
import { expect, test, vi } from "vitest"
import { placeAtCaret } from "./placeAtCaret.ts"

// The numbers are window width, window height, keyboard height and top of the line. In the first
// case the line ends at 224, and a gap of 4 gives 228.
test.each([
  ["below a line in the upper half", 393, 852, 336, 200, { left: 65, top: 228 }],
  ["above one just over the keyboard", 393, 852, 336, 460, { left: 65, bottom: 396 }],
  ["beside the line of a phone on its side", 852, 393, 200, 90, { left: 169, top: 8 }],
  ["below a line of a computer", 1280, 800, 0, 400, { left: 65, top: 428 }],
])("a list stands %s", (_, innerWidth, innerHeight, keyboard, top, place) => {
  const visualViewport = { offsetTop: 0, height: innerHeight - keyboard }
  const getComputedStyle = () => ({ getPropertyValue: () => "" })
  const globals = { innerWidth, innerHeight, visualViewport, getComputedStyle, document: {} }
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value)
  expect(placeAtCaret({ x: 65, top, y: top + 24 }, 320)).toMatchObject(place)
  vi.unstubAllGlobals()
})
