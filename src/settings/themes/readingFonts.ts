/** The fonts of what the user writes: one for Chinese, one for Latin letters. They follow the user. */
import { devicePref, textCodec } from "#data/prefs/preference.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

// The style sheet readingFonts.css says what each id looks like.

export const readingFontsLatin = {
  geist: "Geist",
  georgia: "Georgia",
  notoserif: "Noto Serif",
  notosans: "Noto Sans",
  literata: "Literata",
  garamond: "EB Garamond",
} as const

type LatinFont = keyof typeof readingFontsLatin

/** `auto` goes with the Chinese font; with `follow` that one draws the Latin letters too. */
export const latinChoices = [
  "auto",
  "follow",
  "georgia",
  "notoserif",
  "notosans",
  "literata",
  "garamond",
] as const satisfies readonly ("auto" | "follow" | LatinFont)[]

export interface ChineseFont {
  readonly id: string
  readonly name: string
  readonly kind: MessageKey
  /** A font that has at least the letters of the name. */
  readonly nameFont?: string
  /** What has to be downloaded. A font without it is on the device, or another one takes its place. */
  readonly kilobytes?: number
  /** Goes with it unless the user chose one. */
  readonly latin: LatinFont
}

export const readingFontsZh = [
  { id: "system", name: "系统默认", kind: "readingFont.kindSans", latin: "geist" },
  {
    id: "shs",
    name: "思源宋体",
    kind: "readingFont.kindSerif",
    nameFont: "Source Han Serif Preview",
    kilobytes: 664,
    latin: "notoserif",
  },
  {
    id: "jinghua",
    name: "京华老宋体",
    kind: "readingFont.kindOldSong",
    nameFont: "KingHwa OldSong Reading",
    latin: "garamond",
  },
  {
    id: "huiwen",
    name: "汇文明朝体",
    kind: "readingFont.kindOldGlyphs",
    nameFont: "Huiwen Mincho Reading",
    latin: "notoserif",
  },
  {
    id: "wenkai",
    name: "霞鹜文楷",
    kind: "readingFont.kindKai",
    nameFont: "LXGW WenKai Preview",
    kilobytes: 911,
    latin: "literata",
  },
  {
    id: "zhuque",
    name: "朱雀仿宋",
    kind: "readingFont.kindFangsong",
    nameFont: "Zhuque Fangsong Reading",
    latin: "literata",
  },
] as const satisfies readonly ChineseFont[]

export interface ReadingFontChoice {
  readonly zh: (typeof readingFontsZh)[number]["id"]
  readonly latin: (typeof latinChoices)[number]
}

const defaultReadingFont: ReadingFontChoice = { zh: "system", latin: "auto" }

export const autoLatinFont = (zh: ReadingFontChoice["zh"]): string =>
  readingFontsLatin[readingFontsZh.find(({ id }) => id === zh)!.latin]

/** A part that this version doesn't know is the default. */
export const parseReadingFontChoice = (text: string | null): ReadingFontChoice => {
  const stored = parseJsonText(text)
  const { zh, latin } = isRecord(stored) ? stored : {}
  return {
    zh: readingFontsZh.find(({ id }) => id === zh)?.id ?? defaultReadingFont.zh,
    latin: latinChoices.find(id => id === latin) ?? defaultReadingFont.latin,
  }
}

const sameReadingFont = (a: ReadingFontChoice, b: ReadingFontChoice): boolean =>
  a.zh === b.zh && a.latin === b.latin

const readingFontPref = devicePref<ReadingFontChoice>(
  "plenk-os:reading-font",
  textCodec({ parse: parseReadingFontChoice, serialize: choice => JSON.stringify(choice) }),
)

export const readingFontStore = createStateStore(readingFontPref.read())

const applyReadingFontAttributes = ({ zh, latin }: ReadingFontChoice): void => {
  const root = document.documentElement
  if (zh === "system") root.removeAttribute("data-reading-font")
  else root.setAttribute("data-reading-font", zh)
  if (latin === "auto") root.removeAttribute("data-reading-latin")
  else root.setAttribute("data-reading-latin", latin)
}

/** As this device last knew it, before anything is drawn. */
export const applyCachedReadingFont = (): void =>
  applyReadingFontAttributes(readingFontStore.getState())

const applyReadingFont = (choice: ReadingFontChoice): void => {
  readingFontStore.setState(choice)
  applyReadingFontAttributes(choice)
  readingFontPref.write(choice)
}

const setting = { key: "readingFont", scope: "user" } as const

export const setReadingFont = (change: Partial<ReadingFontChoice>): void => {
  const choice = { ...readingFontStore.getState(), ...change }
  applyReadingFont(choice)
  // This device keeps the choice all the same.
  dataStore.setSetting({ ...setting, value: JSON.stringify(choice) }).catch(() => {})
}

export const loadReadingFont = async (): Promise<void> => {
  const before = readingFontStore.getState()
  const { value } = await dataStore.getSetting(setting)
  // What was chosen meanwhile is newer, and its own writing brings the next reading.
  if (!value || readingFontStore.getState() !== before) return
  const choice = parseReadingFontChoice(value)
  if (!sameReadingFont(choice, before)) applyReadingFont(choice)
}

export const watchReadingFont = (): (() => void) =>
  watchTable("user_settings", loadReadingFont, 300)
