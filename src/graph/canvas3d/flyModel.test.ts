/*
 * Checks the motion of a flight against numbers worked out by hand, without a camera or a browser.
 * Held keys are simulated by feeding the result of one small step into the next, from a shared
 * motionless state and at a cruise speed of 100. Wheel pushes, density speeds and planned flights
 * are tested as plain calls on plain values. Angles are written in degrees and converted to
 * radians on the way in.
 */
import { expect, test } from "vitest"
import {
  anglesOf,
  atRest,
  densitySpeed,
  type FlyState,
  flightAt,
  flightDuration,
  flyIntent,
  flyStep,
  forwardOf,
  kthNearestDistance,
  lengthOf,
  lookBy,
  planFlight,
  rightOf,
  type Vector3,
  wheelThrust,
  wrapAngle,
} from "./flyModel.ts"

const still: FlyState = { position: [0, 0, 0], velocity: [0, 0, 0], turn: [0, 0], yaw: 0, pitch: 0 }
const degrees = Math.PI / 180
const steepest = 85 * degrees
/**
 * Turns the numbers into matchers, so that `toEqual` can compare whole vectors despite rounding.
 */
const near = (numbers: readonly number[], digits = 6) =>
  numbers.map(number => expect.closeTo(number, digits))

const hold = (keys: string, seconds: number, from = still): FlyState => {
  const intent = flyIntent(new Set(keys.split(" ")))
  let state = from
  // Steps of 0.01 s stay below the longest step the model accepts, so no simulated time is cut
  // off: 0.15 s are 15 full steps.
  for (let i = 0; i < Math.round(seconds * 100); i++) state = flyStep(state, intent, 0.01, 100)
  return state
}

test("one looks where the angles say", () => {
  const cases: [Vector3, number, number][] = [
    [[0, 0, -1], 0, 0],
    [[-1, 0, 0], 90, 0],
    [[1, 0, 0], -90, 0],
    [[0, 1, -1], 0, 45],
  ]
  for (const [direction, yaw, pitch] of cases) {
    const angles = anglesOf(direction)
    expect([angles.yaw, angles.pitch]).toEqual(near([yaw * degrees, pitch * degrees]))
    const length = lengthOf(direction)
    expect(forwardOf(angles.yaw, angles.pitch)).toEqual(near(direction.map(part => part / length)))
  }
  // Without a level part there is no yaw to find, so it is 0. Straight up, the pitch stops at 85
  // degrees instead of 90.
  expect(anglesOf([0, 0, 0])).toEqual({ yaw: 0, pitch: 0 })
  expect(anglesOf([0, 9, 0]).pitch).toBeCloseTo(steepest)
  expect(rightOf(90 * degrees)).toEqual(near([0, 0, -1]))
  // The range includes -180 but not 180, which is why 540 comes out as -180.
  expect([190, -190, 540, -10].map(angle => wrapAngle(angle * degrees) / degrees)).toEqual(
    near([-170, 170, -180, -10]),
  )
})

// Thrust closes a share of 1 - 1/e of the gap in 0.15 s, hence 63.2 of 100. W and D together would
// be √2 long and are shortened to 1, while opposite keys cancel out.
test.each<[keys: string, seconds: number, speed: number]>([
  ["KeyW", 0.15, 63.2],
  ["KeyW", 3, 100],
  ["KeyW KeyD", 3, 100],
  ["KeyW KeyS", 3, 0],
  ["Space ShiftLeft ShiftRight", 3, 0],
  ["KeyW AltLeft", 3, 300],
])("%s held for %f s reaches a speed of %f", (keys, seconds, speed) => {
  expect(lengthOf(hold(keys, seconds).velocity)).toBeCloseTo(speed, 0)
})

test("keys move along the view, sideways and straight up", () => {
  const up = { ...still, pitch: 30 * degrees }
  const direction = (keys: string) => hold(keys, 3, up).velocity.map(part => part / 100)
  expect(direction("KeyW")).toEqual(near([0, 0.5, -Math.cos(30 * degrees)], 3))
  // Sideways and upward thrust ignore the pitch of 30 degrees; only W follows it.
  expect(direction("KeyA")).toEqual(near([-1, 0, 0], 3))
  expect(direction("Space")).toEqual(near([0, 1, 0], 3))
})

