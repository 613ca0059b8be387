/*
 * Keeps the picked emoji as an account preference; stored lists and new picks pass through the
 * same clean-up, so both obey its limit.
 */
import { readIcon } from "#model/links/iconsAndCovers.ts"
import { accountPref } from "./accountPrefs.ts"
import { jsonCodec, setPref } from "./preference.ts"

const limit = 18

const readList = (value: unknown): readonly string[] => {
  const emoji = Array.isArray(value)
    ? value.flatMap(icon => readIcon({ properties: { icon } }) ?? [])
    : []
  // A set keeps the first of equal entries, so an emoji picked again moves to the front.
  return [...new Set(emoji)].slice(0, limit)
}

/** The emoji that were picked last, newest first. */
export const recentEmojiPref = accountPref<readonly string[]>("recentEmoji", jsonCodec(readList))

export const readRecentEmoji = (): readonly string[] => recentEmojiPref.read()

export const pushRecentEmoji = (emoji: string): readonly string[] => {
  const next = readList([emoji, ...readRecentEmoji()])
  setPref(recentEmojiPref, next)
  return next
}
