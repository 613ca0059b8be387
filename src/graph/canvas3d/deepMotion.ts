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
