import { translate } from "#model/i18n/translate.ts"
import { dismissToast, showToast, type Toast } from "#shared/lib/toasts.ts"
import { pushToastTransactionEntry, type ToastTransaction } from "./transactionEntries.ts"

interface UndoToast extends ToastTransaction, Partial<Pick<Toast, "kind" | "description">> {
  readonly message: string
}

/** Tells what was done and offers to undo it, there and in the history. */
export const showUndoToast = ({ message, objectId, undo, redo, ...look }: UndoToast): void => {
  const undoAndHide = () => {
    // By the keyboard it is undone as well, and says no longer that it was done.
    dismissToast(toast)
    return undo()
  }
  const { undoFromToast } = pushToastTransactionEntry({ objectId, undo: undoAndHide, redo })
  const action = { label: translate("registry.undo"), run: undoFromToast }
  const toast = showToast(message, { ...look, duration: 8000, action })
}
