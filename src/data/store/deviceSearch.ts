/** Searches the texts on this device, for when the server doesn't answer. */
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { createLineSearch, searchableText } from "#model/find/lineSearch.ts"
import { searchTerms, textFinder } from "#model/find/searchTerms.ts"
import { blockSearchText } from "#model/links/mediaFiles.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { readBlockRows } from "./rowReads.ts"

/** The lines that are looked through, the last changed first. A short word stands in almost all. */
const mostLines = 2000

/**
 * A pattern for SQLite, which doesn't know letters with accents nor their capitals: these stand for any
 * letter. It only leaves out most of the lines.
 */
const linePattern = (word: string): string => {
  const isLoose = (letter: string) =>
    /[aceinosu'"%_]/.test(letter) || (letter > "\x7f" && letter !== letter.toUpperCase())
  return `%${[...word].map(letter => (isLoose(letter) ? "_" : letter)).join("")}%`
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
  const pattern = linePattern(words.reduce((a, b) => (b.length > a.length ? b : a)))
  const rows = await readBlockRows(
    `b.id IN (
      SELECT line.id FROM blocks line
      JOIN objects note ON note.id = line.object_id AND note.deleted_at IS NULL
      WHERE line.content LIKE ? OR line.props LIKE ?
      ORDER BY line.updated_at DESC LIMIT ${mostLines}
    )`,
    [pattern, pattern],
  )
  const { objects } = outlineStore.getState()
  const isFound = textFinder(query)
  const { rankOf } = createLineSearch(query)
  const found = rows.flatMap(row => {
    const { id, object_id, part, content, kind, props, last_updated: time } = row
    const text = blockSearchText(
      readStoredContent(content),
      kind,
      props === null ? null : JSON.parse(props),
      note => objects.get(note)?.title,
    )
    if (!isFound(text)) return []
    const hit = { id, object_id, part: normalizePart(part), text, content, kind, props }
    return [{ hit, time, rank: rankOf(searchableText(text)) }]
  })
  found.sort((a, b) => a.rank - b.rank || b.time - a.time)
  return { rows: found.slice(0, limit).map(({ hit }) => hit) }
}
