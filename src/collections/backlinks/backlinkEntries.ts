/** Blocks and properties that link to a note, in the order and the groups in which they are shown. */

import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { currentPref, jsonCodec, setPref } from "#data/prefs/preference.ts"
import type { Language } from "#model/i18n/languages.ts"
import type { PropertyBacklink } from "#model/objects/propertyLinks.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import type { LinkingBlocks } from "#outline/references/useLinkingBlocks.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { choiceOf } from "#shared/lib/textOf.ts"
import type { BlockHit } from "#shared/objectDisplay/ClampedHit.tsx"
import { collatorOf } from "../views/sortObjects.ts"

const backlinkSorts = ["recent", "oldest", "title"] as const

export type BacklinkSort = (typeof backlinkSorts)[number]

export interface BacklinkEntry {
  readonly link?: PropertyBacklink
  readonly hit?: BlockHit
  /** For a note whose text isn't on this device: how many of its blocks link here. */
  readonly absent?: number
  readonly sourceId: string
  readonly classId: string
  readonly title: string
  /** Of the linking note. The times of its lines are only known when its text is on this device. */
  readonly lastUpdated: number
}

export const backlinkEntries = (
  links: readonly PropertyBacklink[],
  found: Pick<LinkingBlocks, "hits" | "absent"> | null,
  objects: Pick<OutlineState["objects"], "get">,
): BacklinkEntry[] => [
  ...links.map(link => ({
    link,
    sourceId: link.source.id,
    classId: link.source.objectClassId,
    title: link.source.title,
    lastUpdated: link.source.lastUpdated,
  })),
  ...(found?.hits ?? []).map(hit => {
    const source = objects.get(hit.objectId)
    return {
      hit,
      sourceId: hit.objectId,
      classId: source?.objectClassId ?? "",
      title: source?.title ?? "",
      lastUpdated: source?.lastUpdated ?? hit.block.lastUpdated,
    }
  }),
  ...(found?.absent ?? []).map(({ id, n }) => {
    const source = objects.get(id)
    return {
      absent: n,
      sourceId: id,
      classId: source?.objectClassId ?? "",
      title: source?.title ?? "",
      lastUpdated: source?.lastUpdated ?? 0,
    }
  }),
]

export const countBacklinks = (entries: readonly BacklinkEntry[]): number =>
  entries.reduce((sum, { absent = 1 }) => sum + absent, 0)

/** How many entries each class has, beginning with the largest number. */
export const countBacklinksByClass = (entries: readonly BacklinkEntry[]): [string, number][] =>
  [...groupBy(entries, ({ classId }) => classId)]
    .map(([classId, items]): [string, number] => [classId, countBacklinks(items)])
    .sort((a, b) => b[1] - a[1])

const compareEntries = (sort: BacklinkSort, language: Language) => {
  // Imported notes often have the same time, and must not change places while their texts come.
  const newestFirst = (a: BacklinkEntry, b: BacklinkEntry) =>
    b.lastUpdated - a.lastUpdated ||
    (a.sourceId < b.sourceId ? -1 : Number(a.sourceId > b.sourceId)) ||
    (b.hit?.block.lastUpdated ?? 0) - (a.hit?.block.lastUpdated ?? 0)
  if (sort === "recent") return newestFirst
  if (sort === "oldest") return (a: BacklinkEntry, b: BacklinkEntry) => newestFirst(b, a)
  const { compare } = collatorOf(language)
  return (a: BacklinkEntry, b: BacklinkEntry) => compare(a.title, b.title) || newestFirst(a, b)
}

/** Groups sorted entries by the object that links. Its properties come before its blocks. */
export const groupBacklinks = (
  entries: readonly BacklinkEntry[],
  sort: BacklinkSort,
  language: Language,
  /**
   * The ids of the classes to show. If none of them has entries, all classes are shown.
   */
  filter: ReadonlySet<string>,
): [sourceId: string, entries: BacklinkEntry[]][] => {
  const isFiltered = entries.some(({ classId }) => filter.has(classId))
  const shown = entries
    .filter(({ classId }) => !isFiltered || filter.has(classId))
    .sort(compareEntries(sort, language))
  return [...groupBy(shown, ({ sourceId }) => sourceId)].map(([sourceId, items]) => [
    sourceId,
    [...items.filter(({ link }) => link), ...items.filter(({ link }) => !link)],
  ])
}

// How the links to a note are laid out, a preference of the account

export interface BacklinksViewPrefs {
  readonly layout: "cards" | "list"
  readonly sort: BacklinkSort
}

const readView = (value: unknown): BacklinksViewPrefs => {
  const { layout, sort } = isRecord(value) ? value : {}
  return {
    layout: layout === "list" ? "list" : "cards",
    sort: choiceOf(backlinkSorts, sort),
  }
}

export const backlinksViewPref = accountPref<BacklinksViewPrefs>(
  "backlinksView",
  jsonCodec(readView),
)

export const setBacklinksView = (change: Partial<BacklinksViewPrefs>): void =>
  setPref(backlinksViewPref, { ...currentPref(backlinksViewPref), ...change })

// How far the user has unfolded a list of sources

export const groupsPerPage = 20

export interface GroupPages {
  /** How many sources are shown. */
  readonly count: number
  /** The sources of which all entries are shown. */
  readonly expanded: ReadonlySet<string>
  readonly more: () => void
  readonly restart: () => void
  readonly expand: (sourceId: string) => void
}

const firstPage = { count: groupsPerPage, expanded: new Set<string>() }

export const useGroupPages = (list: string): GroupPages => {
  const [pages, setPages] = useUnfolded(list, firstPage)
  const { count, expanded } = pages
  return {
    ...pages,
    more: () => setPages({ ...pages, count: count + groupsPerPage }),
    restart: () => setPages({ ...pages, count: groupsPerPage }),
    expand: sourceId => setPages({ ...pages, expanded: new Set(expanded).add(sourceId) }),
  }
}
