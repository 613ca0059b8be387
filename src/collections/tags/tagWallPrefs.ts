/** How the user last looked at tags. */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { jsonCodec, prefDerivedStore, setPref } from "#data/prefs/preference.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { type TagSort, tagSorts } from "./tagStats.ts"

interface TagWallPrefs {
  readonly sort: TagSort
  /** Tags whose notes are folded away on their page. */
  readonly collapsed: readonly string[]
  /** Tags whose page lists all notes. */
  readonly expanded: readonly string[]
  /** A tag's page shows the notes of the tags below it, too. */
  readonly withChildren: boolean
  readonly view: "wall" | "list"
}

const listLimit = 300

const readIds = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).filter(id => typeof id === "string").slice(0, listLimit)

export const parseTagWallPref = (stored: unknown): TagWallPrefs => {
  const { sort, collapsed, expanded, withChildren, view } = isRecord(stored) ? stored : {}
  return {
    sort: tagSorts.find(each => each === sort) ?? "count",
    collapsed: readIds(collapsed),
    expanded: readIds(expanded),
    withChildren: withChildren !== false,
    view: view === "list" ? "list" : "wall",
  }
}

export const tagWallPref = accountPref<TagWallPrefs>("tagWall", jsonCodec(parseTagWallPref))

export const tagWallStore = prefDerivedStore<TagWallPrefs>(tagWallPref.read, {
  prefs: [tagWallPref],
  refresh: store => store.setState(tagWallPref.read()),
})

export const setTagWall = (change: Partial<TagWallPrefs>): void => {
  tagWallStore.setState(change)
  setPref(tagWallPref, tagWallStore.getState())
}

export const setListedTag = (list: "collapsed" | "expanded", id: string, isIn: boolean): void => {
  const others = tagWallStore.getState()[list].filter(other => other !== id)
  setTagWall({ [list]: isIn ? [id, ...others].slice(0, listLimit) : others })
}
