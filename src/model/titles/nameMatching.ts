/**
 * Finds objects by what is typed of their names: all words, in any order, with or without accents. Each
 * list has an order of its own, for which the match says how close it is.
 */
import { firstOf } from "#shared/lib/firstOf.ts"
import { searchTerms } from "../find/searchTerms.ts"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { aliasesOf, type NameKeys, nameKeysOf, plainNameKeysOf } from "./objectNames.ts"
import { straightKey, straightQuotes, titleKey, withoutAccents } from "./titleKeys.ts"
import { rankByParentPath } from "./titlePaths.ts"

/** How a name holds the typed text, the closest first. */
export const closeness = {
  equal: 0,
  begins: 1,
  contains: 2,
  /** All words begin a word of the name. */
  words: 3,
  /** The words stand somewhere in the name. */
  parts: 4,
} as const

type Closeness = (typeof closeness)[keyof typeof closeness]

export interface NameMatch {
  readonly closeness: Closeness
  /** Set if the name only matches without its accents. */
  readonly isPlain: boolean
  /** The key of the matching name, with quotation marks and accents as in `text`. */
  readonly key: string
  /** The typed text as it was compared. */
  readonly text: string
  /** The name, unless it is the title. */
  readonly alias?: string
}

/** Smaller is closer. Names that only match without their accents come after all others. */
export const rankOfMatch = ({ closeness: found, isPlain }: NameMatch): number =>
  isPlain ? found + closeness.parts + 1 : found

/** The typed text as a whole, and its words if it has several. */
interface Wanted {
  readonly text: string
  readonly words: readonly string[]
}

type Compare = (key: string, wanted: Wanted) => Closeness | null

const compareWhole: Compare = (key, { text }) => {
  const at = key.indexOf(text)
  if (at < 0) return null
  if (at > 0) return closeness.contains
  return key.length === text.length ? closeness.equal : closeness.begins
}

/** A key has no blank between letters and digits, nor beside Chinese characters. */
const isWordStart = (key: string, at: number): boolean =>
  at === 0 || !/^(?:\p{L}\p{L}|\p{N}\p{N})/u.test(key.slice(at - 1, at + 1))

const beginsWord = (key: string, word: string): boolean => {
  let at = key.indexOf(word)
  while (at > 0 && !isWordStart(key, at)) at = key.indexOf(word, at + 1)
  return at >= 0
}

const compareWords: Compare = (key, { words }) => {
  if (!words.every(word => key.includes(word))) return null
  return words.every(word => beginsWord(key, word)) ? closeness.words : closeness.parts
}

const withStraightQuotes = ({ title, aliases }: NameKeys): NameKeys => ({
  title: straightQuotes(title),
  aliases: aliases.map(straightQuotes),
})

type Look = (keys: NameKeys, wanted: Wanted) => { found: Closeness; alias?: number } | null

const inTitle =
  (compare: Compare): Look =>
  ({ title }, wanted) => {
    const found = compare(title, wanted)
    return found === null ? null : { found }
  }

const inAliases =
  (compare: Compare): Look =>
  ({ aliases }, wanted) => {
    for (let alias = 0; alias < aliases.length; alias++) {
      const found = compare(aliases[alias]!, wanted)
      if (found !== null) return { found, alias }
    }
    return null
  }

/** The order in which names are looked through. The first that matches counts. */
const looks = {
  /** An alias with the whole text comes before a title that only has its words. */
  text: [
    inTitle(compareWhole),
    inAliases(compareWhole),
    inTitle(compareWords),
    inAliases(compareWords),
  ],
  title: [
    inTitle(compareWhole),
    inTitle(compareWords),
    inAliases(compareWhole),
    inAliases(compareWords),
  ],
}

/** Returns a function that matches the names of an object with a typed text. */
export const nameMatcher = (
  query: string,
  first: keyof typeof looks = "text",
): ((object: ObjectRecord) => NameMatch | null) => {
  const text = straightKey(query)
  const words = searchTerms(query).map(term => titleKey(term.text))
  const wanted = { text, words }
  const plainWanted = { text: withoutAccents(text), words: words.map(withoutAccents) }
  // A single word is the whole text.
  const isWord = words.length === 0 || (words.length === 1 && words[0] === text)
  const looked = isWord ? looks.text.slice(0, 2) : looks[first]
  const hasQuotes = /['"]/.test(text)

  const find = (object: ObjectRecord, names: NameKeys, isPlain: boolean): NameMatch | null => {
    const keys = hasQuotes ? withStraightQuotes(names) : names
    const compared = isPlain ? plainWanted : wanted
    for (const look of looked) {
      const match = look(keys, compared)
      if (!match) continue
      const { found: closeness, alias } = match
      const shared = { closeness, isPlain, text: compared.text }
      if (alias === undefined) return { ...shared, key: keys.title }
      return { ...shared, key: keys.aliases[alias]!, alias: aliasesOf(object)[alias]! }
    }
    return null
  }

  return object => {
    const keys = nameKeysOf(object)
    const match = find(object, keys, false)
    if (match) return match
    const plainKeys = plainNameKeysOf(object)
    if (plainKeys === keys && plainWanted.text === text) return null
    return find(object, plainKeys, true)
  }
}

// The order of the search

export interface RankedObject<T extends ObjectRecord = ObjectRecord> {
  readonly object: T
  /** The alias that matched instead of the title. */
  readonly alias?: string
}

/** The objects whose title or alias matches a typed text, the best first. */
export const rankObjectsByTitle = <T extends ObjectRecord>(
  objects: Iterable<T>,
  query: string,
  limit = 8,
): RankedObject<T>[] => {
  const isTemplate = (object: T) => object.objectClassId === classIds.template
  if (straightKey(query) === "") {
    return [...objects]
      .filter(object => !isTemplate(object))
      .sort((a, b) => b.lastUpdated - a.lastUpdated)
      .slice(0, limit)
      .map(object => ({ object }))
  }
  const matchOf = nameMatcher(query, "title")
  const parentRank = rankByParentPath(query)
  const matches: { found: RankedObject<T>; order: number }[] = []
  for (const object of objects) {
    const match = matchOf(object)
    if (!match) continue
    const { alias } = match
    const found = alias === undefined ? { object } : { object, alias }
    // One digit for each criterion, the weightiest first.
    const order =
      rankOfMatch(match) * 1000 +
      parentRank(object.title) * 100 +
      (alias === undefined ? 0 : 10) +
      (isTemplate(object) ? 1 : 0)
    matches.push({ found, order })
  }
  return firstOf(
    matches,
    limit,
    (a, b) => a.order - b.order || b.found.object.lastUpdated - a.found.object.lastUpdated,
  ).map(({ found }) => found)
}
