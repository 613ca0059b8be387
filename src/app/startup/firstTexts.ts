import { accountPref, textCodec } from "#data/prefs/preference.ts"
import { pickLanguage } from "#model/i18n/languages.ts"
import { loadFirstTexts } from "#model/i18n/messages.ts"

/** As the user chose it; the choice of a newer version may be a language that is unknown here. */
export const languagePref = accountPref<string | null>(
  "plenk-os:language",
  { item: "language", followRemote: true },
  textCodec({ parse: text => text, serialize: language => language }),
)

/** Before anything is drawn; the page then speaks at once. */
export const loadTextsToStart = (): Promise<void> =>
  loadFirstTexts(pickLanguage(navigator.languages, languagePref.read()))
