/** The language in which the server writes texts for an account. */
import { type Language, pickLanguage, supportedLanguages } from "#model/i18n/languages.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { Upload } from "../upload/uploadSession.ts"

const savedLanguage = perStore(({ db }) =>
  db
    .prepare<[string], string>(
      `SELECT value FROM user_settings
       WHERE user_id = ? AND key = 'prefs' AND item = 'language' AND deleted_at IS NULL`,
    )
    .pluck(),
)

/** The language that the user has chosen, or else the one that the browser prefers. */
export const languageOfAccount = (
  store: Store,
  userId: string,
  preferred: readonly string[],
): Language => {
  const saved = parseJsonText(savedLanguage(store).get(userId) ?? null)
  return pickLanguage(preferred, typeof saved === "string" ? saved : null)
}

export const changesLanguage = ({ rows }: Upload): boolean =>
  rows
    .changes("user_settings")
    .some(({ after }) => after.key === "prefs" && after.item === "language")

/** A text of the server in all languages, in the order of `supportedLanguages`. */
export type Texts = readonly [simplified: string, traditional: string, english: string]

export const textIn =
  (language: Language) =>
  (texts: Texts): string =>
    texts[supportedLanguages.findIndex(({ code }) => code === language)]!
