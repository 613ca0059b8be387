/**
 * The order in which a picker offers objects: recent ones first, or the closest names for a query.
 */

import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { nameKeysOf, plainNameKeysOf } from "#model/titles/objectNames.ts"
import { compareTitlesZh, titleKey, withoutAccents } from "#model/titles/titleKeys.ts"
import { firstOf } from "#shared/lib/firstOf.ts"

const limits = { recent: 8, all: 200, found: 50 }

type Recency = (object: ObjectRecord) => number

/** When each tag was last used, which is the latest change of an object with the tag. */
export const tagLastUse = (objects: Iterable<ObjectRecord>): Map<string, number> => {
  const uses = new Map<string, number>()
  for (const object of objects) {
    if (!isLive(object)) continue
    for (const tag of tagsOf(object)) {
      uses.set(tag, Math.max(uses.get(tag) ?? 0, object.lastUpdated))
    }
  }
  return uses
}

export const tagPickerLists = (
  candidates: readonly ObjectRecord[],
  recentIds: readonly string[],
  recency: Recency,
): { recent: readonly ObjectRecord[]; rest: readonly ObjectRecord[] } => {
  const byId = new Map(candidates.map(object => [object.id, object]))
  const chosen = new Set(recentIds.flatMap(id => byId.get(id) ?? []).slice(0, limits.recent))
  const used = firstOf(
    candidates.filter(object => !chosen.has(object) && recency(object) > 0),
    limits.recent - chosen.size,
    (a, b) => recency(b) - recency(a) || compareTitlesZh(a, b),
  )
  for (const object of used) chosen.add(object)
  return {
    recent: [...chosen],
    rest: firstOf(
      candidates.filter(object => !chosen.has(object)),
      limits.all - chosen.size,
      compareTitlesZh,
    ),
  }
}

/**
 * How well the object matches. 0: the title begins with the query; 1: the title contains it; 2: an
 * alias does. 3 to 5 are the same without accents, and -1 is no match.
 */
const tierOf = (object: ObjectRecord, key: string): number => {
  const tier = tierAmong(nameKeysOf(object), key)
  if (tier >= 0) return tier
  const plainTier = tierAmong(plainNameKeysOf(object), withoutAccents(key))
  return plainTier < 0 ? -1 : plainTier + 3
}

const tierAmong = ({ title, aliases }: ReturnType<typeof nameKeysOf>, key: string): number => {
  if (title.startsWith(key)) return 0
  if (title.includes(key)) return 1
  return aliases.some(alias => alias.includes(key)) ? 2 : -1
}

export const rankObjectMatches = (
  candidates: readonly ObjectRecord[],
  query: string,
  recentIds: readonly string[],
  recency: Recency,
): ObjectRecord[] => {
  const key = titleKey(query)
  if (!key) return []
  const places = new Map(recentIds.map((id, index) => [id, index]))
  const placeOf = ({ id }: ObjectRecord) => places.get(id) ?? recentIds.length
  const matches = candidates.flatMap(object => {
    const tier = tierOf(object, key)
    return tier < 0 ? [] : [{ object, tier }]
  })
  return firstOf(
    matches,
    limits.found,
    (a, b) =>
      a.tier - b.tier ||
      placeOf(a.object) - placeOf(b.object) ||
      recency(b.object) - recency(a.object) ||
      compareTitlesZh(a.object, b.object),
  ).map(({ object }) => object)
}

export const hasExactTitleMatch = (candidates: readonly ObjectRecord[], query: string): boolean => {
  const key = titleKey(query)
  return candidates.some(object => {
    const { title, aliases } = nameKeysOf(object)
    return title === key || aliases.includes(key)
  })
}
