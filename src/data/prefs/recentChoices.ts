/** The emoji and tags that the user picked last, which menus offer first. */

import { readIcon } from "#model/links/iconsAndCovers.ts"
import { textsIn } from "#shared/lib/textOf.ts"
import { accountPref } from "./accountPrefs.ts"
import { currentPref, jsonCodec, setPref } from "./preference.ts"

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
  [...new Set(textsIn(value))].slice(0, keptTags)

/** The ids of the tags that were used last, newest first. Some of the tags may be deleted. */
export const recentTagsPref = accountPref<readonly string[]>("recentTags", jsonCodec(readIds))

export const recordRecentTag = (id: string): void => {
  const others = currentPref(recentTagsPref).filter(other => other !== id)
  setPref(recentTagsPref, [id, ...others].slice(0, keptTags))
}
