/** In which order the notes and their links appear when the graph replays its growth. */
import { type GraphPace, graphPaceSpeeds } from "#core/navigation/notes/viewPreferences.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { clamp } from "#shared/lib/clamp.ts"
import type { GraphSnapshot } from "../view/graphSnapshot.ts"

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
