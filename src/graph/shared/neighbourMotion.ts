/** How the neighbours of a selected note gather in a ring around it, and float there. */
import { hashStart, hashText } from "#shared/lib/hashText.ts"
import type { Vector } from "./sceneGraph.ts"

/** A number from 0 to 1 that is always the same for an id. */
export const unitHash = (id: string): number => hashText(id) / 2 ** 32

export const ringRadius = (neighbours: number): number =>
  250 * Math.sqrt(Math.max(4, neighbours) / 4)

/** Moves distant neighbours to just inside the ring, and near ones hardly at all. */
export const ringPullOffset = (
  anchor: ArrayLike<number>,
  node: ArrayLike<number>,
  ring: number,
): Vector => {
  const way = Array.from(node, (place, axis) => place - anchor[axis]!)
  const distance = Math.hypot(...way)
  if (distance < 1e-6) return way.map(() => 0)
  const factor = (ring * (1 - Math.exp(-distance / ring)) - distance) / distance
  return way.map(part => part * factor)
}

/** The strength of a node's spring. They differ, so that neighbours arrive one after the other. */
export const nodeStiffness = (id: string): number => 110 + 60 * unitHash(id)

const damping = 13
const settled = 0.05

/** Moves `position` towards its target. Returns whether it is still moving. */
export const springStep = (
  position: Vector,
  velocity: Vector,
  target: readonly number[],
  stiffness: number,
  seconds: number,
): boolean => {
  let isMoving = false
  for (let axis = 0; axis < position.length; axis++) {
    const end = target[axis]!
    velocity[axis]! += ((end - position[axis]!) * stiffness - damping * velocity[axis]!) * seconds
    position[axis]! += velocity[axis]! * seconds
    if (Math.abs(end - position[axis]!) <= settled && Math.abs(velocity[axis]!) <= settled) {
      position[axis] = end
      velocity[axis] = 0
    } else isMoving = true
  }
  return isMoving
}

/** How far a floating note moves, in pixels. */
export const wobbleReach = 2.5

/** A slow floating around a place. Every node and axis has its own rhythm. */
export const wobble = (id: string, seconds: number, amplitude: number, axes: number): Vector =>
  Array.from({ length: axes }, (_, axis) => {
    const seed = hashText(id, hashStart ^ Math.imul(axis + 1, 374_761_393))
    const frequency = 0.5 + (0.6 * seed) / 2 ** 32
    const phase = (2 * Math.PI * (Math.imul(seed, 2_654_435_761) >>> 0)) / 2 ** 32
    const turn = frequency * seconds
    return amplitude * (0.7 * Math.sin(turn + phase) + 0.3 * Math.sin(2.3 * turn + 1.7 * phase))
  })

/** Moves a value towards a target. `kept` is the part of the distance that remains. */
export const mixToward = (value: number, target: number, kept = 0.9): number =>
  value * kept + target * (1 - kept)
