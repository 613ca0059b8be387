/**
 * The reading fonts for the user's texts: one for Chinese and one for Latin letters. The choice
 * follows the user to other devices.
 */
import { devicePref, textCodec } from "#data/prefs/preference.ts"
import { type SharedSetting, sharedSetting } from "#data/prefs/sharedSetting.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

// The fonts behind the ids are defined in `readingFonts.css`.

export const readingFontsLatin = {
  geist: "Geist",
  georgia: "Georgia",
  notoserif: "Noto Serif",
  notosans: "Noto Sans",
  literata: "Literata",
  garamond: "EB Garamond",
} as const

type LatinFont = keyof typeof readingFontsLatin

/**
 * `auto`: the Latin font that belongs to the Chinese one. `follow`: Latin letters are drawn in the
 * Chinese font itself.
 */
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
  /** A font file that contains at least the letters of the font's name. */
  readonly nameFont?: string
  /**
   * The size of the download. Fonts without it must be installed on the device, or another one
   * replaces them.
   */
  readonly kilobytes?: number
  /** The Latin font that `auto` chooses. */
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

/** Unknown fonts, which a newer version may have stored, are replaced by the default. */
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
  // Until the account has a choice, each device keeps its own.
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

/** Called by start-up before anything is drawn. */
export const followReadingFont = (): void => {
  applyReadingFont()
  readingFont.store.subscribe(applyReadingFont)
}
