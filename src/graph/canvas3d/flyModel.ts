/**
 * The motion of a flight through the deep graph, step by step: thrust, gliding and turning. Positions
 * are in units of the graph with y upward, angles in radians, and times in seconds.
 */
import { clamp, clamp01 } from "#shared/lib/clamp.ts"
import { easeInOutCubic } from "../shared/morph.ts"

export type Vector3 = readonly [x: number, y: number, z: number]

export interface FlyState {
  readonly position: Vector3
  /** In units per second. */
  readonly velocity: Vector3
  /** The speeds of yaw and pitch. */
  readonly turn: readonly [yaw: number, pitch: number]
  /** At 0 the camera looks along -z. Larger angles turn it to the left. */
  readonly yaw: number
  readonly pitch: number
}

/** Where the user wants to go. Each part is -1, 0 or 1. */
interface FlyIntent {
  readonly forward: number
  readonly right: number
  readonly up: number
  readonly turnYaw: number
  readonly turnPitch: number
  readonly boost: boolean
}

const steepest = (85 * Math.PI) / 180
const longestStep = 0.1
const yawRate = Math.PI / 2
const pitchRate = Math.PI / 3
/** The seconds in which about two thirds of a change happen. */
const easing = { turn: 0.08, thrust: 0.15, coast: 0.18 }
const boostFactor = 3
/** Below these speeds the camera stands still: a share of the cruise speed, and radians per second. */
const rest = { speed: 0.001, turn: 0.0001 }

const add = (a: Vector3, b: Vector3, times = 1): Vector3 => [
  a[0] + b[0] * times,
  a[1] + b[1] * times,
  a[2] + b[2] * times,
]

/** The vector from one point to another. */
export const between = (from: Vector3, to: Vector3): Vector3 => add(to, from, -1)

const scaled = ([x, y, z]: Vector3, times: number): Vector3 => [x * times, y * times, z * times]

export const lengthOf = (vector: Vector3): number => Math.hypot(...vector)

const shortened = (vector: Vector3, most: number): Vector3 => {
  const length = lengthOf(vector)
  return length > most ? scaled(vector, most / length) : vector
}

// Directions

const clampPitch = (pitch: number): number => clamp(pitch, -steepest, steepest)

export const forwardOf = (yaw: number, pitch: number): Vector3 => [
  -Math.sin(yaw) * Math.cos(pitch),
  Math.sin(pitch),
  -Math.cos(yaw) * Math.cos(pitch),
]

/** The direction to the right, which is always level. */
export const rightOf = (yaw: number): Vector3 => [Math.cos(yaw), 0, -Math.sin(yaw)]

export const anglesOf = ([x, y, z]: Vector3): Pick<FlyState, "yaw" | "pitch"> => {
  const level = Math.hypot(x, z)
  return { yaw: level === 0 ? 0 : Math.atan2(-x, -z), pitch: clampPitch(Math.atan2(y, level)) }
}

/** The same angle between -π and π. */
export const wrapAngle = (angle: number): number => {
  const round = 2 * Math.PI
  return ((((angle + Math.PI) % round) + round) % round) - Math.PI
}

// Keys

/** The keys by their codes, so that they are at the same places on every keyboard. */
export const flyKeys: ReadonlySet<string> = new Set([
  "KeyW",
  "KeyS",
  "KeyD",
  "KeyA",
  "Space",
  "ShiftLeft",
  "ShiftRight",
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "ArrowDown",
  "AltLeft",
  "AltRight",
])

export const flyIntent = (held: ReadonlySet<string>): FlyIntent => {
  const any = (...codes: readonly string[]) => Number(codes.some(code => held.has(code)))
  return {
    forward: any("KeyW") - any("KeyS"),
    right: any("KeyD") - any("KeyA"),
    up: any("Space") - any("ShiftLeft", "ShiftRight"),
    turnYaw: any("ArrowLeft") - any("ArrowRight"),
    turnPitch: any("ArrowUp") - any("ArrowDown"),
    boost: any("AltLeft", "AltRight") > 0,
  }
}

// Flying freely

export const flyStep = (
  { position, velocity, turn, yaw: oldYaw, pitch: oldPitch }: FlyState,
  { forward, right, up, turnYaw, turnPitch, boost }: FlyIntent,
  seconds: number,
  cruiseSpeed: number,
): FlyState => {
  const step = clamp(seconds, 0, longestStep)
  const share = (time: number) => 1 - Math.exp(-step / time)

  const turned = share(easing.turn)
  let yawTurn = turn[0] + (turnYaw * yawRate - turn[0]) * turned
  let pitchTurn = turn[1] + (turnPitch * pitchRate - turn[1]) * turned
  const yaw = oldYaw + yawTurn * step
  const pitch = clampPitch(oldPitch + pitchTurn * step)
  const isTurning = turnYaw !== 0 || turnPitch !== 0
  if (!isTurning && Math.abs(yawTurn) < rest.turn && Math.abs(pitchTurn) < rest.turn) {
    yawTurn = pitchTurn = 0
  }

  const ahead = add(scaled(forwardOf(yaw, pitch), forward), rightOf(yaw), right)
  // Going in two directions at once is no faster than in one.
  const wish = shortened(add(ahead, [0, up, 0]), 1)
  const isThrusting = lengthOf(wish) > 0
  const wanted = scaled(wish, cruiseSpeed * (boost ? boostFactor : 1))
  const reached = share(isThrusting ? easing.thrust : easing.coast)
  const speed = add(velocity, between(velocity, wanted), reached)
  const stops = !isThrusting && lengthOf(speed) < rest.speed * cruiseSpeed
  return {
    position: add(position, speed, step),
    velocity: stops ? [0, 0, 0] : speed,
    turn: [yawTurn, pitchTurn],
    yaw,
    pitch,
  }
}

