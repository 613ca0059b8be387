/**
 * Searches all lines on this device, for when the server doesn't answer. Those with the longest word as it was
 * typed are read first, and then the last changed.
 */
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { createLineSearch, searchableText } from "#model/find/lineSearch.ts"
import { searchTerms, textFinder } from "#model/find/searchTerms.ts"
import { blockSearchText } from "#model/links/mediaFiles.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

/** So many lines are read at a time, until there are enough hits. */
const pieceLines = 2000

/**
 * The pattern only sorts and leaves nothing out: for the word "cafe", a line with "Café" still
 * comes, but after the lines that match as typed. Only ids are read for all lines; their contents
 * follow piece by piece.
 */
const lineIds = async (word: string): Promise<readonly string[]> => {
  const [answer] = await syncDatabase.getAll<{ ids: string }>(
    `SELECT json_group_array(id) AS ids FROM (
      SELECT line.id FROM blocks line
      JOIN objects note ON note.id = line.object_id AND note.deleted_at IS NULL
      ORDER BY line.content || coalesce(line.props, '') LIKE ? DESC, line.updated_at DESC
    )`,
    [`%${word}%`],
  )
  // An aggregate without GROUP BY gives one row even when there are no lines, with "[]" as its
  // text, so there is an answer to parse.
  return JSON.parse(answer!.ids)
}

export const searchDevice = async ({
  query,
  limit,
}: {
  query: string
  limit: number
}): Promise<{ rows: ServerHit[] }> => {
  const words = searchTerms(query).map(({ text }) => text)
  if (!words.length) return { rows: [] }
  // Without a start value, reduce would throw on an empty list, so the return above has to come
  // first.
  const ids = await lineIds(words.reduce((a, b) => (b.length > a.length ? b : a)))
  const { objects } = outlineStore.getState()
  const isFound = textFinder(query)
  const { rankOf } = createLineSearch(query)
  const found: { hit: ServerHit; time: number; rank: number }[] = []
  // A piece is read to its end even when the limit is reached within it. With a limit of 9 and 12
  // hits in the first 2000 lines, no second piece is read, and all 12 are ranked before 3 are cut
  // off.
  for (let at = 0; at < ids.length && found.length < limit; at += pieceLines) {
    const piece = idList(ids.slice(at, at + pieceLines))
    for (const row of await readBlockRows(`b.id ${inIds}`, [piece])) {
      const { id, object_id, part, content, kind, props, last_updated: time } = row
      const text = blockSearchText(
        readStoredContent(content),
        kind,
        props === null ? null : JSON.parse(props),
        note => objects.get(note)?.title,
      )
      if (!isFound(text)) continue
      const hit = { id, object_id, part: normalizePart(part), text, content, kind, props }
      found.push({ hit, time, rank: rankOf(searchableText(text)) })
    }
  }
  // The lowest rank comes first, and among equal ranks the latest change.
  found.sort((a, b) => a.rank - b.rank || b.time - a.time)
  return { rows: found.slice(0, limit).map(({ hit }) => hit) }
}
