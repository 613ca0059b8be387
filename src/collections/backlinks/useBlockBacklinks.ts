/** The blocks that link to a note, read again shortly after anything was saved. */
import { useEffect, useState } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { keepEditedHits } from "#outline/references/keepEditedHits.ts"
import { type BlockHit, groupHits } from "#shared/objectDisplay/groupHits.ts"

const settleMs = 150

export const backlinkPane = (host: string, blockId: string): string => `ref:${host}:${blockId}`

interface BlockBacklinks {
  readonly hits: readonly BlockHit[]
  /** Also those that show inside others. */
  readonly distinct: number
}

export const useBlockBacklinks = (
  objectId: string,
  host: string,
  /** Links to these count, too. */
  alsoIds: readonly string[],
): BlockBacklinks => {
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [found, setFound] = useState<BlockBacklinks>({ hits: [], distinct: 0 })
  const also = alsoIds.join()
  useEffect(() => {
    let isWanted = true
    const read = async () => {
      const args = { objectId, ...(also && { alsoIds: also.split(",") }) }
      const { rows } = await dataStore.backlinks(args)
      if (!isWanted) return
      const next = groupHits(rows)
      setFound(before => ({
        hits: keepEditedHits(next, before.hits, ({ block }) => backlinkPane(host, block.id)),
        distinct: new Set(rows.map(({ hit }) => hit)).size,
      }))
    }
    // A failed read leaves what was found before.
    const timer = setTimeout(() => read().catch(() => {}), settleMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [objectId, host, also, dataVersion])
  return found
}
