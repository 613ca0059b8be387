/*
 * Checks placePopup and its two presets against positions worked out by hand for one viewport. The
 * table runs the vertical rules with plain anchors, and the later tests cover the horizontal clamp
 * and the presets' own gaps and needs.
 */
import { expect, test } from "vitest"
import { type PopupPlacement, placeListBelow, placeMenuAtAnchor, placePopup } from "./placePopup.ts"

const view = { width: 1024, height: 700 }
const clampX = { width: 320, margin: 8 }
/**
 * Room below is 700 minus the anchor's bottom. An anchor from 480 to 500 leaves 200, less than
 * 308, and 480 above is enough, so bottom is 700 - 480 + 4 = 224.
 */
const flip = { kind: "flip", gap: 4, need: 308, above: "fits" } as const
/**
 * Gap and margin both reduce the room: a bottom of 438 leaves 700 - 438 - 4 - 8 = 250. That
 * reaches 240, so the popup stays below despite 408 above.
 */
const roomier = {
  kind: "roomier",
  gap: 4,
  margin: 8,
  roomy: 240,
  minHeight: 120,
  viewTop: 0,
  viewBottom: 700,
} as const

test.each<[string, number, number, PopupPlacement, object]>([
  ["above where it fits", 480, 500, { vertical: flip }, { bottom: 224 }],
  ["below where it fits nowhere", 300, 500, { vertical: flip }, { top: 504 }],
  ["exactly enough room", 380, 392, { vertical: flip }, { top: 396 }],
  [
    "exactly enough counted as short",
    380,
    392,
    { vertical: { ...flip, shortAtEqual: true } },
    { bottom: 324 },
  ],
  ["enough room below", 420, 438, { vertical: roomier }, { top: 442, maxHeight: 250 }],
  ["more room above", 412, 588, { vertical: roomier }, { bottom: 292, maxHeight: 400 }],
  ["never too low", 62, 628, { vertical: roomier }, { top: 632, maxHeight: 120 }],
  [
    "held inside a band",
    300,
    300,
    { vertical: { kind: "fixed", offset: 24, clamp: [8, 272] } },
    { top: 272 },
  ],
])("%s", (_, top, bottom, placement, expected) => {
  expect(placePopup({ x: 20, top, bottom }, view, placement)).toEqual({ left: 20, ...expected })
})

test("popups stay between the margins, the left one first", () => {
  const left = (width: number) =>
    placePopup({ x: 1000, top: 0, bottom: 0 }, { width, height: 700 }, { clampX, vertical: flip })
      .left
  // The right limit is 1024 - 320 - 8 = 696. At width 300 it would be -28, so the left margin of 8
  // wins.
  expect([left(1024), left(300)]).toEqual([696, 8])
})

test("menus go above for more room, lists only where they fit", () => {
  const anchor = { x: 20, left: 20, top: 380, bottom: 400 }
  expect(placeMenuAtAnchor(anchor, view, { width: 200, maxHeight: 400 })).toEqual({
    left: 20,
    bottom: 326,
  })
  // Neither the 300 below nor the 380 above holds 400, so the list stays below.
  expect(placeListBelow(anchor, view, 200, 400)).toEqual({ left: 20, top: 404 })
})
