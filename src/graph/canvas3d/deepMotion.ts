/** Turns a flat graph into a deep one, and back. */
import { clamp01 } from "#shared/lib/clamp.ts"
import { easeInOutCubic, Morph, morphDuration } from "../shared/morph.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { FlatLayout, FlatView } from "../shared/viewHandover.ts"
import type { DeepCamera } from "./deepCamera.ts"

const shareAt = (start: number, now: number): number =>
  easeInOutCubic(clamp01((now - start) / morphDuration))

/** Turns the camera a little while the notes rise out of the plane and the fog comes. */
export class Swing {
  /** The angle of the turn in radians. 0 once the user moves the view. */
  angle: number
  private readonly camera: DeepCamera
  private readonly start: number
  private readonly fogFrom: number
  private last = 0

  constructor(camera: DeepCamera, now: number, angle: number) {
    this.camera = camera
    this.start = now
    this.angle = angle
    this.fogFrom = camera.fogIn
  }

  /** Returns whether the turn goes on. */
  step(now: number): boolean {
    const share = shareAt(this.start, now)
    this.camera.fogIn = this.fogFrom + (1 - this.fogFrom) * share
    this.camera.turn(this.angle * (share - this.last))
    this.last = share
    return share < 1
  }
}

interface FlatteningOptions {
  readonly layout: FlatLayout
  readonly nodes: readonly SceneNode[]
  /** The places at the beginning, with three numbers for each note. */
  readonly from: ArrayLike<number>
  readonly to: ArrayLike<number>
  /** The places of the notes in the deep graph. */
  readonly real: ArrayLike<number>
  readonly camera: DeepCamera
  /** The view of the flat graph that will follow. */
  readonly view: FlatView
  readonly now: number
}

export class Flattening {
  readonly layout: FlatLayout
  /**
   * The places in the deep graph, in case the user changes the shape back. The
   * layout keeps updating them.
   */
  real: ArrayLike<number>
  isDone = false
  private readonly nodes: readonly SceneNode[]
  private readonly morph: Morph
  private readonly look: (share: number) => void
  private readonly start: number

  constructor({ layout, nodes, from, to, real, camera, view, now }: FlatteningOptions) {
    this.layout = layout
    this.nodes = nodes
    this.real = real
    this.morph = new Morph(from, to, 3, now)
    this.look = camera.wayTo(view)
    this.start = now
  }

  /** Returns whether notes have moved. */
  flatStep(now: number): boolean {
    if (this.isDone) return false
    this.isDone = !this.morph.step(this.nodes, now, null)
    this.look(shareAt(this.start, now))
    return true
  }
}

const [shortest, longest] = [1000 / 120, 80]

/**
 * Moves notes smoothly from one answer of the layout to the next, since these
 * come less often than frames.
 */
export class Glide {
  private from = new Float32Array(0)
  private to: Float32Array | null = null
  private start = 0
  /** The usual time between two answers, in milliseconds. */
  private interval = 1000 / 60
  private sampledAt = 0

  /** The places of the last answer, to which the notes are gliding. Null before the first one. */
  get end(): ArrayLike<number> | null {
    return this.to
  }

  /**
   * Begins to glide to a new answer. `lastFrame` is the time at which the notes were
   * drawn at their present places.
   */
  take(nodes: readonly SceneNode[], to: Float32Array, now: number, lastFrame: number): void {
    const since = Math.min(longest, now - this.sampledAt)
    this.interval = Math.max(shortest, 0.7 * this.interval + 0.3 * since)
    this.sampledAt = now
    if (this.from.length < 3 * nodes.length) this.from = new Float32Array(6 * nodes.length)
    const { from } = this
    for (let i = 0; i < nodes.length; i++) {
      const { place } = nodes[i]!
      for (let axis = 0; axis < 3; axis++) from[3 * i + axis] = place[axis]!
    }
    this.to = to
    this.start = lastFrame
  }

  /** Returns whether notes have moved. */
  glideFrame(nodes: readonly SceneNode[], now: number, held: SceneNode | null): boolean {
    const { from, to } = this
    if (!to) return false
    const share = clamp01((now - this.start) / this.interval)
    const count = Math.min(nodes.length, Math.floor(to.length / 3))
    for (let i = 0; i < count; i++) {
      const node = nodes[i]!
      if (node === held) continue
      for (let axis = 0; axis < 3; axis++) {
        const start = from[3 * i + axis]!
        node.place[axis] = start + (to[3 * i + axis]! - start) * share
      }
    }
    if (share === 1) this.to = null
    return true
  }

  stop(): void {
    this.to = null
  }
}
