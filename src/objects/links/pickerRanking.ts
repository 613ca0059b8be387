/**
 * The order in which a picker offers objects: recent ones first, or the closest names for a query.
 */

import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { nameKeysOf } from "#model/titles/objectNames.ts"
import { compareTitlesZh, titleKey } from "#model/titles/titleKeys.ts"
import { firstOf } from "#shared/lib/firstOf.ts"

/**
 * `all` bounds both lists of `tagPickerLists` together, while `found` bounds the results for a
 * query.
 */
const limits = { recent: 8, all: 200, found: 50 }

type Recency = (object: ObjectRecord) => number

/** When each tag was last used, which is the latest change of an object with the tag. */
export const tagLastUse = (objects: Iterable<ObjectRecord>): Map<string, number> => {
  const uses = new Map<string, number>()
  for (const object of objects) {
    // Objects in the trash don't count as uses, so a tag that only they have gets no entry.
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
  // Looking ids up among the candidates drops recent ids that are no longer on offer, and the
  // order of `recentIds` is kept.
  const byId = new Map(candidates.map(object => [object.id, object]))
  const chosen = new Set(recentIds.flatMap(id => byId.get(id) ?? []).slice(0, limits.recent))
  // Fills the places left over by the recent choices: with 3 of them, up to 5 more objects. Those
  // with a recency of 0 were never used and are left for `rest`.
  const used = firstOf(
    candidates.filter(object => !chosen.has(object) && recency(object) > 0),
    limits.recent - chosen.size,
    (a, b) => recency(b) - recency(a) || compareTitlesZh(a, b),
  )
  // Adding them to the same set keeps them out of `rest` below. A set iterates in insertion order,
  // so explicit choices stay in front.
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

/** What matches equally well comes in the order of use. */
export const rankObjectMatches = (
  candidates: readonly ObjectRecord[],
  query: string,
  recentIds: readonly string[],
  recency: Recency,
): ObjectRecord[] => {
  // Objects outside the recent list share the place after its end. With two recent ids the places
  // are 0 and 1, and all others get 2, so their recency and then their title decide.
  const places = new Map(recentIds.map((id, index) => [id, index]))
  const placeOf = ({ id }: ObjectRecord) => places.get(id) ?? recentIds.length
  return rankObjectsByTitle(
    candidates,
    query,
    limits.found,
    (a, b) => placeOf(a) - placeOf(b) || recency(b) - recency(a) || compareTitlesZh(a, b),
  ).map(({ object }) => object)
}

export const hasExactTitleMatch = (candidates: readonly ObjectRecord[], query: string): boolean => {
  // The query and the names are compared as normalized keys, so the raw query must not be compared
  // with `title` or `aliases` directly.
  const key = titleKey(query)
  return candidates.some(object => {
    const { title, aliases } = nameKeysOf(object)
    return title === key || aliases.includes(key)
  })
}
