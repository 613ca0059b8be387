/** Notes and links that have nothing to do with the one that is looked at step back. */
import { mixToward } from "./focusMotion.ts"
import type { SceneGraph, SceneNode } from "./sceneGraph.ts"

const dimmed = 0.2

const fadeToward = (fade: number, target: number, kept: number): number =>
  Math.abs(fade - target) > 0.004 ? mixToward(fade, target, kept) : target

interface Focus {
  readonly emphasised: SceneNode | null
  /** Stays clear beside it. */
  readonly second: SceneNode | null
  /** The time since the last step in sixtieths of a second. */
  readonly frames: number
}

export class FocusFade {
  private lastLit: SceneNode | null = null
  private lastSecond: SceneNode | null = null
  private isFading = false

  /**
   * Answers whether anything fades. In most frames nothing can, and none of the thousands is asked:
   * the same note is looked at as before, and no notes or links are new.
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
