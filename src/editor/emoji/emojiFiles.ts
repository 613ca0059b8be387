/** The emoji and their names, which come with the application in each of its languages. */
import type { Language } from "#model/i18n/languages.ts"

export type EmojiLocale = "zh" | "zh-hant" | "en"

export const emojiLocales: Readonly<Record<Language, EmojiLocale>> = {
  "zh-CN": "zh",
  "zh-TW": "zh-hant",
  en: "en",
}

export interface EmojiRecord {
  /** The same in all languages. */
  readonly hexcode: string
  readonly emoji: string
  readonly label: string
  readonly tags?: string[]
  readonly group?: number
  readonly order?: number
  readonly version: number
}

/** Parts that make other emoji, such as the colours of skin. */
export const componentGroup = 2

export const fetchEmojiFile = async (
  locale: EmojiLocale,
  file: "data" | "messages",
): Promise<unknown> => {
  const response = await fetch(`/app/emojibase/${locale}/${file}.json`)
  if (!response.ok) throw new Error(`emoji ${locale}: ${response.status}`)
  return response.json()
}
