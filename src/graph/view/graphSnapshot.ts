/** The notes and links that the graph shows. */

import { useMemo } from "react"
import type { GraphFilter } from "#core/navigation/notes/viewPreferences.ts"
import type { GraphConnection } from "#data/store/linkQueries.ts"
import { graphModeOf } from "#model/objects/builtinClasses.ts"
import { derivedFromObjects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { propertyEdges } from "#model/objects/propertyLinks.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

interface GraphEdge {
  /** The end of the link whose id comes first in the alphabet. */
  readonly source: string
  readonly target: string
}

export interface GraphSnapshot {
  readonly nodes: readonly ObjectRecord[]
  /** One edge for each pair of notes, however many links there are between them. Both ends are in `nodes`. */
  readonly edges: readonly GraphEdge[]
}

export interface GraphSnapshotOptions extends GraphFilter {
  /** The note whose surroundings are shown. Without one, all notes are shown. */
  readonly center?: string | undefined
  /** How many links away from the centre a note may be. */
  readonly depth?: number | undefined
}

const isShown = (
  { id, objectClassId }: ObjectRecord,
  { tags, time, center }: GraphSnapshotOptions,
): boolean => {
  const mode = graphModeOf(objectClassId)
  if (mode === "tagsToggle") return tags
  if (mode === "timeToggle") return time || id === center
  return mode === "always"
}

/** Collects edges between nodes, each pair only once. */
const createEdges = (nodes: readonly ObjectRecord[]) => {
  const places = new Map(nodes.map(({ id }, place) => [id, place]))
  const known = new Set<number>()
  const edges: GraphEdge[] = []
  const add = (a: string, b: string) => {
    const [from, to] = [places.get(a), places.get(b)]
    if (from === undefined || to === undefined || from === to) return
    const key = Math.min(from, to) * nodes.length + Math.max(from, to)
    if (known.has(key)) return
    known.add(key)
    edges.push(a < b ? { source: a, target: b } : { source: b, target: a })
  }
  return { edges, add }
}

/** The ids that are at most `depth` links away from the centre, with the centre itself. */
const surroundings = (edges: readonly GraphEdge[], center: string, depth: number): Set<string> => {
  const reached = new Set([center])
  for (let round = 0; round < depth; round++) {
    const rim = edges.filter(({ source, target }) => reached.has(source) !== reached.has(target))
    for (const { source, target } of rim) reached.add(source).add(target)
  }
  return reached
}

export const buildGraphSnapshot = (
  objects: ReadonlyMap<string, ObjectRecord>,
  connections: readonly GraphConnection[],
  options: GraphSnapshotOptions,
): GraphSnapshot => {
  const { tags, blockRefs, center, depth = 1 } = options
  const nodes: ObjectRecord[] = []
  for (const object of objects.values()) {
    if (isLive(object) && isShown(object, options)) nodes.push(object)
  }
  const { edges, add } = createEdges(nodes)
  for (const { source, target, kind } of connections) {
    if (blockRefs || kind === "wiki") add(source, target)
  }
  for (const { source, target } of propertyEdges(objects)) add(source, target)
  if (tags) {
    for (const node of nodes) for (const tag of tagsOf(node)) add(node.id, tag)
  }
  if (center === undefined) return { nodes, edges }
  const near = surroundings(edges, center, depth)
  return {
    nodes: nodes.filter(({ id }) => near.has(id)),
    edges: edges.filter(({ source, target }) => near.has(source) && near.has(target)),
  }
}

/** Records from the server are new values, even if nothing in them has changed. */
const hasOtherLinks = (old: ObjectRecord | undefined, now: ObjectRecord | undefined): boolean =>
  !old ||
  !now ||
  old.deletedAt !== now.deletedAt ||
  old.objectClassId !== now.objectClassId ||
  !sameValue(old.properties, now.properties)

/** A value that changes whenever a title has changed. */
const titlesIn = derivedFromObjects(
  () => ({}),
  (old, now) => old?.title !== now?.title,
)

interface Inputs extends GraphFilter {
  readonly connections: readonly GraphConnection[]
  readonly center?: string | undefined
  readonly depth: number
}

/**
 * The notes and links of the graph. A note's record changes every few moments while text is
 * typed. A new snapshot is made only for changes that the graph shows, and links are searched
 * again only if some have changed.
 */
export const useGraphSnapshot = (inputs: Inputs): GraphSnapshot => {
  const { connections, center, depth, tags, blockRefs, time } = inputs
  const objects = useOutlineStore(state => state.objects)
  const snapshotIn = useMemo(
    () => derivedFromObjects(all => buildGraphSnapshot(all, connections, inputs), hasOtherLinks),
    [connections, center, depth, tags, blockRefs, time],
  )
  const snapshot = snapshotIn(objects)
  const titles = titlesIn(objects)
  return useMemo(
    () => ({ ...snapshot, nodes: snapshot.nodes.map(({ id }) => objects.get(id)!) }),
    [snapshot, titles],
  )
}
