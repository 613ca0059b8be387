/*
 * Gathers what the health report needs from the stores and computes it again when one of its
 * inputs changes. Which notes have content is read asynchronously, once for a data version, and
 * shared through a module-level cache. Until the connections, tag rows and contents are there the
 * report is null, and it is null with the error flag set when one of them can't be had.
 */
import { useEffect, useMemo, useState } from "react"
import { useTagRefs } from "#collections/tags/useTagUsage.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { useGraphConnections } from "#data/store/graphConnections.ts"
import { useToday } from "#model/dates/useToday.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useStoredClasses } from "../data/objects/definitionStores.ts"
import { computeHealthReport, type HealthReport } from "./healthReport.ts"

interface Contents {
  readonly ids: ReadonlySet<string>
  /** Nobody could say, so every note counts as written. */
  readonly partial: boolean
}

let cached: { readonly version: number; readonly contents: Promise<Contents> } | null = null

const readContents = (version: number): Promise<Contents> => {
  // The promise itself is cached, so callers that ask during a read share it.
  if (cached?.version === version) return cached.contents
  const contents = dataStore.objectsWithNotesContent().then(({ objectIds, fallback }) => ({
    ids: new Set(objectIds),
    partial: fallback === true,
  }))
  const entry = { version, contents }
  cached = entry
  const forget = () => {
    // An older read that ends late must not remove the entry of a newer version.
    if (cached === entry) cached = null
  }
  // Partial and failed reads are forgotten, so the next call reads again even for the same
  // version.
  contents.then(({ partial }) => partial && forget(), forget)
  return contents
}

interface ShownHealth {
  readonly report: HealthReport | null
  readonly partial: boolean
  readonly error: boolean
}

export const useHealthReport = (): ShownHealth => {
  const { connections, ready, error } = useGraphConnections()
  const { rows, failed: haveTagsFailed } = useTagRefs()
  const objects = useOutlineStore(state => state.objects)
  const version = useOutlineStore(({ dataVersion }) => dataVersion)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const classes = useStoredClasses()
  const today = useToday()
  const [contents, setContents] = useState<Contents | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    if (isLoading) return
    // Stops an answer for an earlier version from replacing a newer one. The contents already
    // shown stay until the new ones arrive.
    let isWanted = true
    readContents(version).then(
      next => {
        if (!isWanted) return
        setContents(next)
        setFailed(false)
      },
      () => isWanted && setFailed(true),
    )
    return () => {
      isWanted = false
    }
  }, [version, isLoading])
  // The stored classes are not used inside, but they are a dependency so that customClassIds() is
  // asked again when they change.
  const report = useMemo(
    () =>
      ready && rows && contents
        ? computeHealthReport({
            objects,
            connections,
            hasContent: id => contents.ids.has(id),
            customClassIds: customClassIds(),
            today,
            tagRefs: rows,
          })
        : null,
    [ready, rows, contents, objects, connections, classes, today],
  )
  // A failure to load tags matters only while there are no rows to work with.
  const isBroken = Boolean(error) || hasFailed || (haveTagsFailed && !rows)
  return {
    report: isBroken ? null : report,
    partial: contents?.partial ?? false,
    error: isBroken,
  }
}
