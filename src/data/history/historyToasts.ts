/** What the history has to say: what can be undone by a press, and which step could not be taken. */
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { setHistoryFailureHandler } from "#model/store/outlineHooks.ts"
import type { HistoryEntry, StepAnswer } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { pushTransactionEntry, undoStep } from "#model/store/undo.ts"
import { dismissToast, showToast, type Toast } from "#shared/lib/toasts.ts"

/** Names the note whose step no longer fits, has to wait, or is out of sight. */
export const watchHistoryFailures = (): void =>
  setHistoryFailureHandler(({ objectId, direction, why }) => {
    const title = outlineStore.getState().objects.get(objectId)?.title
    const named = { title: title || translate("mediaBlock.objectNotFound") }
    const look = { kind: "warning", id: "history" } as const
    const texts = refusals[direction]
    if (typeof why === "string") showToast(translate(texts[why], named), look)
    else {
      const description = why.notNow ? issueText(toIssue(why.notNow)) : ""
      showToast(translate(texts.waits, named), { ...look, ...(description && { description }) })
    }
  })

const changed = {
  hasChanged: "errors.historyStale",
  hasChangedInPart: "errors.historyInPart",
} as const

const refusals = {
  undo: { ...changed, waits: "errors.undoWaits", isElsewhere: "history.undoIsElsewhere" },
  redo: { ...changed, waits: "errors.redoWaits", isElsewhere: "history.redoIsElsewhere" },
} as const

interface UndoOffer extends Partial<Pick<Toast, "kind" | "description">> {
  /** In place of undoing the step itself, whatever lies on top of it. */
  readonly run?: () => void
}

const shownFor = 8000

/** Tells what was done by the step, and undoes it by a press. */
export const offerUndo = (
  message: string,
  step: HistoryEntry,
  { run, ...look }: UndoOffer = {},
): void => {
  const action = { label: translate("registry.undo"), run: run ?? (() => void undoStep(step)) }
  const toast = showToast(message, { ...look, duration: shownFor, action })
  // By the keyboard it may be undone as well, and then the notice says no longer that it was done. Where
  // only the step is lost, since another device has changed the note, a way of its own still leads back.
  const stop = outlineStore.subscribe(({ undoStack, redoStack }) => {
    const isUndone = redoStack.some(({ patches }) => patches === step.patches)
    if (isUndone || (!run && !undoStack.includes(step))) dismissToast(toast)
  })
  setTimeout(stop, shownFor)
}

interface UndoToast extends Partial<Pick<Toast, "kind" | "description">> {
  readonly message: string
  readonly objectId: string
  readonly undo: () => Promise<StepAnswer>
  readonly redo: () => Promise<StepAnswer>
}

/** For what changes more than outlines. */
export const showUndoToast = ({ message, objectId, undo, redo, ...look }: UndoToast): void =>
  offerUndo(message, pushTransactionEntry(objectId, { undo, redo }), look)
