import { collapseSpace, type TitleOf } from "#model/content/contentText.ts"
import type { Store } from "../store/openStore.ts"
import { type BlockHit, type HitsInContext, readHit, withAncestors } from "./blockHits.ts"
import { type LiveNote, liveNotesOf, type Reader, titlesOf } from "./liveNotes.ts"
import { type BlockText, readTexts, textsOf } from "./noteTexts.ts"

const phraseOf = (query: string): string => collapseSpace(query.toLowerCase())

/** Whoever looks for a whole paragraph finds it by its beginning; each word takes a look at all texts. */
const mostWords = 50

/**
 * A block matches when its text holds the query, or else all words of it. Devices mark the hits by the
 * same rule. The titles that its links show are part of the text, as for whoever reads it.
 */
const wordsOf = (query: string): string[] =>
  [...new Set(phraseOf(query).split(" "))].filter(word => word !== "").slice(0, mostWords)

/** The blocks of a note that hold all the words, the last changed first. */
const hitsIn = (
  store: Store,
  note: LiveNote,
  words: readonly string[],
  titleOf: TitleOf,
): readonly BlockText[] =>
  words.length > 0
    ? textsOf(store, note.id).filter(block => {
        const text = block.textWithTitles?.(titleOf) ?? block.text
        return words.every(word => text.includes(word))
      })
    : []

/**
 * So many hits of a note stand before those of older notes. The device leaves out the note that is
 * open, which often is the last edited and could fill the whole list.
 */
const firstHits = 3

/** The query as it stands comes before its words apart, and a note before those edited earlier. */
export const searchBlocks = async (
  reader: Reader,
  query: string,
  limit: number,
): Promise<BlockHit[]> => {
  const { store } = reader
  const notes = liveNotesOf(reader)
  const titleOf = titlesOf(notes)
  await readTexts(store, notes, titleOf)
  const chosen = new Map<string, LiveNote>()
  const choose = (words: readonly string[], perNote: number) => {
    for (const note of notes) {
      if (chosen.size >= limit) return
      for (const { id } of hitsIn(store, note, words, titleOf).slice(0, perNote))
        chosen.set(id, note)
    }
  }
  const words = wordsOf(query)
  const phrase = phraseOf(query)
  if (phrase.includes(" ")) choose([phrase], firstHits)
  choose(words, firstHits)
  choose(words, limit)
  return [...chosen].slice(0, limit).map(([id, note]) => readHit(store, id, note))
}

export const countHits = async (
  reader: Reader,
  query: string,
): Promise<{ object_id: string; n: number }[]> => {
  const words = wordsOf(query)
  const notes = liveNotesOf(reader)
  const titleOf = titlesOf(notes)
  await readTexts(reader.store, notes, titleOf)
  return notes.flatMap(note => {
    const n = hitsIn(reader.store, note, words, titleOf).length
    return n > 0 ? [{ object_id: note.id, n }] : []
  })
}

export const searchInNotes = async (
  reader: Reader,
  notes: readonly LiveNote[],
  query: string,
  perNote: number,
): Promise<HitsInContext> => {
  const { store } = reader
  const words = wordsOf(query)
  const titleOf = titlesOf(liveNotesOf(reader))
  await readTexts(store, notes, titleOf)
  const rows = notes.flatMap(note =>
    hitsIn(store, note, words, titleOf)
      .slice(0, perNote)
      .map(({ id }) => readHit(store, id, note)),
  )
  return withAncestors(store, rows)
}
