import { clamp01 } from "#shared/lib/clamp.ts"
import type { SceneNode } from "../shared/sceneGraph.ts"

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
