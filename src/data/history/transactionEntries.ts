/** Steps of the history that do more than change outlines, and bring their own undo and redo. */
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { pushEntry } from "#model/store/history.ts"
import { setHistoryFailureHandler } from "#model/store/outlineHooks.ts"
import type { HistoryEntry, OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, undo as undoNewest } from "#model/store/outlineStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { dismissToast, showToast, type Toast } from "#shared/lib/toasts.ts"

const { getState, setState } = outlineStore

export const pushHistoryEntry = (entry: HistoryEntry): void =>
  setState(state => pushEntry(state, entry))

export const transactionEntry = (
  objectId: string,
  transaction: NonNullable<HistoryEntry["transaction"]>,
): HistoryEntry => ({
  objectId,
  patches: [],
  inversePatches: [],
  before: null,
  after: null,
  mergeKey: null,
  time: Date.now(),
  transaction,
})

const without = (stack: readonly HistoryEntry[], entry: HistoryEntry) =>
  stack.filter(other => other !== entry)

const bothWithout = (state: OutlineState, entry: HistoryEntry) => ({
  undoStack: without(state.undoStack, entry),
  redoStack: without(state.redoStack, entry),
})

/** To the other stack, once its work is done. */
export const moveTransactionEntry = (entry: HistoryEntry, undone: boolean): void =>
  setState(state => {
    const { undoStack, redoStack } = bothWithout(state, entry)
    return undone
      ? { undoStack, redoStack: [...redoStack, entry] }
      : { undoStack: [...undoStack, entry], redoStack }
  })

/** For work that is done at once; `apply` is told whether it undoes. */
export const pushLocalTransactionEntry = (
  objectId: string,
  apply: (undone: boolean) => void,
): HistoryEntry => {
  const step = (undone: boolean) => () => {
    moveTransactionEntry(entry, undone)
    apply(undone)
  }
  const entry = transactionEntry(objectId, { undo: step(true), redo: step(false) })
  pushHistoryEntry(entry)
  return entry
}

export interface ToastTransaction {
  readonly objectId: string
  readonly undo: () => Promise<unknown>
  /** False when there was nothing to do again. */
  readonly redo: () => Promise<boolean>
}

/** An entry that a toast can undo as well, also after further edits, which then stay. */
export const pushToastTransactionEntry = ({
  objectId,
  undo,
  redo,
}: ToastTransaction): { entry: HistoryEntry; undoFromToast: () => void } => {
  let busy = false
  const step = (work: () => Promise<unknown>) => () => {
    if (busy) return
    busy = true
    work()
      .catch(toastFailure)
      .finally(() => {
        busy = false
      })
  }
  const undoStep = async () => {
    await undo()
    setState(state => {
      const { undoStack, redoStack } = bothWithout(state, entry)
      const wasNewest = state.undoStack.at(-1) === entry
      return { undoStack, redoStack: wasNewest ? [...redoStack, entry] : redoStack }
    })
  }
  const redoStep = async () => {
    const newest = getState().undoStack.at(-1)
    const redone = await redo()
    setState(state => {
      const { undoStack, redoStack } = bothWithout(state, entry)
      if (!redone) return { undoStack, redoStack }
      const place = newest ? undoStack.indexOf(newest) + 1 : 0
      return { undoStack: undoStack.toSpliced(place, 0, entry), redoStack }
    })
  }
  const entry = transactionEntry(objectId, { undo: step(undoStep), redo: step(redoStep) })
  pushHistoryEntry(entry)
  return {
    entry,
    undoFromToast: () => {
      if (!busy) undoEntryFromToast(entry, step(undo))
    },
  }
}

/** `run` undoes without the history; it is called when newer entries lie on top. */
const undoEntryFromToast = (entry: HistoryEntry, run: () => void): void => {
  const { undoStack } = getState()
  if (undoStack.at(-1) === entry) {
    undoNewest()
  } else if (undoStack.includes(entry)) {
    setState(state => bothWithout(state, entry))
    run()
  }
}

/** Tells the user when a step no longer fits the outline. */
export const watchHistoryFailures = (): void =>
  setHistoryFailureHandler(({ error, objectId, part, direction }) => {
    showToast(translate("errors.historyStale"), { kind: "warning", id: "history-stale" })
    if (error) reporter.reportError(error, { stage: `history-${direction}`, objectId, part })
  })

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
