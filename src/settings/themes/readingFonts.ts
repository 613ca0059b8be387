/** The fonts of what the user writes: one for Chinese, one for Latin letters. They follow the user. */
import { devicePref, textCodec } from "#data/prefs/preference.ts"
import { type SharedSetting, sharedSetting } from "#data/prefs/sharedSetting.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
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

export const readingFont: SharedSetting<ReadingFontChoice> = sharedSetting({
  key: "readingFont",
  scope: "user",
  // As long as the account has none, each device keeps its own.
  parse: text => (text ? parseReadingFontChoice(text) : readingFont.get()),
  copy: devicePref(
    "plenk-os:reading-font",
    textCodec({ parse: parseReadingFontChoice, serialize: choice => JSON.stringify(choice) }),
  ),
  keepsUnsaved: true,
  onFailure: () => {},
})

export const setReadingFont = (change: Partial<ReadingFontChoice>): Promise<void> =>
  readingFont.set({ ...readingFont.get(), ...change })

const applyReadingFont = (): void => {
  const { zh, latin } = readingFont.get()
  const root = document.documentElement
  if (zh === "system") root.removeAttribute("data-reading-font")
  else root.setAttribute("data-reading-font", zh)
  if (latin === "auto") root.removeAttribute("data-reading-latin")
  else root.setAttribute("data-reading-latin", latin)
}

/** For start-up, before anything is drawn. */
export const followReadingFont = (): void => {
  applyReadingFont()
  readingFont.store.subscribe(applyReadingFont)
}
