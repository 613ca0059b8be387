/** What was picked last, which menus offer first. */
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { accountPref } from "./accountPrefs.ts"
import { jsonCodec, prefDerivedStore, setPref } from "./preference.ts"

// Emoji

const keptEmoji = 18

const readList = (value: unknown): readonly string[] => {
  const emoji = Array.isArray(value)
    ? value.flatMap(icon => readIcon({ properties: { icon } }) ?? [])
    : []
  return [...new Set(emoji)].slice(0, keptEmoji)
}

/** The emoji that were picked last, newest first. */
export const recentEmojiPref = accountPref<readonly string[]>("recentEmoji", jsonCodec(readList))

export const readRecentEmoji = (): readonly string[] => recentEmojiPref.read()

export const pushRecentEmoji = (emoji: string): readonly string[] => {
  const next = readList([emoji, ...readRecentEmoji()])
  setPref(recentEmojiPref, next)
  return next
}

// Tags

const keptTags = 30

const readIds = (value: unknown): readonly string[] =>
  Array.isArray(value)
    ? [...new Set(value.filter(id => typeof id === "string"))].slice(0, keptTags)
    : []

const recentTagsPref = accountPref<readonly string[]>("recentTags", jsonCodec(readIds))

/** The ids of the tags that were used last, newest first. Tags may have been deleted since. */
export const recentTagsStore = prefDerivedStore(() => ({ ids: recentTagsPref.read() }), {
  prefs: [recentTagsPref],
  refresh: store => store.setState({ ids: recentTagsPref.read() }),
})

export const recordRecentTag = (id: string): void => {
  const others = recentTagsStore.getState().ids.filter(other => other !== id)
  const ids = [id, ...others].slice(0, keptTags)
  recentTagsStore.setState({ ids })
  setPref(recentTagsPref, ids)
}
