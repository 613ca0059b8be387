/** Moves all nodes from one layout to another, beginning with those in the middle. */
import { clamp01 } from "#shared/lib/clamp.ts"
import type { SceneNode } from "./sceneGraph.ts"

const longestDelay = 500
const morphStepDuration = 1200

/** The time after which every node has arrived, in milliseconds. */
export const morphDuration = longestDelay + morphStepDuration

/** The angle by which the camera turns while a flat graph becomes deep. */
export const swingAngle = (25 * Math.PI) / 180

export const easeInOutCubic = (x: number): number =>
  x < 0.5 ? 4 * x ** 3 : 1 - (2 - 2 * x) ** 3 / 2

/** How long each node waits, in milliseconds. `positions` holds `axes` numbers for each node. */
export const morphDelays = (positions: ArrayLike<number>, axes: number): Float64Array => {
  const count = Math.floor(positions.length / axes)
  const centre = Array.from({ length: axes }, (_, axis) => {
    let sum = 0
    for (let i = 0; i < count; i++) sum += positions[i * axes + axis]!
    return sum / count
  })
  const distances = Float64Array.from({ length: count }, (_, i) =>
    Math.hypot(...centre.map((middle, axis) => positions[i * axes + axis]! - middle)),
  )
  const farthest = distances.reduce((most, distance) => Math.max(most, distance), 0)
  return farthest === 0
    ? distances
    : distances.map(distance => (distance / farthest) * longestDelay)
}

export const morphProgress = (elapsed: number, delay: number): number =>
  easeInOutCubic(clamp01((elapsed - delay) / morphStepDuration))

/** Nodes are known by their place in the list. */
export class Morph {
  /** The places to which the nodes move. The layout may still be changing them. */
  to: ArrayLike<number>
  private from: ArrayLike<number>
  private delays: ArrayLike<number>
  private readonly start: number
  private readonly axes: number

  constructor(from: ArrayLike<number>, to: ArrayLike<number>, axes: number, now: number) {
    this.from = from
    this.to = to
    this.axes = axes
    this.delays = morphDelays(from, axes)
    this.start = now
  }

  /** Returns false once every node has arrived. */
  step(nodes: readonly SceneNode[], now: number, held: SceneNode | null): boolean {
    const { from, to, delays, axes } = this
    const elapsed = now - this.start
    for (const node of nodes) {
      if (node === held) continue
      const share = morphProgress(elapsed, delays[node.index]!)
      for (let axis = 0; axis < axes; axis++) {
        const start = from[node.index * axes + axis]!
        node.place[axis] = start + (to[node.index * axes + axis]! - start) * share
      }
    }
    return elapsed < morphDuration
  }

  /** Called after nodes were added or removed. `keep` holds the old index of each node, or -1. */
  renumber(nodes: readonly SceneNode[], keep: Int32Array): void {
    const { axes, delays } = this
    const moved = (points: ArrayLike<number>) =>
      Float32Array.from({ length: nodes.length * axes }, (_, i) => {
        const [index, axis] = [Math.floor(i / axes), i % axes]
        const old = keep[index]!
        return old < 0 ? nodes[index]!.place[axis]! : points[old * axes + axis]!
      })
    this.from = moved(this.from)
    this.to = moved(this.to)
    this.delays = Float64Array.from(keep, old => (old < 0 ? 0 : delays[old]!))
  }
}
