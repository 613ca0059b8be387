/** How many notes link to those that are about to go. */
import { useEffect, useState } from "react"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { objectsLinkingTo } from "#model/objects/propertyLinks.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * Adds up links from two places, the data store's answer and the properties of the loaded objects,
 * and counts each linking note once.
 */
const countIncomingLinks = async (ids: readonly string[]): Promise<number> => {
  if (!ids.length) return 0
  await flushSaves()
  const { ids: sources } = await dataStore.incomingLinkSources({ ids })
  return new Set([...sources, ...objectsLinkingTo(outlineStore.getState().objects, ids)]).size
}

/** Null while it is being counted. */
export const useIncomingLinkCount = (ids: readonly string[]): number | null => {
  // As a string, the ids can be compared by content, so an equal list in a new array doesn't count
  // again.
  const key = ids.join()
  const [found, setFound] = useState<{ key: string; count: number } | null>(null)
  useEffect(() => {
    let isWanted = true
    countIncomingLinks(key ? key.split(",") : []).then(
      count => isWanted && setFound({ key, count }),
      () => isWanted && setFound({ key, count: 0 }),
    )
    return () => {
      isWanted = false
    }
  }, [key])
  // A count that belongs to other ids reads as not yet known.
  return found?.key === key ? found.count : null
}
