/** All tags with their numbers of uses, and their order in the overview. */
import { useMemo } from "react"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { currentPref, jsonCodec, setPref } from "#data/prefs/preference.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { liveOfClass, type Objects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { nameMatcher } from "#model/titles/nameMatching.ts"
import { compareTitlesZh, titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { choiceOf, textsIn } from "#shared/lib/textOf.ts"
import {
  hasSameNameNote,
  type TagHierarchy,
  type TagUsage,
  tagSubtree,
  tagUsageSummary,
  type UsageSummary,
  useTagUsage,
} from "./tagUsage.ts"

export interface TagEntry {
  readonly tag: ObjectRecord
  /** The uses of the tag alone. */
  readonly own: UsageSummary
  /** The uses of the tag and of all tags below it. */
  readonly total: UsageSummary
  /** Whether a note has the same name. */
  readonly sameName: boolean
  /**
   * Direct children, in no promised order. Whoever shows them sorts them.
   */
  readonly children: readonly TagEntry[]
}

interface TagStats {
  readonly all: readonly TagEntry[]
  readonly roots: readonly TagEntry[]
}

/**
 * Works in two passes, because a child may come before its parent: first an entry for each tag,
 * then the links between them. The total isn't the sum of the children's totals: a note with both
 * `a` and `a/b` counts once for `a`. Without children, `total` is the same object as `own`.
 */
export const buildTagStats = (
  objects: Objects,
  usage: TagUsage,
  hierarchy: TagHierarchy,
): TagStats => {
  // The children can be changed only while the tree is being built. The returned type makes them
  // readonly.
  const entries = new Map<string, TagEntry & { children: TagEntry[] }>()
  for (const tag of liveOfClass(objects, classIds.tag).values()) {
    const own = tagUsageSummary(usage, [tag.id], objects)
    entries.set(tag.id, {
      tag,
      own,
      total: hierarchy.children.has(tag.id)
        ? tagUsageSummary(usage, tagSubtree(hierarchy, tag.id), objects)
        : own,
      sameName: hasSameNameNote(objects, tag.title),
      children: [],
    })
  }
  const roots: TagEntry[] = []
  for (const [id, entry] of entries) {
    // A tag whose parent has no entry becomes a root, so no tag is lost.
    const parent = entries.get(hierarchy.parent.get(id) ?? "")
    ;(parent?.children ?? roots).push(entry)
  }
  // Both lists share the same entry objects, so reordering an entry's children in place would show
  // in both.
  return { all: [...entries.values()], roots }
}

export const useTagStats = (): TagStats => {
  const { objects, usage, hierarchy } = useTagUsage()
  return useMemo(() => buildTagStats(objects, usage, hierarchy), [objects, usage, hierarchy])
}

// Order

const tagSorts = ["count", "name", "recent"] as const

export type TagSort = (typeof tagSorts)[number]

export const compareTagTitles = (a: TagEntry, b: TagEntry): number => compareTitlesZh(a.tag, b.tag)

/**
 * Most notes first. Titles break ties, which keeps the order steady.
 */
const byCount = (a: TagEntry, b: TagEntry): number =>
  b.total.notes - a.total.notes || compareTagTitles(a, b)

export const tagWallSorters: Readonly<Record<TagSort, (a: TagEntry, b: TagEntry) => number>> = {
  count: byCount,
  name: compareTagTitles,
  // Falls through three steps: last use, then number of notes, then title.
  recent: (a, b) => b.total.lastUsed - a.total.lastUsed || byCount(a, b),
}

const recentMs = 7 * dayMs
const recentCount = 10

interface TagWallSections {
  readonly recent: readonly TagEntry[]
  readonly flat: readonly TagEntry[]
  /** Tags that have others below them. */
  readonly cards: readonly TagEntry[]
  /** Tags that are hardly used. */
  readonly singles: readonly TagEntry[]
  /** The result of a search. The other lists are empty then. */
  readonly found?: readonly TagEntry[]
}

/**
 * A search looks through all levels and gives one flat list. Otherwise the roots are divided among
 * `flat`, `cards` and `singles`, while `recent` picks from all levels and may repeat tags that
 * appear there.
 */
export const tagWallSections = (
  { all, roots }: TagStats,
  sort: TagSort,
  query: string,
  now: number,
): TagWallSections => {
  const sorter = tagWallSorters[sort]
  // A query that leaves no key counts as no search.
  if (titleKey(query)) {
    const matchOf = nameMatcher(query)
    // `filter` returns a new array, so sorting it leaves the shared `all` as it was. The lists
    // below rely on the same.
    const found = all.filter(({ tag }) => matchOf(tag)).sort(sorter)
    return { recent: [], flat: [], cards: [], singles: [], found }
  }
  // Copies each entry before its children are sorted, at all levels, since the entries belong to
  // the memoized stats.
  const sorted = (entries: readonly TagEntry[]): TagEntry[] =>
    entries.map(entry => ({ ...entry, children: sorted(entry.children) })).sort(sorter)
  // Of the roots without children, one with 2 notes goes to `flat` and one with 1 or 0 to
  // `singles`. Roots with children become cards, however little they are used.
  const plain = roots.filter(({ children }) => !children.length)
  // `recent` goes by `own`, so a parent doesn't appear merely because a tag below it was used.
  // Recency only selects here: the 10 are chosen and ordered by number of notes.
  return {
    recent: all
      .filter(({ own }) => own.notes > 0 && own.lastUsed >= now - recentMs)
      .sort((a, b) => b.own.notes - a.own.notes || compareTagTitles(a, b))
      .slice(0, recentCount),
    flat: plain.filter(({ total }) => total.notes > 1).sort(sorter),
    cards: sorted(roots.filter(({ children }) => children.length > 0)),
    singles: plain.filter(({ total }) => total.notes <= 1).sort(sorter),
  }
}

// How the user has set the overview and the pages of tags

interface TagWallPrefs {
  readonly sort: TagSort
  /** The tags whose notes are folded on their page. */
  readonly collapsed: readonly string[]
  /** The tags whose page lists all notes. */
  readonly expanded: readonly string[]
  /** Whether the page of a tag also shows notes of the tags below it. */
  readonly withChildren: boolean
  readonly view: "wall" | "list"
}

/**
 * Bounds each stored list of tags. Ids are added at the front, so the one set longest ago drops
 * out first and its page goes back to the default.
 */
const listLimit = 300

const readIds = (value: unknown): string[] => textsIn(value).slice(0, listLimit)

/**
 * Accepts whatever is stored: anything unreadable becomes a default. Lower tags are included
 * unless the value is exactly false, and a view other than `list` means the wall.
 */
export const parseTagWallPref = (stored: unknown): TagWallPrefs => {
  const { sort, collapsed, expanded, withChildren, view } = isRecord(stored) ? stored : {}
  return {
    sort: choiceOf(tagSorts, sort),
    collapsed: readIds(collapsed),
    expanded: readIds(expanded),
    withChildren: withChildren !== false,
    view: view === "list" ? "list" : "wall",
  }
}

export const tagWallPref = accountPref<TagWallPrefs>("tagWall", jsonCodec(parseTagWallPref))

/**
 * Merges into the preference as it is at the time of the call, so the other settings stay.
 */
export const setTagWall = (change: Partial<TagWallPrefs>): void =>
  setPref(tagWallPref, { ...currentPref(tagWallPref), ...change })

/**
 * Removes the id before adding it again, so it appears once at most, and setting it anew moves it
 * to the front.
 */
export const setListedTag = (list: "collapsed" | "expanded", id: string, isIn: boolean): void => {
  const others = currentPref(tagWallPref)[list].filter(other => other !== id)
  setTagWall({ [list]: isIn ? [id, ...others].slice(0, listLimit) : others })
}
