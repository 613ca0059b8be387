/** Rates the notes by their number and by how well they are connected. */
import type { TagRefRow } from "#collections/tags/tagUsage.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { classIds, datedKeys, writingClasses } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { propertyEdges } from "#model/objects/propertyLinks.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import {
  discountNotes,
  type HealthItem,
  type HealthSnapshot,
  healthGrade,
  healthItemNames,
  healthItems,
  healthVersion,
  isStructure,
  journalWindowDays,
  type ScaleItem,
  type StructureItem,
  structureItems,
  toTenth,
} from "./healthScores.ts"

/** The links between notes. Notes are numbered by their place in a list. */
class NoteGraph {
  /**
   * Both arrays are indexed by note number and mirror each other: a target in one has its source
   * in the other. Change them through add alone, or the counts and searches no longer agree.
   */
  readonly out: Set<number>[]
  readonly in: Set<number>[]
  /** The number of links. Each direction counts once. */
  edges = 0

  constructor(size: number) {
    this.out = Array.from({ length: size }, () => new Set<number>())
    this.in = Array.from({ length: size }, () => new Set<number>())
  }

  add(source: number, target: number): void {
    // Links to itself and repeated links are ignored, so edges stays equal to the sizes of all
    // outgoing sets together.
    if (source === target || this.out[source]!.has(target)) return
    this.out[source]!.add(target)
    this.in[target]!.add(source)
    this.edges++
  }

  neighbourCount(node: number): number {
    let count = this.out[node]!.size
    // Adds only sources that are not targets too, so two notes linked both ways are one neighbour
    // to each other.
    for (const source of this.in[node]!) if (!this.out[node]!.has(source)) count++
    return count
  }

  /** All notes in the order in which a depth-first search finishes them. */
  private finishingOrder(): number[] {
    const visited = new Uint8Array(this.out.length)
    const order: number[] = []
    for (let start = 0; start < this.out.length; start++) {
      if (visited[start]) continue
      visited[start] = 1
      // The stack is kept by hand, so a long chain of links can't exhaust the call stack. Each
      // entry holds its own iterator, which lets the search go on where it left a note.
      const stack = [{ node: start, targets: this.out[start]!.values() }]
      while (stack.length) {
        const { node, targets } = stack.at(-1)!
        const { done, value: next } = targets.next()
        if (done) {
          // A note is added only after all its targets have been tried. The second search in
          // reachableContentCount depends on this order.
          order.push(node)
          stack.pop()
        } else if (!visited[next]) {
          visited[next] = 1
          stack.push({ node: next, targets: this.out[next]!.values() })
        }
      }
    }
    return order
  }

  /**
   * Finds the largest group of notes that can all be reached from each other, and returns how many
   * counted notes it has.
   */
  reachableContentCount(isCounted: (node: number) => boolean): number {
    const visited = new Uint8Array(this.out.length)
    let best = { size: 0, counted: 0 }
    // This is Kosaraju's algorithm. Going through the finishing order backwards and following
    // links against their direction, each search stays within one group. With a>b, b>a and b>c,
    // the order is c, b, a: the search from a finds a and b, and c is left as a group of its own.
    for (const start of this.finishingOrder().reverse()) {
      if (visited[start]) continue
      visited[start] = 1
      const stack = [start]
      const found = { size: 0, counted: 0 }
      for (let node = stack.pop(); node !== undefined; node = stack.pop()) {
        found.size++
        if (isCounted(node)) found.counted++
        for (const source of this.in[node]!) {
          if (visited[source]) continue
          visited[source] = 1
          stack.push(source)
        }
      }
      // Size counts all notes, with or without content. The counted notes only decide between
      // groups of equal size, so the result can be lower than that of a smaller group.
      const isBetter =
        found.size > best.size || (found.size === best.size && found.counted > best.counted)
      if (isBetter) best = found
    }
    return best.counted
  }
}

export const healthLists = [
  "isolated",
  "journalSeeds",
  "singleLink",
  "deadEnds",
  "untagged",
  "tagsUsedOnce",
  "hubs",
  "empty",
] as const

export type HealthList = (typeof healthLists)[number]

interface NextStep {
  readonly count: number
  /** The gain in points. */
  readonly gain: number
}

export interface HealthReport {
  readonly total: number
  readonly grade: number
  readonly items: Readonly<Record<HealthItem, number>>
  /** For each item, what would earn about one more point. */
  readonly nextSteps: Readonly<Partial<Record<HealthItem, NextStep>>>
  readonly lists: Readonly<Record<HealthList, readonly string[]>>
  /** The number of links to each note. */
  readonly indegrees: ReadonlyMap<string, number>
}

