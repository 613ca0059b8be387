import { firstOf } from "#shared/lib/firstOf.ts"
import { classIds } from "../objects/builtinClasses.ts"
import { groupIn, groupObjects, type Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { straightKey, straightQuotes, titleKey, withoutAccents } from "./titleKeys.ts"
import { rankByParentPath } from "./titlePaths.ts"

/** Names of tags are compared only among tags: a tag may be called like a note. */
export const isTag = (object: Pick<ObjectRecord, "objectClassId">): boolean =>
  object.objectClassId === classIds.tag

/** Stored data may hold anything under `aliases`. */
export const aliasesOf = (object: Pick<ObjectRecord, "properties">): readonly string[] => {
  const aliases: unknown = object.properties.aliases
  if (!Array.isArray(aliases)) return []
  return aliases.every(alias => typeof alias === "string")
    ? aliases
    : aliases.filter(alias => typeof alias === "string")
}

interface NameKeys {
  readonly title: string
  /** One key for each of `aliasesOf`. */
  readonly aliases: readonly string[]
}

const keysByObject = new WeakMap<ObjectRecord, NameKeys>()

/**
 * The keys of all names of an object, cached with the record: pickers ask for those of all
 * objects at every key press.
 */
export const nameKeysOf = (object: ObjectRecord): NameKeys => {
  let keys = keysByObject.get(object)
  if (!keys) {
    keys = { title: titleKey(object.title), aliases: aliasesOf(object).map(titleKey) }
    keysByObject.set(object, keys)
  }
  return keys
}

const plainKeysByObject = new WeakMap<NameKeys, NameKeys>()

/** The keys without accents; the same record when there are none. */
export const plainNameKeysOf = (object: ObjectRecord): NameKeys => {
  const keys = nameKeysOf(object)
  let plain = plainKeysByObject.get(keys)
  if (!plain) {
    const title = withoutAccents(keys.title)
    const aliases = keys.aliases.map(withoutAccents)
    const isSame = title === keys.title && aliases.every((alias, at) => alias === keys.aliases[at])
    plain = isSame ? keys : { title, aliases }
    plainKeysByObject.set(keys, plain)
  }
  return plain
}

const byName = groupObjects(object => {
  if (!isLive(object)) return []
  const { title, aliases } = nameKeysOf(object)
  return [title, ...aliases]
})

/** The live objects that have the name as their title or as an alias, tags among them. */
export const objectsCalled = (objects: Objects, name: string): ObjectRecord[] => [
  ...groupIn(byName(objects), titleKey(name)).values(),
]

const quotes = /['"]/

const byQuotedName = groupObjects(object => {
  if (!isLive(object)) return []
  const { title, aliases } = nameKeysOf(object)
  return [title, ...aliases].map(straightQuotes).filter(name => quotes.test(name))
})

/**
 * The objects whose names differ from this one at most in their kind of quotation marks. None if
 * the name has no such marks.
 */
export const objectsQuotedAs = (objects: Objects, name: string): ObjectRecord[] => {
  const key = straightKey(name)
  return quotes.test(key) ? [...groupIn(byQuotedName(objects), key).values()] : []
}

export interface RankedObject<T extends ObjectRecord = ObjectRecord> {
  readonly object: T
  /** The alias that matched instead of the title. */
  readonly alias?: string
}

/** How well a name's key matches: 0 equal, 1 begins with the query, 2 holds it, 3 holds its words. */
const matchRank = (key: string, query: string, words: readonly string[]): number | null => {
  const at = key.indexOf(query)
  if (at === 0) return key.length === query.length ? 0 : 1
  if (at > 0) return 2
  return words.length > 1 && words.every(word => key.includes(word)) ? 3 : null
}

/** The objects whose title or alias matches a typed text, the best first. */
export const rankObjectsByTitle = <T extends ObjectRecord>(
  objects: Iterable<T>,
  query: string,
  limit = 8,
): RankedObject<T>[] => {
  const isTemplate = (object: T) => object.objectClassId === classIds.template
  const queryKey = straightKey(query)
  if (queryKey === "") {
    return [...objects]
      .filter(object => !isTemplate(object))
      .sort((a, b) => b.lastUpdated - a.lastUpdated)
      .slice(0, limit)
      .map(object => ({ object }))
  }
  const words = query.split(/\s+/).map(straightKey).filter(Boolean)
  const hasQuotes = quotes.test(queryKey)
  const rankOf = (key: string) => matchRank(hasQuotes ? straightQuotes(key) : key, queryKey, words)
  const plainQuery = withoutAccents(queryKey)
  const plainWords = words.map(withoutAccents)
  /** Names that only match without their accents come after all others. */
  const plainRankOf = (key: string) => {
    const rank = matchRank(hasQuotes ? straightQuotes(key) : key, plainQuery, plainWords)
    return rank === null ? null : rank + 4
  }
  const parentRank = rankByParentPath(query)
  const matches: { found: RankedObject<T>; order: number }[] = []
  for (const object of objects) {
    const keys = nameKeysOf(object)
    const plainKeys = plainNameKeysOf(object)
    const isPlain = plainKeys === keys && plainQuery === queryKey
    const attempts = [
      { names: keys, rankName: rankOf },
      ...(isPlain ? [] : [{ names: plainKeys, rankName: plainRankOf }]),
    ]
    let rank: number | null = null
    let alias: string | undefined
    for (const { names, rankName } of attempts) {
      rank ??= rankName(names.title)
      for (let i = 0; rank === null && i < names.aliases.length; i++) {
        rank = rankName(names.aliases[i]!)
        if (rank !== null) alias = aliasesOf(object)[i]
      }
    }
    if (rank === null) continue
    const found = alias === undefined ? { object } : { object, alias }
    // One digit for each criterion, the weightiest first.
    const order =
      rank * 1000 +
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
