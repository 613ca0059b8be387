/** Ranks notes by how well their titles match words that stand in a text. */

import { superLinkOf } from "#model/objects/builtinClasses.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { normalizeTitle, titleKey } from "#model/titles/titleKeys.ts"
import { firstOf } from "../menus/nameMatches.ts"
import { isNameTaken, newObjectRows } from "../menus/objectSuggestions.ts"
import type { SuggestItem, SuggestItemOf } from "../menus/suggestState.ts"

interface TitleTokens {
  readonly key: string
  /** Words and numbers, each once. */
  readonly tokens: readonly string[]
  /** The numbers in their order, with repetitions. */
  readonly numbers: readonly string[]
}

/**
 * Letters and digits never share a token: "v2.5" gives "v" and "2.5".
 */
const word = /\p{L}[\p{L}\p{M}]*|\p{Nd}+(?:\.\p{Nd}+)*/gu
const isNumber = (token: string): boolean => /^\p{Nd}/u.test(token)

export const titleTokens = (text: string): TitleTokens => {
  const found = normalizeTitle(text).match(word) ?? []
  return { key: titleKey(text), tokens: [...new Set(found)], numbers: found.filter(isNumber) }
}

const lengthOf = (tokens: readonly string[]): number => tokens.join("").length

/** From 0, for a title that has nothing to do with the words, to 10000. */
export const superLinkScore = (title: TitleTokens, words: TitleTokens): number => {
  // The tests run from the best match down, and the first that fits decides. An empty words.key
  // would be contained in each title and give 8500, so callers must deal with it first.
  if (title.key === words.key) return 10_000
  // Where both sides have numbers, these must agree in order and count: "part 1" and "part 2" give
  // 0 despite the shared word, while "part" alone goes on.
  const isOtherNumber = title.numbers.join("|") !== words.numbers.join("|")
  if (title.numbers.length && words.numbers.length && isOtherNumber) return 0
  if (title.key.includes(words.key)) return title.key.startsWith(words.key) ? 8500 : 8000
  const shared = words.tokens.filter(token => title.tokens.includes(token))
  // Shared words weigh by their length: "red apple" against "apple pie" gives 5 / 8. The 1
  // prevents a division by zero.
  const share = lengthOf(shared) / Math.max(1, lengthOf(words.tokens))
  if (words.tokens.length >= 2 && shared.length === words.tokens.length) return 7000 + share * 100
  // Short titles of one word would be found in everything.
  const isTelling = title.tokens.length >= 2 || title.key.replace(/\s/g, "").length >= 4
  // Han text has no spaces, so a whole run of it is one token. A title inside such a run is found
  // by its key instead.
  const isWithin =
    title.tokens.every(token => words.tokens.includes(token)) ||
    (/\p{Script=Han}/u.test(title.key) && words.key.includes(title.key))
  // A title without tokens would pass every(), hence the check of the length. "kyoto" in "trip to
  // kyoto" gets 6000 + 5 / 11 * 500 + 5, about 6232.
  if (isTelling && title.tokens.length && isWithin) return 6000 + share * 500 + title.key.length
  const most = Math.max(title.tokens.length, words.tokens.length)
  // Two of three words pass with 0.667, two of four don't.
  const isClose = shared.length >= 2 && shared.length / most >= 0.66
  return isClose && !shared.every(isNumber) ? 5000 + share * 500 : 0
}

/**
 * Keyed by the record itself, so a renamed note needs a new record, or its old tokens stay in use.
 */
const known = new WeakMap<ObjectRecord, readonly TitleTokens[]>()

/** Of the title and of all other names. */
const tokensOf = (object: ObjectRecord): readonly TitleTokens[] => {
  let tokens = known.get(object)
  if (!tokens) {
    tokens = [object.title, ...aliasesOf(object)].map(titleTokens)
    known.set(object, tokens)
  }
  return tokens
}

const linkable = objectsThat(object => isLive(object) && Boolean(superLinkOf(object.objectClassId)))

interface Candidate {
  readonly object: ObjectRecord
  readonly score: number
}

const compare = (a: Candidate, b: Candidate): number =>
  b.score - a.score ||
  b.object.lastUpdated - a.object.lastUpdated ||
  (a.object.id < b.object.id ? -1 : 1)

const superLinkCandidates = (
  objects: Objects,
  query: string,
  limit = 8,
): SuggestItemOf<"object">[] => {
  const words = titleTokens(query)
  // The best of a note's names counts. Without a key each note scores 1, so an empty query lists
  // those updated last.
  const scoreOf = (object: ObjectRecord): number =>
    words.key ? Math.max(...tokensOf(object).map(title => superLinkScore(title, words))) : 1
  const scored = [...linkable(objects).values()]
    .map(object => ({ object, score: scoreOf(object) }))
    .filter(({ score }) => score > 0)
  return firstOf(scored, compare, limit).map(({ object: { id, title, objectClassId } }) => ({
    kind: "object",
    objectId: id,
    title,
    objectClassId,
  }))
}

/** The notes that fit, then what could be made of the words. */
export const superLinkItems = (objects: Objects, query: string): SuggestItem[] => {
  // The limit of 8 holds for the notes found; the rows for a new one come on top.
  const isNew = titleKey(query) !== "" && !isNameTaken(objects, query)
  return [...superLinkCandidates(objects, query), ...(isNew ? newObjectRows(query) : [])]
}
