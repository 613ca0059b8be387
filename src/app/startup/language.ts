import { registerPreload } from "#core/navigation/lazyComponents.tsx"
import { onPrefsFollowRemote, setPref } from "#data/prefs/preference.ts"
import { supportedLanguages } from "#model/i18n/languages.ts"
import { hasTexts, loadTexts } from "#model/i18n/messages.ts"
import { initLanguage } from "#model/i18n/translate.ts"
import { languagePref } from "./firstTexts.ts"

const loadOtherTexts = async (): Promise<void> => {
  for (const { code } of supportedLanguages) if (!hasTexts(code)) await loadTexts(code)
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
  registerPreload(loadOtherTexts)
}