interface HealthInput {
  readonly objects: ReadonlyMap<string, ObjectRecord>
  readonly connections: readonly { readonly source: string; readonly target: string }[]
  readonly hasContent: (objectId: string) => boolean
  readonly customClassIds: readonly string[]
  readonly today: string
  readonly tagRefs?: readonly TagRefRow[]
}

const hubCount = 50

/** For each tag, the live objects that use it. */
const tagUsers = ({ objects, tagRefs = [] }: HealthInput): Map<string, Set<string>> => {
  const users = new Map<string, Set<string>>()
  for (const { id, objectClassId } of objects.values()) {
    // All live tags are entered before any use is recorded, since a use of an id that is not in
    // the map is dropped. Tags without users stay in the map with an empty set.
    if (objectClassId === classIds.tag && isLive(objects.get(id)!)) users.set(id, new Set())
  }
  const use = (tagId: unknown, userId: string) => {
    // A tag that refers to itself is not its own user.
    if (typeof tagId === "string" && tagId !== userId) users.get(tagId)?.add(userId)
  }
  for (const object of objects.values()) {
    if (isLive(object)) for (const tagId of tagsOf(object)) use(tagId, object.id)
  }
  // References from tagRefs go into the same sets, so an object that names a tag in both ways
  // counts once.
  for (const { target_id, object_id } of tagRefs) {
    const user = objects.get(object_id)
    if (user && isLive(user)) use(target_id, object_id)
  }
  return users
}

const countJournalDays = ({ objects, hasContent, today }: HealthInput): number => {
  // Today is one of the 30 days: for 2026-05-30 the window starts on 2026-05-01.
  const first = addDays(today, 1 - journalWindowDays)
  const days = [...objects.values()].flatMap(object => {
    const { date } = object.properties
    const isWritten =
      object.objectClassId === classIds.dailyNote && isLive(object) && hasContent(object.id)
    return isWritten && typeof date === "string" && date >= first && date <= today ? [date] : []
  })
  // Two daily notes with the same date count as one day.
  return new Set(days).size
}

/**
 * Takes off a tiny amount first, so that a rounding error just above a whole number doesn't ask
 * for one more.
 */
const roundedUp = (value: number): number => Math.ceil(value - 1e-9)

