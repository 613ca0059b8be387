/*
 * Checks the place of a toolbar near the window's edges, under a finger and beside a sidebar.
 */
import { expect, test } from "vitest"
import { placeToolbar } from "./formatToolbarStore.ts"

const size = { width: 400, height: 40 }
const room = { width: 1280, height: 800 }
const line = (y: number, x = 640) => ({ left: x - 40, x, y, bottom: y + 24 })

// Above: 300 - 8 - 40 = 252. For the touch at 760, below would be 824, past the limit of 752, so
// it is 712 - 56 = 656.
test.each([
  ["above the text", line(300), false, { left: 440, top: 252 }],
  ["below a text at the top of the window", line(30), false, { left: 440, top: 62 }],
  ["inside the window at its edge", line(300, 20), false, { left: 8, top: 252 }],
  ["below the handles of a finger's selection", line(300), true, { left: 440, top: 364 }],
  [
    "above the menu of the system for a text at the bottom",
    line(760),
    true,
    { left: 440, top: 656 },
  ],
] as const)("it stands %s", (_, anchor, isTouch, place) => {
  expect(placeToolbar(anchor, size, room, isTouch)).toEqual(place)
})

test("beside a sidebar it stays inside the page", () => {
  // Centred it would begin at 60; the page allows 240 + 8.
  const place = placeToolbar(line(300, 260), size, { ...room, left: 240 }, false)
  expect(place).toEqual({ left: 248, top: 252 })
})
