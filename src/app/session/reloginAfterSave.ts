import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { reloadPage, saveForClose, saveThen } from "./saveBeforeLeaving.ts"

/** The page meets the sign-in card as it starts again. */
export const reloginAfterSave = async (): Promise<void> => {
  const left = await saveThen(saveForClose, reloadPage)
  if (!left) showErrorToast(translate("sessionGuard.reloginSaveFailed"))
}
