/** The language that the user has chosen, or else the browser's. */
import { accountPref } from "#data/prefs/accountPrefs.ts"
import {
  chosenBeforeSignIn,
  onPrefsFollowRemote,
  setPref,
  textCodec,
} from "#data/prefs/preference.ts"
import { type Language, pickLanguage, supportedLanguages } from "#model/i18n/languages.ts"
import { loadTexts } from "#model/i18n/messages.ts"
import { initLanguage } from "#model/i18n/translate.ts"

/** The stored text, since a newer version may have stored a language that is unknown here. */
const languagePref = accountPref<string | null>(
  "language",
  textCodec({ parse: text => text, serialize: language => language }),
)

/** Nothing may be drawn before. */
export const loadChosenTexts = async (): Promise<void> => {
  await loadTexts(pickLanguage(navigator.languages, languagePref.read()))
}

/** Commands and types are found by their names in any language. */
export const loadOtherTexts = async (): Promise<void> => {
  for (const { code } of supportedLanguages) await loadTexts(code)
}

export const applyLanguage = (): void =>
  initLanguage({
    saved: languagePref.read(),
    preferred: navigator.languages,
    save: language => setPref(languagePref, language),
  })

/**
 * For the pages before the sign-in. It stays on the device: a new account begins with it, and an existing one
 * keeps its own.
 */
export const showDeviceIn = (language: Language): void => {
  languagePref.write(language)
  chosenBeforeSignIn.write(languagePref.key)
  applyLanguage()
}

export const followLanguage = (): void => {
  applyLanguage()
  onPrefsFollowRemote([languagePref], applyLanguage)
}
