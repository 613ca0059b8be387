import { syncedTables } from "#exchange/syncedTables.ts"
import { collapseSpace, type TitleOf } from "#model/content/contentText.ts"
import { blockSearchText } from "#model/links/mediaFiles.ts"
import { searchKey, withoutAccents } from "#model/titles/titleKeys.ts"
import { createBreaks } from "../fairness/fairShares.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { type LiveNote, liveNotesOf, type Reader, titlesOf } from "./liveNotes.ts"
import { mediaProps, readContent, textsOf } from "./noteTexts.ts"

/** A matching block: its row, its text as people read it, and the title and class of its note. */
export type BlockHit = Row & {
  readonly text: string
  readonly title: string
  readonly object_class_id: string
}

/** Matching blocks, and for each the blocks around it. `depth` is 1 for its parent and rises to the top. */
export interface HitsInContext {
  readonly rows: readonly BlockHit[]
  readonly ancestors: readonly (Row & { readonly hit: string; readonly depth: number })[]
}

const selectBlock = perStore(({ db }) =>
  db.prepare<[string], Row>(
    `SELECT id, ${syncedTables.blocks.columns.join(", ")} FROM blocks WHERE id = ?`,
  ),
)

const selectTitle = perStore(({ db }) =>
  db
    .prepare<[string, SqlValue], string>("SELECT title FROM objects WHERE id = ? AND space_id = ?")
    .pluck(),
)

export const readHit = (store: Store, blockId: string, note: LiveNote): BlockHit | null => {
  const row = selectBlock(store).get(blockId)
  if (!row) return null
  const titleOf = (id: string) => selectTitle(store).get(id, row.space_id ?? null)
  const { content, kind, props } = row
  const text = blockSearchText(readContent(content), kind, mediaProps(kind, props), titleOf)
  return { ...row, text, title: note.title, object_class_id: note.class_id }
}

/** The size of an answer, in characters. There is room for some thousand blocks. */
const mostCharacters = 4_000_000

const createRoom = () => {
  let characters = 0
  return ({ content, props }: Row): boolean => {
    const isFirst = characters === 0
    characters += String(content).length + String(props).length
    return isFirst || characters <= mostCharacters
  }
}

/** The found blocks that fit into an answer. Blocks that were deleted since are skipped. */
const readHits = (
  { store }: Reader,
  found: readonly (readonly [blockId: string, note: LiveNote])[],
): readonly BlockHit[] => {
  const hasRoom = createRoom()
  const hits: BlockHit[] = []
  for (const [id, note] of found) {
    const hit = readHit(store, id, note)
    if (!hit) continue
    if (!hasRoom(hit)) break
    hits.push(hit)
  }
  return hits
}

/**
 * The most ancestors that are read for a hit. Nobody nests deeper, and a cycle of parents would never end.
 */
const mostAbove = 100

export const withAncestors = ({ store }: Reader, rows: readonly BlockHit[]): HitsInContext => {
  const hasRoom = createRoom()
  const known = new Map<string, Row | undefined>()
  const read = (id: string) => {
    if (!known.has(id)) known.set(id, selectBlock(store).get(id))
    return known.get(id)
  }
  const ancestorsOf = (hit: BlockHit) => {
    const above = []
    let { parent_id: parentId } = hit as Row
    while (typeof parentId === "string" && above.length < mostAbove) {
      const parent = read(parentId)
      if (!parent || !hasRoom(parent)) break
      above.push({ ...parent, hit: hit.id, depth: above.length + 1 })
      parentId = parent.parent_id
    }
    return above
  }
  return { rows, ancestors: rows.flatMap(ancestorsOf) }
}

/** In characters. The beginning of a paragraph is enough, and each word costs a look at all texts. */
const longestPhrase = 200

const phraseOf = (query: string): string =>
  collapseSpace(searchKey(query)).slice(0, longestPhrase).trim()

/**
 * The words of a query. A block matches if its text has all of them. The text includes the titles of
 * linked notes. Devices mark the matches by the same rule.
 */
const wordsOf = (query: string): string[] =>
  [...new Set(phraseOf(query).split(" "))].filter(word => word !== "")

type FindHits = (
  note: LiveNote,
  words: readonly string[],
  most: number,
  isExact?: boolean,
) => Promise<string[]>

/**
 * Returns a function that finds the blocks of a note with all the words, the last changed first. Unless
 * `isExact`, accents don't matter.
 */
const hitFinder = (reader: Reader, titleOf: TitleOf): FindHits => {
  const takeBreak = createBreaks()
  return async (note, wanted, most, isExact = false) => {
    const hits: string[] = []
    if (wanted.length === 0) return hits
    const words = isExact ? wanted : wanted.map(withoutAccents)
    for (const texts of textsOf(reader, note.id)) {
      for (const block of texts) {
        const withTitles = block.textWithTitles?.(titleOf)
        const text = isExact
          ? (withTitles ?? block.text)
          : withTitles === undefined
            ? (block.plain ?? block.text)
            : withoutAccents(withTitles)
        if (!words.every(word => text.includes(word))) continue
        hits.push(block.id)
        if (hits.length >= most) return hits
      }
      await takeBreak()
    }
    return hits
  }
}

/**
 * How many hits of a note are listed before those of older notes. The open note is often the last edited;
 * without this limit its hits, which the device leaves out, could fill the whole list.
 */
const firstHits = 3

/**
 * Finds blocks for a query. Blocks with the exact query come before those with its words, and recently
 * edited notes come first.
 */
export const searchBlocks = async (
  reader: Reader,
  query: string,
  limit: number,
): Promise<readonly BlockHit[]> => {
  const notes = await liveNotesOf(reader)
  const hitsIn = hitFinder(reader, await titlesOf(notes))
  const chosen = new Map<string, LiveNote>()
  /** Adds up to `perNote` hits of each note. Returns the notes that may have more. */
  const choose = async (
    words: readonly string[],
    among: readonly LiveNote[],
    perNote: number,
    isExact = true,
  ) => {
    const fuller: LiveNote[] = []
    for (const note of among) {
      if (chosen.size >= limit) break
      const hits = await hitsIn(note, words, perNote, isExact)
      for (const id of hits) chosen.set(id, note)
      if (hits.length === perNote) fuller.push(note)
    }
    return fuller
  }
  const words = wordsOf(query)
  const phrase = phraseOf(query)
  if (phrase.includes(" ")) await choose([phrase], notes, firstHits)
  await choose(words, await choose(words, notes, firstHits), limit)
  await choose(words, await choose(words, notes, firstHits, false), limit, false)
  return readHits(reader, [...chosen].slice(0, limit))
}

export const countHits = async (
  reader: Reader,
  query: string,
): Promise<{ object_id: string; n: number }[]> => {
  const words = wordsOf(query)
  const notes = await liveNotesOf(reader)
  const hitsIn = hitFinder(reader, await titlesOf(notes))
  const counts: { object_id: string; n: number }[] = []
  for (const note of notes) {
    const { length: n } = await hitsIn(note, words, Infinity)
    if (n > 0) counts.push({ object_id: note.id, n })
  }
  return counts
}

export const searchInNotes = async (
  reader: Reader,
  notes: readonly LiveNote[],
  query: string,
  perNote: number,
): Promise<HitsInContext> => {
  const words = wordsOf(query)
  const hitsIn = hitFinder(reader, await titlesOf(await liveNotesOf(reader)))
  const hits: [string, LiveNote][] = []
  for (const note of notes) {
    for (const id of (await hitsIn(note, words, perNote)).slice(0, perNote)) hits.push([id, note])
  }
  return withAncestors(reader, readHits(reader, hits))
}
