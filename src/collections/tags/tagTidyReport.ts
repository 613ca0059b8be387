/** Finds tags that could be tidied up. */
import { tagParentPaths } from "#data/objects/tags.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { aliasesOf, nameKeysOf } from "#model/titles/objectNames.ts"
import { compareTitlesZh, splitTitlePath, titleKey } from "#model/titles/titleKeys.ts"
import { compareTagTitles, type TagEntry } from "./tagStats.ts"

export interface TagPair {
  readonly keep: TagEntry
  readonly merge: TagEntry
}

interface TagTidyReport {
  /** Tags whose names differ only in their spelling. */
  readonly duplicates: readonly TagPair[]
  /** A tag at the top level, and one with the same name below another tag. */
  readonly underParent: readonly TagPair[]
  /**
   * One note in total, with the uses of lower tags included.
   */
  readonly usedOnce: readonly TagEntry[]
  /**
   * No notes and no tags below. A parent without notes still gives its children their place.
   */
  readonly unused: readonly TagEntry[]
  /** Parents in the paths of tags that aren't tags themselves. */
  readonly missingParents: readonly { title: string; children: readonly TagEntry[] }[]
}

const tidyKey = (text: string): string => text.toLowerCase().replace(/[\s_\-·.]/g, "")

const stripTrailingDigits = (text: string): string => text.replace(/\d+$/, "")

const leafKey = ({ tag }: TagEntry): string => tidyKey(splitTitlePath(tag.title).leaf)

/**
 * Digits at the end may be missing on one side only. `book` and `book2` match, but `book1` and
 * `book2` don't, as they probably number different things.
 */
const isSameButNumbered = (a: string, b: string): boolean =>
  a === b || stripTrailingDigits(a) === b || stripTrailingDigits(b) === a

/**
 * Keeps the tag with more notes: 5 against 2 gives a difference of 3, so `a` stays. With equal
 * numbers the shorter title stays, and if that is equal too, `a`.
 */
const orderPair = (a: TagEntry, b: TagEntry): TagPair => {
  const difference = a.total.notes - b.total.notes || b.tag.title.length - a.tag.title.length
  return difference >= 0 ? { keep: a, merge: b } : { keep: b, merge: a }
}

/**
 * Sorted, so two tags have the same key whichever of them is kept.
 */
const pairKey = ({ keep, merge }: TagPair): string => [keep.tag.id, merge.tag.id].sort().join("|")

/** Resolves a path in which parents may be named by their aliases. */
const aliasResolver = (entries: readonly TagEntry[]) => {
  const titles = new Map(
    entries.flatMap(({ tag }) =>
      aliasesOf(tag).map(alias => [titleKey(alias), tag.title] as const),
    ),
  )
  return (path: string): string => {
    let resolved = ""
    // Looks up the path so far after each step, so an alias may stand for one step or a whole
    // beginning. If `w` is an alias of `work`, then `w/x` becomes `work/x`.
    for (const step of path.split("/")) {
      resolved = resolved ? `${resolved}/${step}` : step
      resolved = titles.get(titleKey(resolved)) ?? resolved
    }
    return resolved
  }
}

/**
 * Compares tags only within buckets of the same parent and a similar name, which avoids checking
 * each tag against all others.
 */
const findDuplicates = (entries: readonly TagEntry[]): Map<string, TagPair> => {
  const resolve = aliasResolver(entries)
  const buckets = new Map<string, TagEntry[]>()
  for (const entry of entries) {
    const parent = titleKey(resolve(splitTitlePath(entry.tag.title).parent))
    const key = leafKey(entry)
    // Filed under the full key and the one without final digits, so that `book2` meets `book`. The
    // set avoids filing a name without digits twice.
    for (const name of new Set([key, stripTrailingDigits(key)])) {
      // A name such as `2024` has nothing left without its digits. Skipping it keeps purely
      // numeric names from sharing a bucket.
      if (!name) continue
      const bucket = `${parent}\0${name}`
      buckets.set(bucket, [...(buckets.get(bucket) ?? []), entry])
    }
  }
  const pairs = new Map<string, TagPair>()
  for (const bucket of buckets.values()) {
    for (const [index, a] of bucket.entries()) {
      for (const b of bucket.slice(index + 1)) {
        const pair = orderPair(a, b)
        const isPair = a !== b && isSameButNumbered(leafKey(a), leafKey(b))
        // Two tags can meet in two buckets, as `book2` and `book-2` do under `book2` and `book`.
        // Only the first meeting is kept.
        if (isPair && !pairs.has(pairKey(pair))) pairs.set(pairKey(pair), pair)
      }
    }
  }
  return pairs
}

/**
 * Always keeps the nested tag. A name that occurs below several parents gives one pair for each,
 * and pairs already known as duplicates are left out.
 */
const findUnderParents = (
  entries: readonly TagEntry[],
  known: ReadonlyMap<string, TagPair>,
): TagPair[] => {
  const nested = new Map<string, TagEntry[]>()
  for (const entry of entries) {
    const { parent, leaf } = splitTitlePath(entry.tag.title)
    if (parent) nested.set(titleKey(leaf), [...(nested.get(titleKey(leaf)) ?? []), entry])
  }
  return entries.flatMap(merge => {
    // Only top-level tags without children are offered for merging.
    if (merge.tag.title.includes("/") || merge.children.length) return []
    return (nested.get(nameKeysOf(merge.tag).title) ?? [])
      .map(keep => ({ keep, merge }))
      .filter(pair => !known.has(pairKey(pair)))
  })
}

/**
 * Aliases count as names, so a parent that exists under another name isn't missing. A tag joins
 * the group of each missing parent in its path, and the group's title has the spelling met first.
 */
const findMissingParents = (entries: readonly TagEntry[]) => {
  const names = new Set(
    entries.flatMap(({ tag }) => [nameKeysOf(tag).title, ...nameKeysOf(tag).aliases]),
  )
  const missing = new Map<string, { title: string; children: TagEntry[] }>()
  for (const entry of entries) {
    for (const path of tagParentPaths(entry.tag.title)) {
      const key = titleKey(path)
      if (names.has(key)) continue
      const group = missing.get(key) ?? { title: path, children: [] }
      group.children.push(entry)
      missing.set(key, group)
    }
  }
  return [...missing.values()].sort(compareTitlesZh)
}

export const buildTagTidyReport = (all: readonly TagEntry[]): TagTidyReport => {
  const entries = all.filter(({ tag }) => isLive(tag))
  const duplicates = findDuplicates(entries)
  const underParent = findUnderParents(entries, duplicates)
  // Tags already proposed for merging are left out of `usedOnce` and `unused`. The tags that are
  // kept can still appear there.
  const goes = new Set([...duplicates.values(), ...underParent].map(({ merge }) => merge.tag.id))
  const others = entries.filter(({ tag }) => !goes.has(tag.id)).sort(compareTagTitles)
  return {
    duplicates: [...duplicates.values()].sort(
      (a, b) => b.keep.total.notes - a.keep.total.notes || compareTagTitles(a.keep, b.keep),
    ),
    underParent,
    usedOnce: others.filter(({ total }) => total.notes === 1),
    unused: others.filter(({ total, children }) => !total.notes && !children.length),
    missingParents: findMissingParents(entries),
  }
}
