import type { Language } from "./languages.ts"
import { currentLanguage } from "./translate.ts"

/** What stands between the items of a list. */
export const itemSeparator = (language: Language = currentLanguage()): string =>
  language === "en" ? ", " : "、"

export const joinItems = (items: readonly string[], language?: Language): string =>
  items.join(itemSeparator(language))
