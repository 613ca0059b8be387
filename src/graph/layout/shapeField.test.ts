/*
 * Checks the path reader on small paths and the brain outline, then the finished field against
 * known numbers. The field is probed far outside the grid and at its centre.
 */
import { expect, test } from "vitest"
import { brainOutlinePaths, buildBrainField } from "./layoutSession.ts"
import { buildShapeField, parsePathPolygons, shapeFieldForce } from "./shapeField.ts"

test("paths become polygons", () => {
  expect(parsePathPolygons("M0 0 10 0L10,10z")).toEqual([
    [
      [0, 0],
      [10, 0],
      [10, 10],
    ],
  ])
  const [curve = []] = parsePathPolygons("M0 0c0 5 5 10 10 10")
  // The start and eight curve steps make nine points.
  expect([curve.length, curve.at(-1)]).toEqual([9, [10, 10]])
  expect(brainOutlinePaths.map(path => parsePathPolygons(path)[0]!.length)).toEqual([297, 57, 27])
  expect(() => parsePathPolygons("M0 0H10")).toThrow("H")
  expect(() => buildShapeField([])).toThrow("外形是空的")
})

test("the brain's field holds nodes inside and draws the others back", () => {
  const field = buildBrainField()
  const { cols, rows, cell, x0, radius } = field
  expect([cols, rows, field.outside.filter(distance => distance === 0).length]).toEqual([
    189, 133, 6929,
  ])
  expect([cell, x0]).toEqual([expect.closeTo(0.0120133663, 9), expect.closeTo(-1.1405996922, 9)])
  expect([field.fx[0], field.fy[0]]).toEqual([
    expect.closeTo(0.602673, 5),
    expect.closeTo(0.437565, 5),
  ])
  const at = { x: 0, y: 0 }
  shapeFieldForce(field, 10, 0, at)
  // The plain force at distance 10 is 1/10. Outside the shape it is multiplied by (10 / radius)²,
  // which gives 10 / radius².
  expect(at.x).toBeCloseTo(-(10 / radius ** 2), 6)
  shapeFieldForce(field, 0, 0, at)
  expect(Math.hypot(at.x, at.y)).toBeLessThan(0.5)
})
