import { accountPref } from "#data/prefs/accountPrefs.ts"
import { onPrefsFollowRemote, setPref, textCodec } from "#data/prefs/preference.ts"
import { initLanguage } from "#model/i18n/translate.ts"

/** As the user chose it; the choice of a newer version may be a language that is unknown here. */
const languagePref = accountPref<string | null>(
  "language",
  textCodec({ parse: text => text, serialize: language => language }),
)

const applyLanguage = (): void =>
  initLanguage({
    saved: languagePref.read(),
    preferred: navigator.languages,
    save: language => setPref(languagePref, language),
  })

export const followLanguage = (): void => {
  applyLanguage()
  onPrefsFollowRemote([languagePref], applyLanguage)
}
