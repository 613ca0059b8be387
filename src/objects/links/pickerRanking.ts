/**
 * The order in which a picker offers objects: recent ones first, or the closest names for a query.
 */

import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { closeness, isWholeMatch, type NameMatch, nameMatcher } from "#model/titles/nameMatching.ts"
import { nameKeysOf } from "#model/titles/objectNames.ts"
import { compareTitlesZh, titleKey } from "#model/titles/titleKeys.ts"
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
 * What is called exactly so comes first, then titles that begin with the query, those that contain it, and
 * aliases that do. Names that only match without accents follow in the same order, and then those that have
 * only its words.
 */
const tierOf = (match: NameMatch): number => {
  const { closeness: found, isPlain, key, text, alias } = match
  if (!isWholeMatch(match)) return isPlain ? 9 : 8
  const ofTitle = key.startsWith(text) ? 1 : 2
  const ofText = alias === undefined ? ofTitle : 3
  const tier = found <= closeness.leaf ? 0 : ofText
  return isPlain ? tier + 4 : tier
}

export const rankObjectMatches = (
  candidates: readonly ObjectRecord[],
  query: string,
  recentIds: readonly string[],
  recency: Recency,
): ObjectRecord[] => {
  if (!titleKey(query)) return []
  const matchOf = nameMatcher(query)
  const places = new Map(recentIds.map((id, index) => [id, index]))
  const placeOf = ({ id }: ObjectRecord) => places.get(id) ?? recentIds.length
  const matches = candidates.flatMap(object => {
    const match = matchOf(object)
    return match ? [{ object, tier: tierOf(match) }] : []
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

/** Whether a name contains the query, and not only its words. The best match is enough to know. */
export const isFoundWhole = ([best]: readonly ObjectRecord[], query: string): boolean => {
  const match = best && nameMatcher(query)(best)
  return Boolean(match && isWholeMatch(match))
}

export const hasExactTitleMatch = (candidates: readonly ObjectRecord[], query: string): boolean => {
  const key = titleKey(query)
  return candidates.some(object => {
    const { title, aliases } = nameKeysOf(object)
    return title === key || aliases.includes(key)
  })
}
