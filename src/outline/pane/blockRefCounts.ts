/*
 * Fetches the counts again whenever the object or the data version changes; a failed request
 * leaves the stored counts as they are.
 */
import { useEffect } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import { setRefCounts } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"

/** Keeps the counts of references to the blocks of an object in the store. */
export const useBlockRefCounts = (objectId: string): void => {
  const dataVersion = useOutlineStore(state => state.dataVersion)
  useEffect(() => {
    if (!objectId) return
    // Turned off by the cleanup, so a late answer can't overwrite the counts of a newer request.
    let isShown = true
    dataStore.blockRefCounts({ objectId }).then(
      ({ counts }) => {
        if (isShown)
          setRefCounts(objectId, new Map(counts.map(({ target_id, n }) => [target_id, n])))
      },
      () => {},
    )
    return () => {
      isShown = false
    }
  }, [objectId, dataVersion])
}
