/*
 * Checks first places with fixed and with real chance: a fixed 0.5 cancels the spread and allows
 * an exact result, while real random numbers are only held to bounds.
 */
import { expect, test } from "vitest"
import { hasOutliers, liftTo3D, placeNewNodes, placeNewNodes3D } from "./nodePlacement.ts"

test("new notes begin beside their neighbours, or around the others", () => {
  const [near] = placeNewNodes(
    [
      [
        { x: 100, y: 0 },
        { x: 300, y: 40 },
      ],
    ],
    500,
    () => 0.5,
  )
  expect(near).toEqual({ x: 200, y: 20 })
  for (let i = 0; i < 50; i++) {
    const [alone] = placeNewNodes([[]], 0)
    // For one note the room is 3600, so around a radius of 0 the farthest place is the square root
    // of 3600 / π, about 33.85.
    expect(Math.hypot(alone!.x, alone!.y)).toBeLessThan(33.9)
    const [deep] = placeNewNodes3D([[]], 1000)
    expect(Math.hypot(deep!.x, deep!.y, deep!.z)).toBeGreaterThanOrEqual(999.9)
  }
})

test("a flat layout becomes a ball and keeps its outline", () => {
  const positions = new Map([
    ["rim", { x: 300, y: 400 }],
    ["centre", { x: 0, y: 0 }],
    ["lost", { x: 2e6, y: 0 }],
  ])
  const lifted = liftTo3D(positions)
  expect(lifted.get("rim")).toMatchObject({ x: 300, y: -400 })
  expect(lifted.get("rim")!.z).toBeCloseTo(0)
  expect(Math.abs(lifted.get("centre")!.z)).toBeLessThanOrEqual(500)
  expect(liftTo3D(positions)).toEqual(lifted)
  expect(hasOutliers(positions)).toBe(true)
  const many = Array.from({ length: 99 }, (_, i) => [`${i}`, { x: i, y: 0 }] as const)
  // One lost note of 100 is exactly 1%, and only more than that counts.
  expect(hasOutliers(new Map([...many, ["lost", { x: 2e6, y: 0 }]]))).toBe(false)
})
