/*
 * Checks the sizes read from SVG markup with small hand-written tags.
 */
import { expect, test } from "vitest"
import { svgNaturalWidth, svgViewBoxSize } from "./svgSize.ts"

// 30pt is 30 × 4/3 = 40 pixels. A percentage gives no width, and neither does an SVG that isn't
// the first element.
test("a drawing says how wide it wants to be", () => {
  const cases: [string, number | undefined][] = [
    ['<svg width="100%" style="max-width: 300.6px;">', 301],
    ['\n<svg width="30pt" height="9pt">', 40],
    ["<svg width='30'>", 30],
    ['<svg width="100%">', undefined],
    ['<p><svg width="30">', undefined],
  ]
  for (const [svg, width] of cases) expect(svgNaturalWidth(svg)).toBe(width)
  expect(svgViewBoxSize('<svg viewBox="-7 -7 40.5,20">')).toEqual({ w: 40.5, h: 20 })
  expect(svgViewBoxSize('<svg viewBox="0 0 0 20">')).toBeNull()
})
