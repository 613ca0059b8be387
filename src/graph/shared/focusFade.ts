/** Dims the notes and links that have nothing to do with the emphasised note. */
import { mixToward } from "./neighbourMotion.ts"
import type { SceneGraph, SceneNode } from "./sceneGraph.ts"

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