export const computeHealthReport = (input: HealthInput): HealthReport => {
  const { objects, connections, hasContent, customClassIds } = input
  const rated = new Set<string>([...writingClasses, ...customClassIds])
  const notes = [...objects.values()].filter(
    object => isLive(object) && rated.has(object.objectClassId),
  )
  // The place in notes is the node number in the graph, in isFilled and in the loops below, so
  // notes must keep its order from here on.
  const index = new Map(notes.map(({ id }, place) => [id, place]))
  const isFilled = notes.map(({ id }) => hasContent(id))
  const isJournal = (id: string) => {
    const object = objects.get(id)
    return object !== undefined && isLive(object) && datedKeys.has(object.objectClassId)
  }

  const graph = new NoteGraph(notes.length)
  const metInJournal = new Set<number>()
  // Links with an end outside the rated notes are left out. A link that is both a connection and a
  // property edge counts once, as the graph ignores repeats.
  for (const { source, target } of [...connections, ...propertyEdges(objects)]) {
    const [from, to] = [index.get(source), index.get(target)]
    if (from !== undefined && to !== undefined) graph.add(from, to)
  }
  // Notes linked with a dated object, in either direction, are remembered apart from the graph.
  // Property edges don't count here.
  for (const { source, target } of connections) {
    const [from, to] = [index.get(source), index.get(target)]
    if (from !== undefined && isJournal(target)) metInJournal.add(from)
    if (to !== undefined && isJournal(source)) metInJournal.add(to)
  }

  const users = tagUsers(input)
  const tagged = new Set([...users.values()].flatMap(ids => [...ids]))
  const lists: Record<HealthList, string[]> = {
    isolated: [],
    journalSeeds: [],
    singleLink: [],
    deadEnds: [],
    untagged: [],
    tagsUsedOnce: [...users].flatMap(([id, ids]) => (ids.size === 1 ? id : [])),
    hubs: [],
    empty: [],
  }
  // The graph has to be complete by now, because reachable is worked out at once.
  const counts: Record<StructureItem, number> = {
    connected: 0,
    solid: 0,
    classified: 0,
    reachable: graph.reachableContentCount(node => isFilled[node]!),
    reciprocal: 0,
  }
  for (const [node, { id }] of notes.entries()) {
    const outgoing = graph.out[node]!
    const incoming = graph.in[node]!
    // A mutual pair is counted from both ends and so adds 2, which fits edges, where each
    // direction counts. This comes before the content check because edges includes the links of
    // empty notes too.
    for (const target of outgoing) if (incoming.has(target)) counts.reciprocal++
    if (!isFilled[node]) {
      lists.empty.push(id)
      // An empty note goes into no other list of this loop and earns no share, but it still counts
      // as a neighbour of the notes linked with it.
      continue
    }
    const neighbours = graph.neighbourCount(node)
    // Without neighbours a note is either a journal seed or isolated, never both.
    if (neighbours) counts.connected++
    else (metInJournal.has(node) ? lists.journalSeeds : lists.isolated).push(id)
    if (neighbours > 1) counts.solid++
    if (neighbours === 1) lists.singleLink.push(id)
    if (incoming.size && !outgoing.size) lists.deadEnds.push(id)
    if (tagged.has(id)) counts.classified++
    else lists.untagged.push(id)
  }

  const indegrees = new Map(notes.map(({ id }, node) => [id, graph.in[node]!.size]))
  // The filter reads node numbers and must come before the sort. It also makes a new array, so
  // sorting leaves notes as it was.
  lists.hubs = notes
    .filter((_, node) => isFilled[node])
    .sort(
      (a, b) =>
        indegrees.get(b.id)! - indegrees.get(a.id)! ||
        a.title.localeCompare(b.title) ||
        (a.id < b.id ? -1 : 1),
    )
    .slice(0, hubCount)
    .map(({ id }) => id)

  const noteCount = isFilled.filter(Boolean).length
  const journalDays = countJournalDays(input)
  const scales: Record<ScaleItem, number> = {
    accumulation: noteCount,
    journal: journalDays,
    links: graph.edges,
    tags: [...users.values()].filter(({ size }) => size > 1).length,
  }
  // Ten notes with content give a discount of 0.5, which halves what the share items can earn.
  const discount = Math.min(1, noteCount / discountNotes)
  // Mutual links are a share of all links, and the other structure items are a share of the notes
  // with content.
  const baseOf = (name: StructureItem) => (name === "reciprocal" ? graph.edges : noteCount)
  const shareScore = (name: StructureItem, value: number, base: number): number =>
    base
      ? healthItems[name].weight * discount * Math.min(1, value / base / healthItems[name].full)
      : 0
  const scoreOf = (name: HealthItem): number => {
    if (isStructure(name)) return shareScore(name, counts[name], baseOf(name))
    const { kind, weight, full } = healthItems[name]
    const value = scales[name]
    // On the log scale early growth earns most: 54 notes already give about 10 of the 20 points
    // for 3000. The added 1 makes a value of zero score zero.
    return (
      weight *
      Math.min(1, kind === "log" ? Math.log10(value + 1) / Math.log10(full + 1) : value / full)
    )
  }
  const items = Object.fromEntries(healthItemNames.map(name => [name, scoreOf(name)])) as Record<
    HealthItem,
    number
  >

  const nextSteps: Partial<Record<HealthItem, NextStep>> = {}
  const { weight: journalWeight, full: journalFull } = healthItems.journal
  if (journalDays < journalFull) {
    // Never asks for more days than are still needed: after 19 of 20 days the step is one day, for
    // 0.75 points.
    const count = Math.min(journalFull - journalDays, roundedUp(journalFull / journalWeight))
    nextSteps.journal = { count, gain: (count * journalWeight) / journalFull }
  }
  for (const name of structureItems) {
    const most = healthItems[name].weight * discount
    const base = baseOf(name)
    const score = items[name]
    // Skips items with nothing to measure, and those that already have all the points the discount
    // allows.
    if (!base || !most || score >= most) continue
    const value = counts[name]
    // The share needed for one more point, or for the most that can be had. With 15 of 40 notes
    // connected the score is 7.03 and the target 0.428, so 17.1 - 15 is rounded up to 3 notes,
    // which earn 1.41.
    const target = (Math.min(most, score + 1) / most) * healthItems[name].full
    // Linking back adds a link and makes two links mutual.
    const isReturned = name === "reciprocal"
    // Each link back raises the mutual links by 2 and all links by 1, so the count solves (value +
    // 2 * count) / (base + count) = target.
    const count = roundedUp(
      isReturned ? (target * base - value) / (2 - target) : target * base - value,
    )
    // Scored again with the whole count, as rounding up can earn more than the one point aimed at.
    const reached = isReturned
      ? shareScore(name, value + 2 * count, base + count)
      : shareScore(name, value + count, base)
    nextSteps[name] = { count, gain: reached - score }
  }

  // The grade is taken from the rounded total, while the items keep their full precision.
  const total = toTenth(Object.values(items).reduce((sum, score) => sum + score, 0))
  return { total, grade: healthGrade(total), items, nextSteps, lists, indegrees }
}

export const snapshotOfReport = ({ total, items }: HealthReport, date: string): HealthSnapshot => ({
  date,
  version: healthVersion,
  total,
  items,
})
