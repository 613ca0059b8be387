import { translate } from "#model/i18n/translate.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { pushToastTransactionEntry, type ToastTransaction } from "./transactionEntries.ts"

/** Tells what was done and offers to undo it, there and in the history. */
export const showUndoToast = ({
  message,
  ...transaction
}: ToastTransaction & { readonly message: string }): void => {
  const { undoFromToast } = pushToastTransactionEntry(transaction)
  const action = { label: translate("registry.undo"), run: undoFromToast }
  showToast(message, { duration: 8000, action })
}
