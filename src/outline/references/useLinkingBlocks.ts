/** The blocks that link to a note or to a block, read again shortly after anything was saved. */
import { useCallback, useEffect, useRef, useState } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import type { LinkingBlockRows } from "#data/store/linkQueries.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { type BlockHit, groupHits } from "#shared/objectDisplay/ClampedHit.tsx"

/**
 * A hit that somebody writes in stays until the caret leaves it, also when the link is typed away:
 * the line must not vanish under one's hands.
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

interface LinkingBlocks {
  readonly hits: readonly BlockHit[]
  /** Notes whose text isn't on this device yet, with the number of their blocks. */
  readonly absent: LinkingBlockRows["absent"]
  /** All blocks, also those that show inside others. */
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
    // All stays as it is until the next change.
    .catch(() => null)

export const useLinkingBlocks = (
  target: LinkTarget,
  /** What the keys of the panes of its hits begin with; the id of the block follows. */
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
      // Which notes link here is known long before their texts have come.
      if (!isComplete.current) show(await read(wanted, { atOnce: true }))
      if (isWanted) show(await read(wanted, { shownSources: shown }))
    }, settleMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [key, panePrefix, shown, dataVersion])
  /** To be told which notes without a text have come into view: it is fetched. */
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
