/*
 * Holds the id of the object to print while the dialog is open, and the preference for printing
 * properties.
 */
import { dialogTargetStore } from "#core/navigation/dialogs/dialogStores.ts"
import { accountPref } from "#data/prefs/accountPrefs.ts"
import { textCodec } from "#data/prefs/preference.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { showToast } from "#shared/lib/toasts.ts"

const dialog = dialogTargetStore("objectId")

/** The note for which the print dialog is open. */
export const printDialogStore = dialog.store
export const closePrintDialog = dialog.close

export const openPrintDialog = (objectId: string): void => {
  // Checked on opening, so a missing or deleted note gives a toast and the dialog stays closed.
  const object = outlineStore.getState().objects.get(objectId)
  if (object && isLive(object)) dialog.open(objectId)
  else showToast(translate("export.noNote"))
}

/**
 * Only the exact text "true" is read as on.
 */
export const withPropertiesPref = accountPref(
  "printWithProperties",
  textCodec({ parse: raw => raw === "true", serialize: String }),
)
