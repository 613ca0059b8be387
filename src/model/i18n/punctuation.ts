import type { Language } from "./languages.ts"
import { currentLanguage } from "./translate.ts"

const isEnglish = (): boolean => currentLanguage() === "en"

/** "Type: Book", for a value that stands behind its name. */
export const labelled = (label: string, value: string): string =>
  `${label}${isEnglish() ? ": " : "："}${value}`

/** To be put right behind a text: " (2 MB)". */
export const inBrackets = (text: string): string => (isEnglish() ? ` (${text})` : `（${text}）`)

/** What stands between the items of a list. */
export const itemSeparator = (language: Language = currentLanguage()): string =>
  language === "en" ? ", " : "、"

export const joinItems = (items: readonly string[], language?: Language): string =>
  items.join(itemSeparator(language))