export const atRest = ({ velocity, turn }: FlyState): boolean =>
  [...velocity, ...turn].every(part => part === 0)

/** The size of one step of the wheel in pixels, by its `deltaMode`: pixels, lines or pages. */
const wheelUnits = [1, 16, 800]
const wheelGain = { along: 0.02, vertical: 0.08 }
const fastestByWheel = 6

/**
 * The wheel moves the camera ahead or back. A pinch, which browsers report as a
 * wheel with Ctrl, lifts it.
 */
export const wheelThrust = (
  state: FlyState,
  {
    deltaX,
    deltaY,
    deltaMode,
    ctrlKey,
  }: Pick<WheelEvent, "deltaX" | "deltaY" | "deltaMode" | "ctrlKey">,
  cruiseSpeed: number,
): FlyState => {
  const unit = (wheelUnits[deltaMode] ?? 1) * cruiseSpeed
  const push: Vector3 = ctrlKey
    ? [0, -deltaY * unit * wheelGain.vertical, 0]
    : scaled(
        add(scaled(forwardOf(state.yaw, state.pitch), -deltaY), rightOf(state.yaw), deltaX),
        unit * wheelGain.along,
      )
  return {
    ...state,
    velocity: shortened(add(state.velocity, push), fastestByWheel * cruiseSpeed),
  }
}

const lookSpeed = 0.0025

/** Turns the view by a move of the mouse, in pixels. */
export const lookBy = (state: FlyState, dx: number, dy: number): FlyState => ({
  ...state,
  yaw: state.yaw - dx * lookSpeed,
  pitch: clampPitch(state.pitch - dy * lookSpeed),
})

// Speed

/**
 * The distance to the k-th nearest point, or Infinity if there are fewer. `points`
 * holds three numbers for each.
 */
export const kthNearestDistance = (
  points: ArrayLike<number>,
  count: number,
  [x, y, z]: Vector3,
  k: number,
): number => {
  if (!Number.isInteger(k) || k < 1) return Infinity
  const nearest = new Float64Array(k).fill(Infinity)
  const end = 3 * Math.min(count, Math.floor(points.length / 3))
  for (let i = 0; i < end; i += 3) {
    const distance = (points[i]! - x) ** 2 + (points[i + 1]! - y) ** 2 + (points[i + 2]! - z) ** 2
    // Written like this, the condition also skips `NaN`.
    if (!(distance < nearest[k - 1]!)) continue
    let place = k - 1
    for (; place > 0 && nearest[place - 1]! > distance; place--) {
      nearest[place] = nearest[place - 1]!
    }
    nearest[place] = distance
  }
  return Math.sqrt(nearest[k - 1]!)
}

/** The speed depends on the distance to this many of the nearest notes. */
export const densityNeighbours = 8

/** Flying is slower where notes are close together, and faster where there are few. */
export const densitySpeed = (
  graphRadius: number,
  count: number,
  neighbourDistance: number,
): number => {
  const radius = graphRadius > 0 ? graphRadius : 1
  const base = radius / 4
  if (count <= densityNeighbours || !Number.isFinite(neighbourDistance)) return base
  const usual = radius * Math.cbrt(densityNeighbours / count)
  return base * clamp(neighbourDistance / usual, 0.15, 1.5)
}

// Flying to a place

export interface PlannedFlight {
  readonly from: FlyState
  readonly to: Pick<FlyState, "position" | "yaw" | "pitch">
  readonly duration: number
}

/**
 * Plans a flight that ends at this distance from the target and looks at it. Without a
 * distance, it ends at the target.
 */
export const planFlight = (
  from: FlyState,
  target: Vector3,
  standOff: number,
  duration: number,
): PlannedFlight => {
  const flight = { from, duration: Math.max(0.01, duration) }
  if (standOff <= 0) {
    return { ...flight, to: { position: target, yaw: from.yaw, pitch: from.pitch } }
  }
  const way = between(from.position, target)
  const distance = lengthOf(way)
  const direction = distance < 1e-6 ? forwardOf(from.yaw, from.pitch) : scaled(way, 1 / distance)
  return {
    ...flight,
    to: { position: add(target, direction, -standOff), ...anglesOf(direction) },
  }
}

export const flightAt = (
  { from, to, duration }: PlannedFlight,
  seconds: number,
): { readonly state: FlyState; readonly done: boolean } => {
  const still = { velocity: [0, 0, 0], turn: [0, 0] } as const
  if (seconds >= duration) return { state: { ...to, ...still }, done: true }
  const share = easeInOutCubic(clamp01(seconds / duration))
  return {
    state: {
      ...still,
      position: add(from.position, between(from.position, to.position), share),
      // Turns the shorter way round.
      yaw: from.yaw + wrapAngle(to.yaw - from.yaw) * share,
      pitch: clampPitch(from.pitch + (to.pitch - from.pitch) * share),
    },
    done: false,
  }
}

export const flightDuration = (distance: number, cruiseSpeed: number): number =>
  cruiseSpeed <= 0 ? 2.2 : clamp(0.6 + distance / (4 * cruiseSpeed), 0.8, 2.2)
