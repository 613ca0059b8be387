import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** The reason why a text was not saved. For a title this assumes that it isn't taken. */
export const refusalReason = (): string => {
  const { mergeBusy, saveError } = outlineStore.getState()
  return mergeBusy
    ? translate("merge.busy")
    : issueText(saveError) || translate("errors.emptyTitle")
}
