import { currentLanguage } from "./translate.ts"

const isEnglish = (): boolean => currentLanguage() === "en"

/** "Type: Book", for a value that stands behind its name. */
export const labelled = (label: string, value: string): string =>
  `${label}${isEnglish() ? ": " : "："}${value}`

/** To be put right behind a text: " (2 MB)". */
export const inBrackets = (text: string): string => (isEnglish() ? ` (${text})` : `（${text}）`)
