/**
 * All lists offer what is typed of a name in one order: what is called so, what begins so, what contains it,
 * and what has its words. Among equals, ticked tasks come last.
 */
import { firstOf } from "#shared/lib/firstOf.ts"
import { plainKey, searchTerms, withoutTagSign } from "../find/searchTerms.ts"
import { hasWord } from "../find/wordBounds.ts"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { isTask, isTaskClosed } from "../tasks/taskModel.ts"
import { aliasesOf, plainNameKey, plainNameKeysOf } from "./objectNames.ts"
import { straightKey, titleKey } from "./titleKeys.ts"
import { rankByParentPath } from "./titlePaths.ts"

/** How a name has the typed text, the closest first. Accents only count between names that are else the same. */
const closeness = { called: 0, calledPlainly: 1, begins: 2, contains: 3, words: 4 } as const

interface NameMatch {
  /** Its place in the order, from 0 on. */
  readonly rank: number
  /** The name, unless it is the title. */
  readonly alias?: string
}

/** Returns a function that matches an object with a typed text by the closest of its names. */
export const nameMatcher = (query: string): ((object: ObjectRecord) => NameMatch | null) => {
  const typed = withoutTagSign(query.trim())
  const text = straightKey(typed)
  const plain = plainNameKey(typed)
  const words = searchTerms(query).map(term => titleKey(term.plain))

  const compare = (plainKey: string, name: string): number | null => {
    const at = plainKey.indexOf(plain)
    if (at > 0) return closeness.contains
    if (at < 0) {
      return words.length && words.every(word => plainKey.includes(word)) ? closeness.words : null
    }
    if (plainKey.length > plain.length) return closeness.begins
    return straightKey(name) === text ? closeness.called : closeness.calledPlainly
  }

  return object => {
    const keys = plainNameKeysOf(object)
    let found = compare(keys.title, object.title)
    let alias: string | undefined
    for (let at = 0; at < keys.aliases.length; at++) {
      const name = aliasesOf(object)[at]!
      const other = compare(keys.aliases[at]!, name)
      if (other === null || (found !== null && found <= other)) continue
      found = other
      alias = name
    }
    if (found === null) return null
    const rank = found * 2 + (isTask(object) && isTaskClosed(object) ? 1 : 0)
    return alias === undefined ? { rank } : { rank, alias }
  }
}

/** Whether one of the names begins with the typed text, or has a word for each typed one that begins with it. */
export const beginsAsTyped = (names: readonly string[], query: string): boolean => {
  const plain = plainNameKey(withoutTagSign(query.trim()))
  const words = searchTerms(query).map(({ plain }) => plain)
  const hasWords = (name: string) =>
    words.length > 0 && words.every(word => hasWord(plainKey(name), word, false))
  return names.some(name => plainNameKey(name).startsWith(plain) || hasWords(name))
}

export interface RankedObject<T extends ObjectRecord = ObjectRecord> {
  readonly object: T
  /** The alias that matched instead of the title. */
  readonly alias?: string
}

type Compare = (a: ObjectRecord, b: ObjectRecord) => number

export const newestFirst: Compare = (a, b) => b.lastUpdated - a.lastUpdated

/**
 * The objects whose title or alias matches a typed text, the best first; without a text all but templates.
 * What matches equally well is compared by `compareEquals`.
 */
export const rankObjectsByTitle = <T extends ObjectRecord>(
  objects: Iterable<T>,
  query: string,
  limit = 8,
  compareEquals: Compare = newestFirst,
): RankedObject<T>[] => {
  const isTemplate = (object: T) => object.objectClassId === classIds.template
  if (titleKey(query) === "") {
    const offered = [...objects].filter(object => !isTemplate(object))
    return firstOf(offered, limit, compareEquals).map(object => ({ object }))
  }
  const matchOf = nameMatcher(query)
  const parentRank = rankByParentPath(query)
  const matches: { found: RankedObject<T>; order: number }[] = []
  for (const object of objects) {
    const match = matchOf(object)
    if (!match) continue
    const { rank, ...name } = match
    const ties = [parentRank(object.title) > 0, name.alias !== undefined, isTemplate(object)]
    const order = ties.reduce((sum, isLater) => sum * 2 + Number(isLater), rank)
    matches.push({ found: { object, ...name }, order })
  }
  return firstOf(
    matches,
    limit,
    (a, b) => a.order - b.order || compareEquals(a.found.object, b.found.object),
  ).map(({ found }) => found)
}
