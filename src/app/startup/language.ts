import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { onPrefsFollowRemote, setPref } from "#data/prefs/preference.ts"
import { supportedLanguages } from "#model/i18n/languages.ts"
import { loadTexts } from "#model/i18n/messages.ts"
import { currentLanguage, initLanguage } from "#model/i18n/translate.ts"
import { languagePref } from "./firstTexts.ts"

const loadAllTexts = async (): Promise<void> => {
  await loadTexts(currentLanguage())
  for (const { code } of supportedLanguages) await loadTexts(code)
}

const applyLanguage = (): void =>
  initLanguage({
    saved: languagePref.read(),
    preferred: navigator.languages,
    save: language => setPref(languagePref, language),
  })

export const followLanguage = (): void => {
  applyLanguage()
  onPrefsFollowRemote([languagePref], applyLanguage)
  registerPreload(loadAllTexts)
}
