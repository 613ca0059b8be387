/** Asks the server for full-text results, and drops answers to questions that are outdated. */
import { useEffect, useRef, useState } from "react"
import { type SearchFailure, searchFailureCode, waitForAnswer } from "#data/api/debouncedSearch.ts"
import type { HitCount, ServerHit } from "#data/api/readEndpoints.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { groupHitRowsByObject, type HitRow } from "#shared/objectDisplay/ClampedHit.tsx"

/** The server sends at most this many hits of one note. */
export const hitsPerNote = 50

const failureOf = (error: unknown): SearchFailure =>
  searchFailureCode(error) ?? "errors.searchFailed"

const whenOnline = (run: () => void): (() => void) => {
  window.addEventListener("online", run)
  return () => window.removeEventListener("online", run)
}

type Hits = readonly HitRow<ServerHit>[]

interface Groups {
  readonly query: string
  readonly list: readonly HitCount[]
  readonly failure: SearchFailure | null
  /** The hits on this device, by their notes, while the server doesn't answer. */
  readonly onDevice: ReadonlyMap<string, Hits>
}

const noHits: Groups["onDevice"] = new Map()

const deviceLimit = 500

export const useSearchGroups = (query: string) => {
  const [result, setResult] = useState<Groups | null>(null)
  const [attempt, setAttempt] = useState(0)
  const retry = () => {
    setResult(null)
    setAttempt(attempt + 1)
  }
  useEffect(() => {
    if (!query) return
    const ending = new AbortController()
    const search = async () => {
      await flushSaves()
      return dataStore.searchGroups({ query })
    }
    const searchHere = async (failure: SearchFailure) => {
      setResult({ query, list: [], failure, onDevice: noHits })
      const { rows } = await dataStore.searchDevice({ query, limit: deviceLimit })
      const onDevice = groupHitRowsByObject(rows, [])
      const list = [...onDevice].map(([object_id, hits]) => ({ object_id, n: hits.length }))
      // The server may have answered meanwhile.
      setResult(now => (now?.query === query && now.failure ? { ...now, list, onDevice } : now))
    }
    void waitForAnswer(
      search(),
      ending.signal,
      ({ groups }) => setResult({ query, list: groups, failure: null, onDevice: noHits }),
      error => void searchHere(failureOf(error)).catch(() => {}),
    )
    return () => ending.abort()
  }, [query, attempt])
  const current = result?.query === query ? result : null
  const hasFailed = Boolean(current?.failure)
  useEffect(() => (hasFailed ? whenOnline(retry) : undefined), [hasFailed])
  return {
    groups: current?.list ?? [],
    onDevice: current?.onDevice ?? noHits,
    failure: current?.failure ?? null,
    isLoading: query !== "" && !current,
    retry,
  }
}

export interface NoteHits {
  readonly hits: Hits
  readonly failure: SearchFailure | null
  readonly retry: () => void
}

/** On return to a long list, the first cards come soon. */
const notesPerRequest = 30

/** The hits in the shown notes. One request after another asks for those that are new in the list. */
export const useSearchHits = (
  query: string,
  noteIds: readonly string[],
): ReadonlyMap<string, NoteHits> => {
  const [loaded, setLoaded] = useState({ query, notes: new Map<string, NoteHits>() })
  const requested = useRef({ query, ids: new Set<string>() })
  const [attempt, setAttempt] = useState(0)
  /** Forgets failed notes, so that the next request asks for them again. */
  const retry = () => {
    setLoaded(({ notes, ...rest }) => ({
      ...rest,
      notes: new Map([...notes].filter(([, { failure }]) => !failure)),
    }))
    setAttempt(count => count + 1)
  }
  const key = noteIds.join()
  useEffect(() => {
    if (requested.current.query !== query) requested.current = { query, ids: new Set() }
    const { ids } = requested.current
    const known = loaded.query === query ? loaded.notes : null
    const batch = noteIds.filter(id => !ids.has(id) && !known?.has(id)).slice(0, notesPerRequest)
    if (!query || !batch.length) return
    for (const id of batch) ids.add(id)
    let isWanted = true
    const settle = (noteOf: (id: string) => NoteHits) => {
      if (!isWanted) return
      isWanted = false
      setLoaded(before => {
        const notes = new Map(before.query === query ? before.notes : [])
        for (const id of batch) notes.set(id, noteOf(id))
        return { query, notes }
      })
    }
    dataStore.searchInObjects({ query, objectIds: batch, perNote: hitsPerNote }).then(
      ({ rows, ancestors }) => {
        const hits = groupHitRowsByObject(rows, ancestors)
        settle(id => ({ hits: hits.get(id) ?? [], failure: null, retry }))
      },
      error => {
        for (const id of batch) ids.delete(id)
        settle(() => ({ hits: [], failure: failureOf(error), retry }))
      },
    )
    return () => {
      // A newer request has begun, which also has to ask for the notes of this one.
      if (isWanted) for (const id of batch) ids.delete(id)
      isWanted = false
    }
  }, [query, key, attempt, loaded])
  const current = loaded.query === query ? loaded.notes : new Map<string, NoteHits>()
  const hasFailed = [...current.values()].some(({ failure }) => failure)
  useEffect(() => (hasFailed ? whenOnline(retry) : undefined), [hasFailed])
  return current
}
