import { useMemo } from "react"
import type { GraphFilter } from "#core/navigation/notes/viewPreferences.ts"
import type { GraphConnection } from "#data/store/linkQueries.ts"
import { madeOfObjects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { buildGraphSnapshot, type GraphSnapshot } from "./graphSnapshot.ts"

/** What comes back from the server is equal, but not the same. */
const hasOtherLinks = (old: ObjectRecord | undefined, now: ObjectRecord | undefined): boolean =>
  !old ||
  !now ||
  old.deletedAt !== now.deletedAt ||
  old.objectClassId !== now.objectClassId ||
  !sameValue(old.properties, now.properties)

/** Another value for each time that a title has changed. */
const titlesIn = madeOfObjects(
  () => ({}),
  (old, now) => old?.title !== now?.title,
)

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
  const snapshotIn = useMemo(
    () => madeOfObjects(all => buildGraphSnapshot(all, connections, inputs), hasOtherLinks),
    [connections, center, depth, tags, blockRefs, time],
  )
  const snapshot = snapshotIn(objects)
  const titles = titlesIn(objects)
  return useMemo(
    () => ({ ...snapshot, nodes: snapshot.nodes.map(({ id }) => objects.get(id)!) }),
    [snapshot, titles],
  )
}
