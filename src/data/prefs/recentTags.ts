import { accountPref } from "./accountPrefs.ts"
import { jsonCodec, prefDerivedStore, setPref } from "./preference.ts"

const limit = 30

const readIds = (value: unknown): readonly string[] =>
  Array.isArray(value)
    ? [...new Set(value.filter(id => typeof id === "string"))].slice(0, limit)
    : []

export const recentTagsPref = accountPref<readonly string[]>("recentTags", jsonCodec(readIds))

/** The ids of the tags that were used last, newest first. Tags may have been deleted since. */
export const recentTagsStore = prefDerivedStore(() => ({ ids: recentTagsPref.read() }), {
  prefs: [recentTagsPref],
  refresh: store => store.setState({ ids: recentTagsPref.read() }),
})

export const recordRecentTag = (id: string): void => {
  const others = recentTagsStore.getState().ids.filter(other => other !== id)
  const ids = [id, ...others].slice(0, limit)
  recentTagsStore.setState({ ids })
  setPref(recentTagsPref, ids)
}
