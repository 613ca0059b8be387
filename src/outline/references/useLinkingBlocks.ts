/** The blocks that link to a note or block. They are read again shortly after every save. */
import { useCallback, useEffect, useRef, useState } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import type { LinkingBlockRows } from "#data/store/linkQueries.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { type BlockHit, groupHits } from "#shared/objectDisplay/ClampedHit.tsx"

/**
 * Keeps a hit in the list while the user is writing in it, even if the link was deleted: the line
 * must not disappear while it is edited.
 */
const keepEditedHits = (
  next: readonly BlockHit[],
  previous: readonly BlockHit[],
  paneOf: (hit: BlockHit) => string,
): readonly BlockHit[] => {
  const editedPane = outlineStore.getState().editing?.pane
  const ids = new Set(next.map(({ block }) => block.id))
  return [...next, ...previous.filter(hit => !ids.has(hit.block.id) && paneOf(hit) === editedPane)]
}

const settleMs = 150

type LinkTarget =
  { readonly objectId: string; readonly alsoIds?: readonly string[] } | { readonly blockId: string }

export interface LinkingBlocks {
  readonly hits: readonly BlockHit[]
  /** Notes whose text isn't on this device, with the number of their linking blocks. */
  readonly absent: LinkingBlockRows["absent"]
  /** The number of all linking blocks, including those shown inside other hits. */
  readonly count: number
}

const read = (
  target: LinkTarget,
  options: { readonly shownSources?: readonly string[]; readonly atOnce?: boolean },
): Promise<LinkingBlockRows | null> =>
  ("blockId" in target
    ? dataStore.blockBacklinks({ ...target, ...options })
    : dataStore.backlinks({ ...target, ...options })
  )
    // After a failure the list stays as it is until the next change.
    .catch(() => null)

export const useLinkingBlocks = (
  target: LinkTarget,
  /** The beginning of the hits' pane keys; the id of the block follows. */
  panePrefix: string,
) => {
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [found, setFound] = useState<LinkingBlocks | null>(null)
  const [shown, setShown] = useState<readonly string[]>([])
  const key = JSON.stringify(target)
  const isComplete = useRef(false)
  useEffect(() => {
    let isWanted = true
    const show = (answer: LinkingBlockRows | null) => {
      if (!isWanted || !answer) return
      const { rows, absent } = answer
      isComplete.current = !absent.length
      const next = groupHits(rows)
      const distinct = new Set(rows.map(({ hit }) => hit)).size
      setFound(before => {
        const paneOf = ({ block }: BlockHit) => panePrefix + block.id
        const hits = keepEditedHits(next, before?.hits ?? [], paneOf)
        const elsewhere = absent.reduce((sum, { n }) => sum + n, 0)
        return { hits, absent, count: Math.max(distinct, hits.length) + elsewhere }
      })
    }
    const timer = setTimeout(async () => {
      const wanted = JSON.parse(key) as LinkTarget
      // The linking notes are shown first, as their texts may take longer.
      if (!isComplete.current) show(await read(wanted, { atOnce: true }))
      if (isWanted) show(await read(wanted, { shownSources: shown }))
    }, settleMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [key, panePrefix, shown, dataVersion])
  /** Called with notes that have come into view without their text, which is then fetched. */
  const fetchSources = useCallback(
    (ids: readonly string[]) =>
      setShown(before => {
        const more = ids.filter(id => !before.includes(id))
        return more.length ? [...before, ...more] : before
      }),
    [],
  )
  return { found, fetchSources }
}
