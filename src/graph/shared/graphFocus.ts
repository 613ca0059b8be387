/** Marks the note in focus and dims the others. */
import { hashStart, hashText } from "#shared/lib/hashText.ts"
import type { SceneGraph, SceneNode, Vector } from "./sceneGraph.ts"

// The neighbours of a selected note gather in a ring around it, and float there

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

// Draws rings, beads and dots above the graph, around selected notes

type Segment = readonly [x1: number, y1: number, x2: number, y2: number]

/** A dot that travels along a link. `t` is its place on the way, from 0 to 1. */
export interface Bead {
  readonly line: number
  t: number
  readonly speed: number
  readonly radius: number
}

export const makeBeads = (lines: number, random: () => number = Math.random): Bead[] =>
  Array.from({ length: Math.min(320, 8 * lines) }, (_, i) => ({
    line: i % lines,
    t: random(),
    speed: 0.1 + 0.1 * random(),
    radius: 1.8 + random(),
  }))

export const advanceBeads = (beads: readonly Bead[], seconds: number): void => {
  for (const bead of beads) bead.t = (bead.t + bead.speed * seconds) % 1
}

const fillCircle = (context: CanvasRenderingContext2D, x: number, y: number, radius: number) => {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fill()
}

const strokeCircle = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  width: number,
  color: string,
) => {
  context.strokeStyle = color
  context.lineWidth = width
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.stroke()
}

/** A null in `lines` stands for a link that isn't on the screen. */
export const drawBeads = (
  context: CanvasRenderingContext2D,
  lines: readonly (Segment | null)[],
  beads: readonly Bead[],
  color: string,
): void => {
  context.fillStyle = color
  for (const { line, t, radius } of beads) {
    const segment = lines[line]
    if (!segment) continue
    const [x1, y1, x2, y2] = segment
    context.globalAlpha = Math.sin(Math.PI * t)
    fillCircle(context, x1 + (x2 - x1) * t, y1 + (y2 - y1) * t, radius)
  }
  context.globalAlpha = 1
}

/** The part of a line between two circles that lies outside of both. */
export const trimSegment = (
  x1: number,
  y1: number,
  r1: number,
  x2: number,
  y2: number,
  r2: number,
): Segment | null => {
  const [dx, dy] = [x2 - x1, y2 - y1]
  const distance = Math.hypot(dx, dy)
  if (distance <= r1 + r2) return null
  const [from, to] = [r1 / distance, 1 - r2 / distance]
  return [x1 + dx * from, y1 + dy * from, x1 + dx * to, y1 + dy * to]
}

export const selectionRingRadius = (radius: number): number => Math.max(radius, 3) + 3

export const anchorRingRadius = (radius: number): number => selectionRingRadius(radius) + 4

/** Draws a ring with a gap between it and the node. */
export const drawSelectionRing = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
  background: string,
): void => {
  const ring = selectionRingRadius(radius)
  strokeCircle(context, x, y, (ring + radius) / 2, ring - radius + 1, background)
  strokeCircle(context, x, y, ring, 2, color)
}

export const drawAnchorRing = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
  background: string,
): void => {
  const ring = anchorRingRadius(radius)
  strokeCircle(context, x, y, ring - 1, 4, background)
  strokeCircle(context, x, y, ring, 1.25, color)
}

/** Marks a note that the user has looked at by a hole in its middle. */
export const drawSeenDot = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
): void => {
  context.fillStyle = color
  fillCircle(context, x, y, Math.max(1.2, radius * 0.5))
}

export const drawCrosshair = (
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  color: string,
  opacity: number,
): void => {
  context.globalAlpha = opacity
  strokeCircle(context, x, y, 7, 1.5, color)
  context.fillStyle = color
  fillCircle(context, x, y, 1.25)
  context.globalAlpha = 1
}

// Dims the notes and links that have nothing to do with the emphasised note

const dimmed = 0.2

const fadeToward = (fade: number, target: number, kept: number): number =>
  Math.abs(fade - target) > 0.004 ? mixToward(fade, target, kept) : target

interface Focus {
  readonly emphasised: SceneNode | null
  /** Another note that stays clear. */
  readonly second: SceneNode | null
  /** The time since the last step in sixtieths of a second. */
  readonly frames: number
}

export class FocusFade {
  private lastLit: SceneNode | null = null
  private lastSecond: SceneNode | null = null
  private isFading = false

  /**
   * Returns whether anything is fading. Most frames skip all nodes and links, since the same notes are
   * emphasised as before and nothing was added.
   */
  step(graph: SceneGraph, { emphasised, second, frames }: Focus, linksDirty: boolean): boolean {
    const isSame = emphasised === this.lastLit && second === this.lastSecond
    if (isSame && !linksDirty && !this.isFading) return false
    this.lastLit = emphasised
    this.lastSecond = second
    this.isFading = false
    const kept = 0.9 ** frames
    const fade = (part: { fade: number }, isClear: boolean) => {
      const target = isClear ? 1 : dimmed
      if (part.fade === target) return
      part.fade = fadeToward(part.fade, target, kept)
      this.isFading = true
    }
    for (const node of graph.nodes) {
      fade(node, !emphasised || node === emphasised || node === second || emphasised.near.has(node))
    }
    for (const link of graph.links) {
      fade(link, !emphasised || link.source === emphasised || link.target === emphasised)
    }
    return this.isFading
  }
}
