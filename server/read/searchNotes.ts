import { collapseSpace } from "#model/content/contentText.ts"
import type { Store } from "../store/openStore.ts"
import { type BlockHit, type HitsInContext, readHit, withAncestors } from "./blockHits.ts"
import { type LiveNote, liveNotesOf, type Reader } from "./liveNotes.ts"
import { type BlockText, readTexts, textsOf } from "./noteTexts.ts"

const phraseOf = (query: string): string => collapseSpace(query.toLowerCase())

/** Whoever looks for a whole paragraph finds it by its beginning; each word takes a look at all texts. */
const mostWords = 50

/**
 * A block matches when its text holds the query, or else all words of it. Devices mark the hits by the
 * same rule.
 */
const wordsOf = (query: string): string[] =>
  [...new Set(phraseOf(query).split(" "))].filter(word => word !== "").slice(0, mostWords)

interface Word {
  readonly text: string
  /** The ids of the notes with the word in their titles: a link to one of them shows it. */
  readonly titled: ReadonlySet<string>
}

const inTitlesOf = (notes: readonly LiveNote[]) => {
  const titles = notes.map(({ id, title }) => ({ id, title: title.toLowerCase() }))
  return (text: string): Word => {
    const having = titles.filter(({ title }) => title.includes(text))
    return { text, titled: new Set(having.map(({ id }) => id)) }
  }
}

const holds = ({ text, titled }: BlockText, word: Word): boolean =>
  text.includes(word.text) || (word.titled.size > 0 && titled.some(id => word.titled.has(id)))

/** The blocks of a note that hold all the words, the last changed first. */
const hitsIn = (store: Store, note: LiveNote, words: readonly Word[]): readonly BlockText[] =>
  words.length > 0
    ? textsOf(store, note.id).filter(block => words.every(word => holds(block, word)))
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
  await readTexts(store, notes)
  const chosen = new Map<string, LiveNote>()
  const choose = (words: readonly Word[], perNote: number) => {
    for (const note of notes) {
      if (chosen.size >= limit) return
      for (const { id } of hitsIn(store, note, words).slice(0, perNote)) chosen.set(id, note)
    }
  }
  const toWord = inTitlesOf(notes)
  const words = wordsOf(query).map(toWord)
  const phrase = phraseOf(query)
  if (phrase.includes(" ")) choose([toWord(phrase)], firstHits)
  choose(words, firstHits)
  choose(words, limit)
  return [...chosen].slice(0, limit).map(([id, note]) => readHit(store, id, note))
}

export const countHits = async (
  reader: Reader,
  query: string,
): Promise<{ object_id: string; n: number }[]> => {
  const notes = liveNotesOf(reader)
  const words = wordsOf(query).map(inTitlesOf(notes))
  await readTexts(reader.store, notes)
  return notes.flatMap(note => {
    const n = hitsIn(reader.store, note, words).length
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
  const words = wordsOf(query).map(inTitlesOf(liveNotesOf(reader)))
  await readTexts(store, notes)
  const rows = notes.flatMap(note =>
    hitsIn(store, note, words)
      .slice(0, perNote)
      .map(({ id }) => readHit(store, id, note)),
  )
  return withAncestors(store, rows)
}
