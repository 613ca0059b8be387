/**
 * Finds objects by what is typed of their names: all words, in any order, with or without accents. All
 * lists offer them in one order.
 */
import { firstOf } from "#shared/lib/firstOf.ts"
import { searchTerms, withoutTagSign } from "../find/searchTerms.ts"
import { isWithinWord } from "../find/wordBounds.ts"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { isTask, isTaskClosed } from "../tasks/taskModel.ts"
import { aliasesOf, isTag, type NameKeys, nameKeysOf, plainNameKeysOf } from "./objectNames.ts"
import { straightKey, straightQuotes, titleKey, withoutAccents } from "./titleKeys.ts"
import { rankByParentPath, splitTitleParent } from "./titlePaths.ts"

/** How a name holds the typed text, the closest first. */
export const closeness = {
  equal: 0,
  /** The last part of a title that is a path is the text: "Places/Rome". */
  leaf: 1,
  /** The name has the text in whole words. */
  whole: 2,
  /** One of its words begins with the text. */
  begins: 3,
  /** The text stands within a word. */
  within: 4,
  /** The text isn't there as a whole, but each of its words begins a word of the name. */
  words: 5,
  /** Its words stand somewhere in the name. */
  parts: 6,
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

/** Whether the name has the typed text as a whole, and not only its words. */
export const isWholeMatch = ({ closeness: found }: NameMatch): boolean => found <= closeness.within

/** Where the last part of a title begins that is a path, else 0. */
const leafStart = (key: string): number =>
  key.includes("/") ? key.length - splitTitleParent(key).leaf.length : 0

/**
 * The order in which all lists offer what matches, smaller first. What is called exactly so comes before
 * names with the whole text, and these before names with its words. Among each of them, ticked tasks come
 * last. Whole words count more than parts of words, and notes more than tasks, which often name a note.
 */
export const rankOfMatch = (object: ObjectRecord, match: NameMatch): number => {
  const { closeness: found, isPlain, key, text } = match
  const group = Math.min(found, closeness.whole) + (isWholeMatch(match) ? 0 : 1)
  const isTodo = isTask(object)
  const isClosed = isTodo && isTaskClosed(object)
  const place = key.startsWith(text) ? 0 : key.startsWith(text, leafStart(key)) ? 1 : 2
  // One digit for each criterion, the weightiest first.
  const digits = [group, isClosed, found, isTodo, isPlain, place]
  return digits.reduce<number>((rank, digit) => rank * 10 + Number(digit), 0)
}

/** The typed text as a whole, and its words if it has several. */
interface Wanted {
  readonly text: string
  readonly words: readonly string[]
}

type Compare = (key: string, wanted: Wanted) => Closeness | null

const compareNames: Compare = (key, { text }) => {
  if (!key.endsWith(text)) return null
  if (key.length === text.length) return closeness.equal
  return text && key.length - leafStart(key) === text.length ? closeness.leaf : null
}

/** A key has no blank between letters and digits. */
const splitsWord = (key: string, at: number): boolean =>
  isWithinWord(key, at) && /^(?:\p{L}\p{L}|\p{N}\p{N})/u.test(key.slice(at - 1, at + 1))

/** A word such as "an" or "de" stands in many names, and is mostly the beginning of a longer one. */
const isShortWord = (text: string): boolean => /^\p{L}{1,2}$/u.test(text)

const compareText: Compare = (key, { text }) => {
  let found: Closeness | null = null
  for (let at = key.indexOf(text); at >= 0; at = key.indexOf(text, at + 1)) {
    if (splitsWord(key, at)) found ??= closeness.within
    else if (isShortWord(text) || splitsWord(key, at + text.length)) found = closeness.begins
    else return closeness.whole
  }
  return found
}

const beginsWord = (key: string, word: string): boolean => {
  let at = key.indexOf(word)
  while (at > 0 && splitsWord(key, at)) at = key.indexOf(word, at + 1)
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

/** Asked one after the other: what is called exactly so is found by that name, whatever else its title holds. */
const looksAtText = [
  inTitle(compareNames),
  inAliases(compareNames),
  inTitle(compareText),
  inAliases(compareText),
]

const looks = [...looksAtText, inTitle(compareWords), inAliases(compareWords)]

/** Returns a function that matches the names of an object with a typed text. */
export const nameMatcher = (query: string): ((object: ObjectRecord) => NameMatch | null) => {
  const text = straightKey(withoutTagSign(query.trim()))
  const words = searchTerms(query).map(term => titleKey(term.text))
  const wanted = { text, words }
  const plainWanted = { text: withoutAccents(text), words: words.map(withoutAccents) }
  // A single word is the whole text.
  const isWord = words.length === 0 || (words.length === 1 && words[0] === text)
  const looked = isWord ? looksAtText : looks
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

/** The objects whose title or alias matches a typed text, the best first. "#" is typed before tags. */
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
  const matchOf = nameMatcher(query)
  const parentRank = rankByParentPath(query)
  const isForTags = withoutTagSign(query.trim()) !== query.trim()
  const matches: { found: RankedObject<T>; order: number }[] = []
  for (const object of objects) {
    const match = matchOf(object)
    if (!match) continue
    const { alias } = match
    const found = alias === undefined ? { object } : { object, alias }
    const order =
      (isForTags && !isTag(object) ? 1e9 : 0) +
      rankOfMatch(object, match) * 1000 +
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
