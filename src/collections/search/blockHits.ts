/** Finds blocks that contain a query: in memory for the open note, on the server for all others. */

import { useEffect, useMemo, useRef, useState } from "react"
import {
  createDebouncedSearch,
  normalizeSearchQuery,
  type SearchFailure,
  toastSearchFailure,
} from "#data/api/debouncedSearch.ts"
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { normalizePart, type ObjectPart, objectParts, treeKey } from "#model/blocks/block.ts"
import { createLineSearch, searchableText } from "#model/find/lineSearch.ts"
import { plainKey, searchTerms } from "#model/find/searchTerms.ts"
import { blockSearchText } from "#model/links/mediaFiles.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * The common form of hits from memory and from stored rows, so that both can stand in one list.
 */
export interface PaletteHit {
  readonly blockId: string
  readonly objectId: string
  readonly part: ObjectPart
  readonly text: string
}

/**
 * More are asked for than shown, because merging drops the stored rows of the open note. If 10 of
 * 24 rows belong to it, 14 remain and 12 are shown.
 */
const limits = { asked: 24, shown: 12 }

/** Joins both lists. The hits from memory win, since they are up to date. */
const mergeBlockHits = (
  own: readonly PaletteHit[],
  stored: readonly PaletteHit[],
  noteId: string | null,
  max: number,
): PaletteHit[] => [...own, ...stored.filter(({ objectId }) => objectId !== noteId)].slice(0, max)

/**
 * Searches the loaded trees of one note, going through its parts in turn. A part without a loaded
 * tree adds no lines.
 */
const openNoteHits = (noteId: string, query: string): PaletteHit[] => {
  const { trees, objects } = outlineStore.getState()
  const titleOf = (id: string) => objects.get(id)?.title ?? ""
  const search = createLineSearch(query)
  const lines = objectParts.flatMap(part =>
    [...(trees.get(treeKey(noteId, part))?.blocks.values() ?? [])].map(block => {
      // The text of a block can depend on the titles of other objects, so a lookup goes along. An
      // object that isn't loaded counts as having an empty title.
      const text = blockSearchText(block.content, block.kind, block.props, titleOf)
      const hit = { blockId: block.id, objectId: noteId, part, text }
      return { ...searchableText(text), hit, time: block.lastUpdated }
    }),
  )
  const found = search.find(lines, titleOf(noteId))
  // When `areApart` is set, the lines share rank 0 and the order comes from the time alone, newest
  // first. Otherwise the lower rank leads and the time breaks ties.
  return found.lines
    .map(line => ({ ...line, rank: found.areApart ? 0 : search.rankOf(line) }))
    .sort((a, b) => a.rank - b.rank || b.time - a.time)
    .map(({ hit }) => hit)
}

const serverHit = ({ id, object_id, part, text }: ServerHit): PaletteHit => ({
  blockId: id,
  objectId: object_id,
  part: normalizePart(part),
  text,
})

interface Found {
  readonly query: string
  readonly hits: readonly PaletteHit[]
  readonly failure: SearchFailure | null
  /** Whether more hits may come. */
  readonly isSearching: boolean
}

/**
 * Its empty query equals no real one, so until a first result is set, a typed query counts as
 * still being searched.
 */
const nothing: Found = { query: "", hits: [], failure: null, isSearching: false }

interface PaletteHits extends Omit<Found, "query"> {
  /** Doesn't wait for the server if the device has hits. */
  readonly hurry: () => void
}

export const usePaletteBlockHits = (text: string): PaletteHits => {
  const [found, setFound] = useState(nothing)
  // The functions below are made once, so they would see only the first text. The ref gives them
  // the current one.
  const typed = useRef(text)
  typed.current = text
  const { search, hurry } = useMemo(() => {
    const limit = limits.asked
    const foundWith = (
      query: string,
      rows: readonly ServerHit[],
      failure: SearchFailure | null,
      isSearching = false,
    ): Found => {
      // The open note is looked up when results are put together, not when the query was sent, so
      // the merge fits the note that is open by then.
      const noteId = outlineStore.getState().panes.get("main")?.objectId ?? null
      const own = noteId ? openNoteHits(noteId, query) : []
      return {
        query,
        hits: mergeBlockHits(own, rows.map(serverHit), noteId, limits.shown),
        failure,
        isSearching,
      }
    }
    // Runs after the server search has failed. Hits from memory appear at once with the failure,
    // and the rows stored on the device are added later. If the device search fails too, it counts
    // as empty, so that `isSearching` still ends.
    const searchHere = async (query: string, failure: SearchFailure | null) => {
      setFound(foundWith(query, [], failure, true))
      const { rows } = await dataStore.searchDevice({ query, limit }).catch(() => ({ rows: [] }))
      // The server may have answered meanwhile.
      setFound(now =>
        now.query === query && now.failure ? foundWith(query, rows, now.failure) : now,
      )
    }
    // Shows hits from the device ahead of the server's answer. An empty result changes nothing,
    // and a result already set for this query stays.
    const hurry = async () => {
      const query = normalizeSearchQuery(typed.current)
      if (!query) return
      const { rows } = await dataStore.searchDevice({ query, limit })
      // The text may have changed during the wait, and then these rows answer an old query.
      if (!rows.length || normalizeSearchQuery(typed.current) !== query) return
      setFound(now => (now.query === query ? now : foundWith(query, rows, null)))
    }
    const search = createDebouncedSearch(
      (query, signal) => dataStore.searchBlocks({ query, limit, signal }),
      ({ rows }, query) => setFound(foundWith(query, rows, null)),
      (error, query) => void searchHere(query, toastSearchFailure(error)),
    )
    return { search, hurry: () => void hurry().catch(() => {}) }
  }, [])
  useEffect(() => void search.search(text), [search, text])
  // Kept apart from the effect above, so that `cancel` runs when the component goes away and not
  // on each change of the text.
  useEffect(() => () => search.cancel(), [search])

  const query = normalizeSearchQuery(text)
  if (!query) return { ...nothing, hurry }
  if (found.query === query) return { ...found, hurry }
  // Until the new answer arrives, the old hits that may still match are shown.
  const terms = searchTerms(query)
  // One matching term is enough. With the single term "team" after "tea", an old hit "green tea"
  // goes and "team plan" stays.
  const mayMatch = ({ text }: PaletteHit) =>
    terms.some(({ plain }) => plainKey(text).includes(plain))
  return { hits: found.hits.filter(mayMatch), failure: null, isSearching: true, hurry }
}
