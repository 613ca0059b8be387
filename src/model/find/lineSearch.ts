/**
 * The search in the lines of notes. The server looks through all notes with it, and the device through
 * the open one, whose last words the server may not have.
 */
import { searchKey } from "../titles/titleKeys.ts"
import { plainKey, searchTerms } from "./searchTerms.ts"
import { hasWord } from "./wordBounds.ts"

export interface SearchableText {
  /** As `searchKey` has it. */
  readonly text: string
  /** As `plainKey` has it. */
  readonly plain: string
}

export const searchableText = (line: string): SearchableText => {
  const [text, plain] = [searchKey(line), plainKey(line)]
  // Mostly they are the same, and one of them is enough to keep.
  return { text, plain: plain === text ? text : plain }
}

/** How what was typed stands in a note, the closest first. */
export const lineCloseness = {
  /** A line has it in whole words. */
  words: 0,
  /** A line has it, but partly within longer words. */
  parts: 1,
  /** Its words stand in different lines, or in the title. */
  apart: 2,
} as const

export type LineCloseness = (typeof lineCloseness)[keyof typeof lineCloseness]

/** The rank of lines that only have some of the words, behind all others. */
export const lastRank = 4 * lineCloseness.apart

/** In characters. The beginning of a paragraph is enough, and each word costs a look at all texts. */
const longestQuery = 200

export interface FoundLines<T> {
  readonly lines: readonly T[]
  /** No line has all that was typed. */
  readonly areApart: boolean
}

export interface LineSearch {
  /**
   * The lines that make a note a hit: those with all that was typed. Without any, the words may also stand
   * in different lines and in the title.
   */
  readonly find: <T extends SearchableText>(lines: readonly T[], title: string) => FoundLines<T>
  /** Whether a found line has all in whole words. */
  readonly isWhole: (line: SearchableText) => boolean
  /** Smaller is better. Whole words count most, then words side by side, then the accents. */
  readonly rankOf: (line: SearchableText) => number
}

export const createLineSearch = (query: string): LineSearch => {
  const typed = searchTerms(query.slice(0, longestQuery))
  const phrase = typed.map(({ plain }) => plain).join(" ")
  // Few lines have the longest word, so the others are seldom looked for.
  const terms = [...typed].sort((a, b) => b.plain.length - a.plain.length)
  type Term = (typeof terms)[number]

  const holds = ({ plain }: SearchableText, term: Term) =>
    term.isPhrase ? hasWord(plain, term.plain, true) : plain.includes(term.plain)

  /** Parts of words don't count here: a long note has most of them somewhere. */
  const findApart = <T extends SearchableText>(
    lines: readonly T[],
    title: string,
  ): readonly T[] => {
    const begins = (text: SearchableText, term: Term) =>
      hasWord(text.plain, term.plain, term.isPhrase)
    const name = searchableText(title)
    const missing = terms.filter(term => !begins(name, term))
    // The title has all, so the note is found by its name.
    if (!missing.length) return []
    const found = new Set<T>()
    for (const term of missing) {
      const line = lines.find(each => begins(each, term))
      if (!line) return []
      found.add(line)
    }
    const together = lines.filter(line => missing.every(term => begins(line, term)))
    return together.length ? together : lines.filter(line => found.has(line))
  }

  const isWhole = ({ plain }: SearchableText) =>
    terms.every(term => term.isPhrase || hasWord(plain, term.plain, true))

  return {
    find: (lines, title) => {
      const [first, ...others] = terms
      if (!first) return { lines: [], areApart: false }
      const found = lines.filter(
        line => holds(line, first) && others.every(term => holds(line, term)),
      )
      const areApart = found.length === 0 && others.length > 0
      return { lines: areApart ? findApart(lines, title) : found, areApart }
    },
    isWhole,
    rankOf: line => {
      const closeness = isWhole(line) ? lineCloseness.words : lineCloseness.parts
      const isTogether = terms.length === 1 || line.plain.includes(phrase)
      const isAsTyped = terms.every(({ text }) => line.text.includes(text))
      return 4 * closeness + (isTogether ? 0 : 2) + (isAsTyped ? 0 : 1)
    },
  }
}
