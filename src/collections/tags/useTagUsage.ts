/*
 * Reads the rows of tag references from the data store and joins them with the objects into usage,
 * hierarchy and statistics for components. The hooks build on each other: useTagStats on
 * useTagUsage, and that on useTagRefs, which asks again when dataVersion changes. Components that
 * ask about the same version share one read through the module's variable.
 */
import { useEffect, useMemo, useRef, useState } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { buildTagStats, type TagStats } from "./tagStats.ts"
import { type TagRefRow, tagHierarchy, tagUsage } from "./tagUsage.ts"

let asked: { readonly version: number; readonly rows: Promise<readonly TagRefRow[]> } | null = null

/** One read for all who ask about the same state of the data. */
const tagRefsFor = (version: number): Promise<readonly TagRefRow[]> => {
  if (asked?.version === version) return asked.rows
  const rows = dataStore.tagRefs().then(answer => answer.rows)
  // Kept before the answer is there, so that callers in the meantime get the same promise.
  asked = { version, rows }
  // A failed read is forgotten, so the next caller tries again. The comparison spares a newer read
  // that has taken its place.
  rows.catch(() => {
    if (asked?.rows === rows) asked = null
  })
  return rows
}

interface TagRefs {
  /** Undefined until the first answer. */
  readonly rows: readonly TagRefRow[] | undefined
  readonly failed: boolean
}

export const useTagRefs = (): TagRefs => {
  const version = useOutlineStore(({ dataVersion }) => dataVersion)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const [refs, setRefs] = useState<TagRefs>({ rows: undefined, failed: false })
  const latest = useRef(version)
  latest.current = version
  useEffect(() => {
    if (isLoading) return
    tagRefsFor(version).then(
      rows => {
        // The data changed while this read was under way, so its answer is outdated.
        if (latest.current !== version) return
        // Equal rows keep their old array, which spares useTagUsage from computing the usage
        // again.
        setRefs(known => ({
          rows: known.rows && sameValue(known.rows, rows) ? known.rows : rows,
          failed: false,
        }))
      },
      () => setRefs(({ rows }) => ({ rows, failed: true })),
    )
  }, [version, isLoading])
  return refs
}

export const useTagUsage = () => {
  const objects = useOutlineStore(state => state.objects)
  const { rows, failed } = useTagRefs()
  const usage = useMemo(() => tagUsage(rows), [rows])
  return { objects, usage, hierarchy: tagHierarchy(objects), isKnown: !!rows, failed }
}

export const useTagStats = (): TagStats => {
  const { objects, usage, hierarchy } = useTagUsage()
  return useMemo(() => buildTagStats(objects, usage, hierarchy), [objects, usage, hierarchy])
}
