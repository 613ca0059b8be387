import { useCallback, useEffect, useState } from "react"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { dataStore } from "./dataStore.ts"
import type { GraphConnection } from "./linkQueries.ts"

let cached: { version: number; connections: Promise<GraphConnection[]> } | null = null

/** All links between objects, read once for each version of the data. */
export const loadGraphConnections = (dataVersion: number): Promise<GraphConnection[]> => {
  if (cached?.version === dataVersion) return cached.connections
  const connections = dataStore.graphConnections().then(answer => answer.connections)
  const entry = { version: dataVersion, connections }
  cached = entry
  connections.catch(() => {
    if (cached === entry) cached = null
  })
  return connections
}

export interface GraphConnections {
  readonly connections: readonly GraphConnection[]
  /** False until there was a first answer. */
  readonly ready: boolean
  /** The last load failed; the connections are those before it. */
  readonly error?: string
  readonly retry: () => void
}

const none: Omit<GraphConnections, "retry"> = { connections: [], ready: false }

/** Keeps up with the data, and keeps the very same list while the links are the same. */
export const useGraphConnections = (): GraphConnections => {
  const isLoading = useOutlineStore(state => state.saveState === "loading")
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [attempt, setAttempt] = useState(0)
  const [shown, setShown] = useState(none)

  useEffect(() => {
    if (isLoading) return
    let isCurrent = true
    loadGraphConnections(dataVersion).then(
      connections => {
        if (isCurrent)
          setShown(last => ({ connections: keepEqual(last, connections), ready: true }))
      },
      (error: unknown) => {
        if (isCurrent) setShown(last => ({ ...last, error: issueText(toIssue(error)) }))
      },
    )
    return () => {
      isCurrent = false
    }
  }, [isLoading, dataVersion, attempt])

  const retry = useCallback(() => setAttempt(count => count + 1), [])
  return { ...shown, retry }
}

const keepEqual = (
  last: Pick<GraphConnections, "connections">,
  next: readonly GraphConnection[],
): readonly GraphConnection[] =>
  JSON.stringify(last.connections) === JSON.stringify(next) ? last.connections : next
