import { useCallback, useEffect, useState } from "react"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { dataStore } from "./dataStore.ts"
import type { GraphConnection } from "./linkQueries.ts"

let cached: { version: number; connections: Promise<readonly GraphConnection[]> } | null = null

/** All links between objects, read once for each version of the data. */
export const loadGraphConnections = (dataVersion: number): Promise<readonly GraphConnection[]> => {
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
  /** False until the first answer. */
  readonly ready: boolean
  /** Set when the last load failed; the connections are then those of the load before. */
  readonly error?: string
  readonly retry: () => void
}

/** Someone who types beside a graph saves again and again, mostly without a new link. */
const pauseBetweenReads = 1000

const none: Omit<GraphConnections, "retry"> = { connections: [], ready: false }

/**
 * The links between objects, read again after changes of the data. The list stays the same one
 * while no link changes.
 */
export const useGraphConnections = (): GraphConnections => {
  const isLoading = useOutlineStore(state => state.saveState === "loading")
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [attempt, setAttempt] = useState(0)
  const [shown, setShown] = useState(none)

  useEffect(() => {
    if (isLoading) return
    let isCurrent = true
    const load = async () => {
      try {
        const connections = await loadGraphConnections(dataVersion)
        if (isCurrent)
          setShown(last => (isSame(last, connections) ? last : { connections, ready: true }))
      } catch (error) {
        if (isCurrent) setShown(last => ({ ...last, error: issueText(toIssue(error)) }))
      }
    }
    let timer: ReturnType<typeof setTimeout> | undefined
    if (shown.ready && !shown.error) timer = setTimeout(load, pauseBetweenReads)
    else void load()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isLoading, dataVersion, attempt])

  const retry = useCallback(() => setAttempt(count => count + 1), [])
  return { ...shown, retry }
}

const isSame = (
  last: Omit<GraphConnections, "retry">,
  connections: readonly GraphConnection[],
): boolean => last.ready && !last.error && last.connections === connections
