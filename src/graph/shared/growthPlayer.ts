import type { GraphPace } from "#core/navigation/notes/viewPreferences.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { type GrowthPlan, growthRate, revealCount } from "./growthPlan.ts"
import type { SceneData, SceneNodeLook } from "./sceneGraph.ts"

/** What the screen tells while the graph replays its growth. */
export interface GraphProgress {
  readonly shown: number
  readonly total: number
  readonly links: number
  /** When the newest note that is shown came to be. */
  readonly time: number
}

/** Grey, for notes that are gone by now. */
const unknownTint = 0x888888

const reportEvery = 100

/** Follows a growth plan in time. */
export class GrowthPlayer {
  pace: GraphPace
  readonly plan: GrowthPlan
  /** By the ids of the notes. */
  readonly looks: Map<string, SceneNodeLook>
  private items = 1
  private last: number
  private reported = 0

  constructor(plan: GrowthPlan, pace: GraphPace, looks: readonly SceneNodeLook[], now: number) {
    this.plan = plan
    this.pace = pace
    this.looks = new Map(looks.map(look => [look.id, look]))
    this.last = now
  }

  /** How many notes are there by now. A page that stood still doesn't jump ahead. */
  advance(now: number): number {
    const elapsed = clamp(now - this.last, 0, 100)
    this.last = now
    this.items += (growthRate(this.plan.total, this.pace) * elapsed) / 1000
    return revealCount(this.plan, Math.floor(this.items))
  }

  /** The notes from one place of the plan up to another, with their links to those before them. */
  stretch(from: number, to: number): SceneData {
    const { order, earlier } = this.plan
    const ids = order.slice(from, to)
    return {
      nodes: ids.map(
        id => this.looks.get(id) ?? { id, title: "", tint: unknownTint, outlined: false },
      ),
      edges: ids.flatMap((id, i) =>
        earlier[from + i]!.map(place => ({ source: order[place]!, target: id })),
      ),
    }
  }

  /** Null while the last report is still fresh. */
  progress(shown: number, links: number, now: number): GraphProgress | null {
    const total = this.plan.order.length
    if (shown < total && now - this.reported <= reportEvery) return null
    this.reported = now
    return { shown, total, links, time: this.plan.times[shown - 1]! }
  }
}
