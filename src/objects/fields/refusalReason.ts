import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** Why a text was not saved; for a title, when no other object has it. */
export const refusalReason = (): string => {
  const { mergeBusy, saveError } = outlineStore.getState()
  return mergeBusy
    ? translate("merge.busy")
    : issueText(saveError) || translate("errors.emptyTitle")
}
