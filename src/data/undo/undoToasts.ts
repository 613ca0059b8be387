/**
 * The messages of undo: an offer to undo, and the reason why a step wasn't possible.
 */
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { setHistoryFailureHandler } from "#model/store/outlineHooks.ts"
import { type DataChange, linkedObject, type UndoStep } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { addDataStep, undoStep } from "#model/store/undo.ts"
import { dismissToast, showToast, type Toast } from "#shared/lib/toasts.ts"
import { classOfStep } from "./classSteps.ts"

/** The name of the note or type that a step with this `objectId` changes. */
export const nameOfChanged = (objectId: string): string => {
  const classId = classOfStep(objectId)
  if (classId === null) {
    const title = linkedObject(outlineStore.getState(), objectId)?.title
    return title || translate("mediaBlock.objectNotFound")
  }
  return classDefinition(classId) ? classLabel(classId) : translate("objectTypes.title")
}

/** Shows which note a step belongs to when it can't be undone or redone now. */
export const watchHistoryFailures = (): void =>
  setHistoryFailureHandler(({ objectId, direction, why }) => {
    const named = { title: nameOfChanged(objectId) }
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
  undo: { ...changed, waits: "errors.undoWaits", isElsewhere: "undo.undoIsElsewhere" },
  redo: { ...changed, waits: "errors.redoWaits", isElsewhere: "undo.redoIsElsewhere" },
} as const

interface UndoOffer extends Partial<Pick<Toast, "kind" | "description">> {
  /** Undoes the change in another way than by its step, which also works below later steps. */
  readonly run?: () => void
}

const shownFor = 8000

/** Says what the step has done, with a button that undoes it. */
export const offerUndo = (
  message: string,
  step: UndoStep,
  { run, ...look }: UndoOffer = {},
): void => {
  const action = { label: translate("registry.undo"), run: run ?? (() => void undoStep(step)) }
  const toast = showToast(message, { ...look, duration: shownFor, action })
  // The message goes when the step was undone by the keyboard. If the step was dropped,
  // because another device has changed the note, it only stays when `run` can still undo the
  // change.
  const stop = outlineStore.subscribe(({ undoStack, redoStack }) => {
    const isUndone = redoStack.some(({ changes }) => changes === step.changes)
    if (isUndone || (!run && !undoStack.includes(step))) dismissToast(toast)
  })
  setTimeout(stop, shownFor)
}

interface UndoToast<State> extends DataChange<State> {
  readonly message: string
  readonly objectId: string
}

/** For changes that the outline can't undo by itself, since they touch more than outlines. */
export const showUndoToast = <State>({
  message,
  objectId,
  ...dataChange
}: UndoToast<State>): void => offerUndo(message, addDataStep(objectId, dataChange))
