import { type Language, supportedLanguages } from "#model/i18n/languages.ts"

/** What the server itself says, in the order of `supportedLanguages`. */
export type Texts = readonly [simplified: string, traditional: string, english: string]

export const textIn =
  (language: Language) =>
  (texts: Texts): string =>
    texts[supportedLanguages.findIndex(({ code }) => code === language)]!
