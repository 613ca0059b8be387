/** How the links to a note are laid out, a preference of the account. */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { jsonCodec, prefDerivedStore, setPref } from "#data/prefs/preference.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { BacklinkSort } from "./backlinkEntries.ts"

export interface BacklinksViewPrefs {
  readonly layout: "cards" | "list"
  readonly sort: BacklinkSort
}

/**
 * Accepts any stored value. Something that isn't a record gives cards and recent, and an unknown
 * choice falls back alone: a layout "grid" with the sort "title" becomes cards, still sorted by
 * title.
 */
const readView = (value: unknown): BacklinksViewPrefs => {
  const { layout, sort } = isRecord(value) ? value : {}
  return {
    layout: layout === "list" ? "list" : "cards",
    sort: sort === "oldest" || sort === "title" ? sort : "recent",
  }
}

export const backlinksViewPref = accountPref<BacklinksViewPrefs>(
  "backlinksView",
  jsonCodec(readView),
)

export const backlinksViewStore = prefDerivedStore(() => backlinksViewPref.read())

export const setBacklinksView = (change: Partial<BacklinksViewPrefs>): void => {
  // The store takes the change first, because the preference is written from the store's whole
  // state.
  backlinksViewStore.setState(change)
  setPref(backlinksViewPref, backlinksViewStore.getState())
}
