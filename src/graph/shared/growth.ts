/** The order in which the notes of the graph were made, and the player that replays it. */
import { type GraphPace, graphPaceSpeeds } from "#core/navigation/notes/viewPreferences.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { clamp } from "#shared/lib/clamp.ts"
import type { GraphSnapshot } from "../view/graphSnapshot.ts"
import type { SceneData, SceneNodeLook } from "./sceneGraph.ts"

export interface GrowthPlan {
  /** The ids of the notes, in the order in which they were made. */
  readonly order: readonly string[]
  /** The time at which each note was made. */
  readonly times: readonly number[]
  /** For each note, the indexes in `order` of its neighbours that were made before it. */
  readonly earlier: readonly (readonly number[])[]
  /** For each note, the number of notes and links once it is shown. */
  readonly items: readonly number[]
  readonly total: number
}

/** When each note appears. A tag appears together with the first note that has it. */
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

/** How many notes and links appear in a second. */
export const growthRate = (total: number, pace: GraphPace): number =>
  clamp(0.5 * Math.sqrt(total), 5, 100) * graphPaceSpeeds[pace]

/** How many notes are shown when so many notes and links are. At least one. */
export const revealCount = ({ items }: GrowthPlan, shownItems: number): number => {
  let [low, high] = [0, items.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (items[middle]! > shownItems) high = middle
    else low = middle + 1
  }
  return Math.max(1, low)
}

/** What the screen shows while the growth is replayed. */
export interface GraphProgress {
  readonly shown: number
  readonly total: number
  readonly links: number
  /** The time at which the newest visible note was made. */
  readonly time: number
}

/** The grey of notes that have been deleted since. */
const unknownTint = 0x888888

const reportEvery = 100

/** Plays a growth plan. */
export class GrowthPlayer {
  pace: GraphPace
  readonly plan: GrowthPlan
  /** The looks of the notes, by their ids. */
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

  /** Returns how many notes are shown by now. After a pause of the page it doesn't jump ahead. */
  advance(now: number): number {
    const elapsed = clamp(now - this.last, 0, 100)
    this.last = now
    this.items += (growthRate(this.plan.total, this.pace) * elapsed) / 1000
    return revealCount(this.plan, Math.floor(this.items))
  }

  /** The notes between two places of the plan, with their links to earlier notes. */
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

  /** Returns null if the last report is recent enough. */
  progress(shown: number, links: number, now: number): GraphProgress | null {
    const total = this.plan.order.length
    if (shown < total && now - this.reported <= reportEvery) return null
    this.reported = now
    return { shown, total, links, time: this.plan.times[shown - 1]! }
  }
}
