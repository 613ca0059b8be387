import { useMemo, useRef } from "react"
import type { GraphFilter } from "#core/navigation/notes/viewPreferences.ts"
import type { GraphConnection } from "#data/store/linkQueries.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { diffMaps, type PersistentMap } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { buildGraphSnapshot, type GraphSnapshot } from "./graphSnapshot.ts"

type Objects = PersistentMap<ObjectRecord>

/** What a change of the notes means for the graph. */
const changeBetween = (before: Objects, after: Objects): "links" | "titles" | null => {
  let change: "links" | "titles" | null = null
  diffMaps(before, after, (_id, old, next) => {
    if (
      !old ||
      !next ||
      old.deletedAt !== next.deletedAt ||
      old.objectClassId !== next.objectClassId ||
      // What comes back from the server is equal, but not the same.
      !sameValue(old.properties, next.properties)
    ) {
      change = "links"
    } else if (old.title !== next.title) change ??= "titles"
  })
  return change
}

interface Inputs extends GraphFilter {
  readonly connections: readonly GraphConnection[]
  readonly center?: string | undefined
  readonly depth: number
}

/**
 * Everything written changes a note's record, every few moments while one types. Only what the graph
 * shows of it leads to a new snapshot, and only links cost the time to find them all again.
 */
export const useGraphSnapshot = (inputs: Inputs): GraphSnapshot => {
  const { connections, center, depth, tags, blockRefs, time } = inputs
  const objects = useOutlineStore(state => state.objects)
  const others = [connections, center, depth, tags, blockRefs, time]
  const last = useRef<{ objects: Objects; others: unknown[]; snapshot: GraphSnapshot } | null>(null)
  return useMemo(() => {
    const before = last.current
    const isComparable = before?.others.every((value, i) => value === others[i]) ?? false
    const change = before && isComparable ? changeBetween(before.objects, objects) : "links"
    let snapshot: GraphSnapshot
    if (!before || change === "links") snapshot = buildGraphSnapshot(objects, connections, inputs)
    else if (change === "titles") {
      const nodes = before.snapshot.nodes.map(({ id }) => objects.get(id)!)
      snapshot = { ...before.snapshot, nodes }
    } else snapshot = before.snapshot
    last.current = { objects, others, snapshot }
    return snapshot
  }, [objects, ...others])
}
