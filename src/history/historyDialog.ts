import { dialogTargetStore } from "#core/navigation/dialogs/dialogStores.ts"

const dialog = dialogTargetStore("objectId")

/** The note whose earlier versions are shown. */
export const historyDialogStore = dialog.store
export const openHistoryDialog = dialog.open
export const closeHistoryDialog = dialog.close
