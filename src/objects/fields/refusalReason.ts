import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** Why a title was not taken, when no other object has it. */
export const refusalReason = (): string => {
  const { mergeBusy, saveError } = outlineStore.getState()
  return mergeBusy
    ? translate("merge.busy")
    : issueText(saveError) || translate("errors.emptyTitle")
}
