/*
 * Checks the motion of neighbours as plain number work: what depends on an id comes from its hash,
 * so fixed results can be expected, and the ring and springs are tried at their limits.
 */
import { expect, test } from "vitest"
import {
  nodeStiffness,
  ringPullOffset,
  ringRadius,
  springStep,
  unitHash,
  wobble,
} from "./neighbourMotion.ts"

test("a note moves the same way on every device", () => {
  expect(unitHash("a")).toBeCloseTo(0.8908105595, 9)
  expect(nodeStiffness("a")).toBeCloseTo(163.4486337, 6)
  const expected = [-1.46740965, -1.17066613, 0.85719045]
  expect(wobble("a", 1, 2.5, 3)).toEqual(expected.map(value => expect.closeTo(value, 7)))
})

test("neighbours gather in a ring that has room for them", () => {
  expect([0, 4, 9, 16].map(ringRadius)).toEqual([250, 250, 375, 500])
  expect(ringPullOffset([5, 5], [5, 5], 250)).toEqual([0, 0])
  const [x = 0] = ringPullOffset([0, 0], [5000, 0], 250)
  expect(5000 + x).toBeCloseTo(250, 3)
})

test("springs come to rest at their target", () => {
  const [position, velocity] = [[0], [0]]
  // One step gives a velocity of 0.04 * 110 * 0.01 = 0.044 and leaves a gap of about 0.0396. Both
  // are within 0.05, so the spring snaps to its end.
  expect(springStep(position, velocity, [0.04], 110, 0.01)).toBe(false)
  expect([position, velocity]).toEqual([[0.04], [0]])
  const far = [0]
  let steps = 0
  while (springStep(far, velocity, [100], 110, 1 / 60)) steps++
  expect(far).toEqual([100])
  expect(steps).toBeLessThan(150)
})
