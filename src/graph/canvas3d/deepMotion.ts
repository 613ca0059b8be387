/** How a flat graph gains its depth, and how it loses it again. */
import { clamp01 } from "#shared/lib/clamp.ts"
import { easeInOutCubic, Morph, morphDuration } from "../shared/morph.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"
import type { FlatLayout, FlatView } from "../shared/viewHandover.ts"
import type { DeepCamera } from "./deepCamera.ts"

const shareAt = (start: number, now: number): number =>
  easeInOutCubic(clamp01((now - start) / morphDuration))

/** While the notes rise, distance begins to show and the eye goes a little around them. */
export class Swing {
  /** In radians; 0 once the user looks around himself. */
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

  /** Answers whether it goes on. */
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
  /** Three numbers for each note. */
  readonly from: ArrayLike<number>
  readonly to: ArrayLike<number>
  /** Where the notes are when the graph is deep. */
  readonly real: ArrayLike<number>
  readonly camera: DeepCamera
  /** As the flat graph will be seen. */
  readonly view: FlatView
  readonly now: number
}

export class Flattening {
  readonly layout: FlatLayout
  /** To go back there, should the user think better of it. Follows the layout. */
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

  /** Answers whether notes moved. */
  flatStep(now: number): boolean {
    if (this.isDone) return false
    this.isDone = !this.morph.step(this.nodes, now, null)
    this.look(shareAt(this.start, now))
    return true
  }
}

const [shortest, longest] = [1000 / 120, 80]

/** The layout answers less often than the screen is drawn: notes glide from one answer to the next. */
export class Glide {
  private from = new Float32Array(0)
  private to: Float32Array | null = null
  private start = 0
  /** Usual time between two answers, in milliseconds. */
  private interval = 1000 / 60
  private sampledAt = 0

  /** Where the notes are once they have arrived, as far as there is an answer. */
  get end(): ArrayLike<number> | null {
    return this.to
  }

  /** `lastFrame` is when the notes were where they are now. */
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

  /** Answers whether notes moved. */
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
