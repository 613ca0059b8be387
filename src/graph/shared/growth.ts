/** How the graph has grown: in which order its notes came, and the player that shows it. */
import { type GraphPace, graphPaceSpeeds } from "#core/navigation/notes/viewPreferences.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { clamp } from "#shared/lib/clamp.ts"
import type { GraphSnapshot } from "../view/graphSnapshot.ts"
import type { SceneData, SceneNodeLook } from "./sceneGraph.ts"

export interface GrowthPlan {
  /** The ids of the notes. */
  readonly order: readonly string[]
  /** When each of them came to be. */
  readonly times: readonly number[]
  /** For each of them the places in `order` of the neighbours that are there before it. */
  readonly earlier: readonly (readonly number[])[]
  /** How many notes and links there are once it has appeared. */
  readonly items: readonly number[]
  readonly total: number
}

/** A tag is there from the first note on that has it. */
const startTimes = ({ nodes, edges }: GraphSnapshot): Map<string, number> => {
  const created = new Map(nodes.map(({ id, createdAt }) => [id, createdAt]))
  const tags = new Set(
    nodes.filter(({ objectClassId }) => objectClassId === classIds.tag).map(({ id }) => id),
  )
  const times = new Map(created)
  const bringForward = (tag: string, other: string) => {
    if (tags.has(tag) && !tags.has(other)) {
      times.set(tag, Math.min(times.get(tag)!, created.get(other)!))
    }
  }
  for (const { source, target } of edges) {
    bringForward(source, target)
    bringForward(target, source)
  }
  return times
}

export const buildGrowthPlan = (snapshot: GraphSnapshot): GrowthPlan => {
  const entries = [...startTimes(snapshot)].sort(
    ([idA, a], [idB, b]) => a - b || (idA < idB ? -1 : 1),
  )
  const places = new Map(entries.map(([id], place) => [id, place]))
  const earlier: number[][] = entries.map(() => [])
  for (const { source, target } of snapshot.edges) {
    const [a, b] = [places.get(source)!, places.get(target)!]
    earlier[Math.max(a, b)]!.push(Math.min(a, b))
  }
  let total = 0
  const items = earlier.map(list => (total += 1 + list.length))
  return {
    order: entries.map(([id]) => id),
    times: entries.map(([, time]) => time),
    earlier,
    items,
    total,
  }
}

/** Notes and links for each second. */
export const growthRate = (total: number, pace: GraphPace): number =>
  clamp(0.5 * Math.sqrt(total), 5, 100) * graphPaceSpeeds[pace]

/** How many notes are there when so many items are; always at least one. */
export const revealCount = ({ items }: GrowthPlan, shownItems: number): number => {
  let [low, high] = [0, items.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (items[middle]! > shownItems) high = middle
    else low = middle + 1
  }
  return Math.max(1, low)
}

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