test("all keys released, one comes to rest", () => {
  const state = hold("KeyW ArrowLeft", 1)
  expect(state.yaw).toBeGreaterThan(80 * degrees)
  // After 0.5 s of coasting about 6 of the 100 units per second are left. Below 0.1 the velocity
  // is set to exactly 0, which `atRest` needs for its exact comparison.
  expect(atRest(hold("", 0.5, state))).toBe(false)
  expect(atRest(hold("", 2, state))).toBe(true)
})

test("nobody turns over backwards, and a long pause is a short step", () => {
  expect(hold("ArrowUp", 5).pitch).toBeCloseTo(steepest)
  expect(lookBy(still, 100, 5000)).toMatchObject({ yaw: -0.25, pitch: -steepest })
  const intent = flyIntent(new Set(["KeyW"]))
  expect(flyStep(still, intent, 60, 100)).toEqual(flyStep(still, intent, 0.1, 100))
})

test("the wheel pushes along the view, a pinch lifts, and both have an end", () => {
  const wheel = { deltaX: 0, deltaY: 0, deltaMode: 0, ctrlKey: false }
  const speedBy = (event: Partial<typeof wheel>) =>
    wheelThrust(still, { ...wheel, ...event }, 100).velocity
  expect(speedBy({ deltaY: -10 })).toEqual(near([0, 0, -20]))
  expect(speedBy({ deltaX: 1, deltaMode: 1 })).toEqual(near([32, 0, 0]))
  expect(speedBy({ deltaY: -10, ctrlKey: true })).toEqual(near([0, 80, 0]))
  // Three pages would give 3 * 800 * 100 * 0.02 = 4800, but the wheel stops at six times the
  // cruise speed.
  expect(speedBy({ deltaY: 3, deltaMode: 2 })).toEqual(near([0, 0, 600]))
})

test("one flies slower where notes lie close together", () => {
  // Five points at distances 0, 3, 4, `NaN` and 1. The fourth never counts, so there is no fifth
  // nearest.
  const points = [0, 0, 0, 3, 0, 0, 0, 4, 0, Number.NaN, 0, 0, 0, 0, 1]
  const distances = [1, 2, 4, 5, 0].map(k => kthNearestDistance(points, 5, [0, 0, 0], k))
  expect(distances).toEqual([0, 1, 4, Infinity, Infinity])
  expect(kthNearestDistance(points, 2, [0, 0, 0], 2)).toBe(3)
  // Among 1000 notes in a radius of 400 the eighth is usually 80 away.
  const speeds = [80, 40, 1, 1000, Infinity].map(distance => densitySpeed(400, 1000, distance))
  expect(speeds).toEqual(near([100, 50, 15, 150, 100]))
  expect([densitySpeed(400, 8, 1), densitySpeed(0, 1000, Infinity)]).toEqual([100, 0.25])
})

test("a planned flight ends before its target and looks at it", () => {
  const plan = planFlight({ ...still, velocity: [9, 9, 9] }, [100, 0, 0], 10, 2)
  expect(flightAt(plan, 0).state).toEqual(still)
  expect(flightAt(plan, 1).state.position).toEqual(near([45, 0, 0]))
  const { state, done } = flightAt(plan, 2)
  expect(done).toBe(true)
  expect(state.position).toEqual(near([90, 0, 0]))
  expect(state.yaw).toBeCloseTo(-90 * degrees)
  // At the target itself there is no direction to it.
  expect(planFlight(still, [0, 0, 0], 10, 1).to.position).toEqual(near([0, 0, 10]))
  // The second way takes 0.6 + 400 / (4 * 100) = 1.6 s. The others meet the limits of 0.8 and 2.2
  // s, or have no speed to divide by.
  const times = [[0, 100] as const, [400, 100] as const, [9999, 100] as const, [1, 0] as const]
  expect(times.map(([way, speed]) => flightDuration(way, speed))).toEqual(
    near([0.8, 1.6, 2.2, 2.2]),
  )
})

test("a flight turns the shorter way", () => {
  const from = { ...still, yaw: 170 * degrees }
  const direction = forwardOf(-170 * degrees, 0)
  // The yaw differs by 340 degrees one way and by 20 the other, so halfway is 170 + 10.
  const plan = planFlight(from, direction, 0.5, 1)
  expect(flightAt(plan, 0.5).state.yaw).toBeCloseTo(180 * degrees)
})
