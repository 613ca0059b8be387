import { useSyncExternalStore } from "react"
import type { Language } from "./languages.ts"
import { currentLanguage, onLanguageChange } from "./translate.ts"

/** The view is drawn again when the language changes. */
export const useLanguage = (): Language =>
  useSyncExternalStore(onLanguageChange, currentLanguage, currentLanguage)
