import { bySortKey } from "#model/blocks/orderKeys.ts"
import { hasBodyContent } from "#model/blocks/treeReading.ts"
import { contentSearchText, linkText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type LiveNote, type Reader, titleReader } from "./liveNotes.ts"
import { readContent, titlesInLine } from "./noteTexts.ts"

export interface PreviewLine {
  readonly kind: string
  readonly text: string
}

/**
 * Of a longer note only the lines that were written first are looked at, since others wait meanwhile. The
 * characters are those of their places.
 */
const most = { lines: 20_000, characters: 4_000_000 }

interface PlacedBlock extends Row {
  readonly sortKey: string
}

const statements = perStore(({ db }) => {
  const ofNote = `FROM blocks
    WHERE object_id = ? AND deleted_at IS NULL AND coalesce(part, 'notes') = 'notes'`
  return {
    next: db.prepare<[string, number], Row & { readonly place: number }>(
      `SELECT rowid AS place, id, kind, content ${ofNote} AND rowid > ? ORDER BY rowid LIMIT 1`,
    ),
    // Without the content, since a preview needs that of a few blocks only.
    places: db.prepare<[string], PlacedBlock>(
      `SELECT id, parent_id, kind, coalesce(sort_key, '') AS sortKey ${ofNote} LIMIT ${most.lines}`,
    ),
    content: db.prepare<[string], string>("SELECT content FROM blocks WHERE id = ?").pluck(),
  }
})

/** In characters. No card shows more of a line. */
const longestLine = 300

const kindOf = ({ kind }: Row): string => (typeof kind === "string" ? kind : "text")

/** What a place takes beside its texts, in bytes. */
const placeBytes = 300

const placesOf = (store: Store, objectId: string) => {
  const blocks: PlacedBlock[] = []
  let characters = 0
  for (const block of statements(store).places.iterate(objectId)) {
    for (const value of Object.values(block)) characters += String(value).length
    if (characters > most.characters) break
    blocks.push(block)
  }
  return { blocks, bytes: characters + placeBytes * blocks.length }
}

const firstLines = async (
  { store, takeBreak }: Reader,
  objectId: string,
  blocks: readonly Row[],
  max: number,
): Promise<PreviewLine[]> => {
  const sql = statements(store)
  const children = groupBy(blocks, block => (block.parent_id ?? null) as string | null)
  const spaceId = store.readRow("objects", objectId)?.space_id ?? null
  // A link can have any id, also that of another account's note.
  const titleOf = titleReader(store, spaceId)
  const labelled = (content: InlineContent): InlineContent => {
    const titleOfLink = titlesInLine(titleOf)
    return content.map(node =>
      node.type === "wikiLink"
        ? { ...node, attrs: { ...node.attrs, label: linkText(node.attrs, titleOfLink) } }
        : node,
    )
  }

  const lines: PreviewLine[] = []
  const waiting: Row[] = []
  const addBelow = (parentId: string | null) => {
    for (const block of (children.get(parentId) ?? []).toReversed()) waiting.push(block)
  }
  addBelow(null)
  for (let block = waiting.pop(); block && lines.length < max; block = waiting.pop()) {
    await takeBreak()
    const text = contentSearchText(labelled(readContent(sql.content.get(block.id)))).slice(
      0,
      longestLine,
    )
    if (text) lines.push({ kind: kindOf(block), text })
    addBelow(block.id)
  }
  return lines
}

/** The first lines of a note, with links as the titles of the linked notes. */
export const previewLines = async (
  reader: Reader,
  objectId: string,
  max: number,
): Promise<PreviewLine[]> => {
  await reader.takeBreak()
  const { blocks, bytes } = placesOf(reader.store, objectId)
  reader.room.need(bytes)
  try {
    return await firstLines(reader, objectId, blocks.sort(bySortKey), max)
  } finally {
    reader.room.leave(bytes)
  }
}

const hasWrittenBody = async ({ store, takeBreak }: Reader, objectId: string): Promise<boolean> => {
  const { next } = statements(store)
  for (let block = next.get(objectId, 0); block; block = next.get(objectId, block.place)) {
    if (hasBodyContent({ kind: kindOf(block), content: readContent(block.content) })) return true
    await takeBreak()
  }
  return false
}

/** The ids of the notes that have any content. */
export const notesWithContent = async (
  reader: Reader,
  notes: readonly LiveNote[],
): Promise<string[]> => {
  const written: string[] = []
  for (const { id } of notes) {
    if (await hasWrittenBody(reader, id)) written.push(id)
  }
  return written
}
