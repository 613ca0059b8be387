export type Language = "zh-CN" | "zh-TW" | "en"

/** In list order; the order of the texts in every row of the text tables too. */
export const supportedLanguages: readonly { readonly code: Language; readonly name: string }[] = [
  { code: "zh-CN", name: "简体中文" },
  { code: "zh-TW", name: "繁體中文" },
  { code: "en", name: "English" },
]

/** The key in local storage of the language that the user has chosen. */
export const languageKey = "plenk-os:language"

export const defaultLanguage: Language = "zh-CN"

const isLanguage = (code: unknown): code is Language =>
  supportedLanguages.some(language => language.code === code)

/** The locale for date and number formats. */
export const intlLocale = (language: Language): string => (language === "en" ? "en-US" : language)

const languageOfTag = (tag: string): Language | null => {
  const [primary, ...rest] = tag.toLowerCase().replaceAll("_", "-").split("-")
  if (primary === "en") return "en"
  if (primary !== "zh") return null
  if (rest.includes("hant")) return "zh-TW"
  if (rest.includes("hans")) return "zh-CN"
  return rest.some(part => part === "tw" || part === "hk" || part === "mo") ? "zh-TW" : "zh-CN"
}

export const pickLanguage = (preferred: readonly string[], saved?: string | null): Language => {
  if (isLanguage(saved)) return saved
  for (const tag of preferred) {
    const language = languageOfTag(tag)
    if (language) return language
  }
  return defaultLanguage
}

/** A message, its forms for one and for many (of `count`, else the first number), or a list or record of texts. */
export type Message =
  | string
  | { readonly one: string; readonly other: string }
  | readonly string[]
  | Readonly<Record<string, string>>

/** The message in Simplified Chinese, Traditional Chinese and English. */
export type TextRow = readonly [zhCN: Message, zhTW: Message, en: Message]

/** The texts of one area of the application by their dotted keys. */
export type TextTable = Readonly<Record<string, TextRow>>
