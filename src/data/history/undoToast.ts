import { translate } from "#model/i18n/translate.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { pushToastTransactionEntry, type ToastTransaction } from "./transactionEntries.ts"

/** Tells what was done and offers to undo it, there and in the history. */
export const showUndoToast = ({
  message,
  ...transaction
}: ToastTransaction & { readonly message: string }): void => {
  const undo = () => {
    // By the keyboard it is undone as well, and says no longer that it was done.
    dismissToast(toast)
    return transaction.undo()
  }
  const { undoFromToast } = pushToastTransactionEntry({ ...transaction, undo })
  const action = { label: translate("registry.undo"), run: undoFromToast }
  const toast = showToast(message, { duration: 8000, action })
}
