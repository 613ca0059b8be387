/** Finds emoji by the names that people type behind a colon. */
import type { Language } from "#model/i18n/languages.ts"

// The files with the emoji's names, one for each language of the application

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

/** The group of components, such as skin tones, which only change other emoji. */
export const componentGroup = 2

export const fetchEmojiFile = async (
  locale: EmojiLocale,
  file: "data" | "messages",
): Promise<unknown> => {
  const response = await fetch(`/app/emojibase/${locale}/${file}.json`)
  if (!response.ok) throw new Error(`emoji ${locale}: ${response.status}`)
  return response.json()
}

// What is typed

export interface EmojiEntry {
  readonly emoji: string
  /** The name in the language of the interface. */
  readonly label: string
  /** The label first, then the other names. Empty if there are none in that language. */
  readonly zh: readonly string[]
  readonly en: readonly string[]
  readonly order: number
}

const queryAtEnd =
  /(?:^|[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]):(\p{Script=Han}+|[a-z][\w+-]+)$/iu

/** The name that was typed behind a colon at the end of the text. A time such as 10:30 has none. */
export const emojiQueryAtEnd = (text: string): string | null =>
  // Only the end of the text is searched, since this runs for every key. No name is longer.
  queryAtEnd.exec(text.slice(-64))?.[1] ?? null

/** Replaces the colon and the name before the caret by the emoji. */
export const replaceEmojiQuery = (
  value: string,
  caret: number,
  query: string,
  emoji: string,
): { readonly value: string; readonly caret: number } => {
  const start = caret - query.length - 1
  if (start < 0 || value.slice(start, caret) !== `:${query}`) return { value, caret }
  return {
    value: value.slice(0, start) + emoji + value.slice(caret),
    caret: start + emoji.length,
  }
}

// The data

const namesOf = ({ label, tags = [] }: EmojiRecord): string[] =>
  [label, ...tags].map(name => name.toLowerCase())

export const buildEmojiEntries = (
  chinese: readonly EmojiRecord[],
  english: readonly EmojiRecord[],
  isChinese: boolean,
): EmojiEntry[] => {
  const translated = new Map(chinese.map(record => [record.hexcode, record]))
  return english
    .filter(({ group }) => group !== undefined && group !== componentGroup)
    .map(record => {
      const local = translated.get(record.hexcode)
      return {
        emoji: record.emoji,
        label: (isChinese && local?.label) || record.label,
        zh: local ? namesOf(local) : [],
        en: namesOf(record),
        order: record.order ?? 0,
      }
    })
}

const readRecords = async (locale: EmojiLocale): Promise<readonly EmojiRecord[]> =>
  (await fetchEmojiFile(locale, "data")) as readonly EmojiRecord[]

const loads = new Map<Language, Promise<readonly EmojiEntry[]>>()
const lists = new Map<Language, readonly EmojiEntry[]>()

const load = async (language: Language): Promise<readonly EmojiEntry[]> => {
  const isChinese = language !== "en"
  const [chinese, english] = await Promise.all([
    readRecords(isChinese ? emojiLocales[language] : "zh"),
    readRecords("en"),
  ])
  const entries = buildEmojiEntries(chinese, english, isChinese)
  lists.set(language, entries)
  return entries
}

/** Loads the emoji once for all callers. If loading fails, the next call tries again. */
export const loadEmojiData = (language: Language): Promise<readonly EmojiEntry[]> => {
  let loading = loads.get(language)
  if (!loading) {
    loading = load(language)
    loads.set(language, loading)
    loading.catch(() => loads.delete(language))
  }
  return loading
}

/** The emoji if they are loaded already, for callers that can't wait. */
export const cachedEmojiList = (language: Language): readonly EmojiEntry[] | undefined =>
  lists.get(language)

// The search

/** How well the names match, with 0 as the best. Null if they don't. */
const matchClass = ([label, ...tags]: readonly string[], query: string): number | null => {
  if (label === undefined) return null
  const fits = [
    label === query,
    label.startsWith(query),
    tags.includes(query),
    tags.some(tag => tag.startsWith(query)),
    label.includes(query),
    tags.some(tag => tag.includes(query)),
  ]
  const best = fits.indexOf(true)
  return best < 0 ? null : best
}

/** The emoji whose names match. Recently used ones come first. */
export const searchEmoji = (
  entries: readonly EmojiEntry[],
  query: string,
  recent: readonly string[] = [],
  limit = 8,
): EmojiEntry[] => {
  const text = query.toLowerCase()
  const language = /\p{Script=Han}/u.test(text) ? "zh" : "en"
  return entries
    .flatMap(entry => {
      const match = matchClass(entry[language], text)
      if (match === null) return []
      const use = recent.indexOf(entry.emoji)
      return { entry, match, use: use < 0 ? recent.length : use }
    })
    .sort((a, b) => a.use - b.use || a.match - b.match || a.entry.order - b.entry.order)
    .slice(0, limit)
    .map(({ entry }) => entry)
}
