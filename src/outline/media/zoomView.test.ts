/*
 * Checks the zoom arithmetic against numbers worked out by hand, including the scale limits of 0.1
 * and 8, and the reading of a drawing's size.
 */
import { expect, test } from "vitest"
import { centeredView, dragView, fitView, svgViewBoxSize, zoomAbout } from "./zoomView.ts"

const viewport = { w: 1000, h: 600 }

test("a picture is fitted into the viewport and stays within the limits", () => {
  // The width decides: (1000 - 48) / 1904 = 0.5, while the height would allow 5.52. The 50 pixels
  // of scaled height then leave (600 - 50) / 2 = 275 above.
  expect(fitView(viewport, { w: 1904, h: 100 })).toEqual({ scale: 0.5, x: 24, y: 275 })
  expect(fitView(viewport, { w: 100, h: 100 }, 24, 1)).toEqual({ scale: 1, x: 450, y: 250 })
  expect(fitView(viewport, { w: 0, h: 0 })).toEqual({ scale: 1, x: 0, y: 0 })
  // The padding exceeds the viewport, so the scale comes out as (40 - 48) / 100 = -0.08 and is
  // raised to the lower limit.
  expect(fitView({ w: 40, h: 40 }, { w: 100, h: 100 }).scale).toBe(0.1)
})

test("zooming keeps the point under the pointer, also at the limits", () => {
  const view = centeredView(viewport, { w: 200, h: 100 }, 7)
  // 7 × 1.25 = 8.75 is cut to 8, so the point stays put only if the shift uses the real ratio 8 /
  // 7 and not 1.25.
  const zoomed = zoomAbout(view, 1.25, 300, 200)
  expect(zoomed.scale).toBe(8)
  const contentAt = ({ scale, x, y }: typeof view) => [(300 - x) / scale, (200 - y) / scale]
  const [before, after] = [contentAt(view), contentAt(zoomed)]
  expect(after[0]).toBeCloseTo(before[0]!)
  expect(after[1]).toBeCloseTo(before[1]!)
})

test("one finger moves the picture, two zoom it about the point between them", () => {
  const view = { scale: 1, x: 10, y: 20 }
  expect(dragView(view, [{ x: 5, y: 5 }], [{ x: 8, y: 1 }])).toEqual({ scale: 1, x: 13, y: 16 })
  const from = [
    { x: 0, y: 100 },
    { x: 100, y: 100 },
  ]
  const to = [
    { x: -50, y: 100 },
    { x: 150, y: 100 },
  ]
  // The span grows from 100 to 200, which doubles the scale about (50, 100): x = 50 - 40 × 2 = -30
  // and y = 100 - 80 × 2 = -60. The middle does not move, so nothing is added.
  expect(dragView(view, from, to)).toEqual({ scale: 2, x: -30, y: -60 })
})

test("a drawing's size is read from its first tag", () => {
  // The inner tag has a valid size of 1 by 1, so a null below shows that it is not used in place
  // of the first tag.
  const size = (attributes: string) =>
    svgViewBoxSize(`<?xml?><svg ${attributes}><svg viewBox="0 0 1 1">`)
  expect(size(`width="9" viewBox="0 0 30.5 20"`)).toEqual({ w: 30.5, h: 20 })
  expect(size(`viewBox='-5,-5, 30, 20'`)).toEqual({ w: 30, h: 20 })
  expect(size(`viewBox="0 0 0 20"`)).toBeNull()
  expect(size(`viewBox="a b c d"`)).toBeNull()
  expect(size("")).toBeNull()
})
