/**
 * Undo in a field whose text becomes something else, such as the name of a new task, and in the
 * settings of types. The browser can only take back letters there.
 */
import { classOfStep } from "#data/undo/classSteps.ts"
import type { UndoDirection, UndoStep } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { stackOf } from "#model/store/takenSteps.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { closestOverlay } from "#shared/lib/overlays.ts"

type Steps = Readonly<Record<UndoDirection, UndoStep | undefined>>

const nextSteps = (): Steps => {
  const state = outlineStore.getState()
  return { undo: stackOf(state, "undo").at(-1), redo: stackOf(state, "redo").at(-1) }
}

/** The text that has the focus, or had it before a button. */
let field: EventTarget | null = null
/** The steps that the keys would have taken when the field got the focus, and at its last letter. */
let atFocus = nextSteps()
let atLetter: Steps | null = null

export const watchFields = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const onFocus = ({ target }: FocusEvent) => {
    // A button beside the field may give the focus back.
    if (target === field || !isInText(target)) return
    field = target
    atFocus = nextSteps()
    atLetter = null
  }
  const onLetter = () => {
    atLetter = nextSteps()
  }
  document.addEventListener("focusin", onFocus, options)
  document.addEventListener("input", onLetter, options)
  return () => listening.abort()
}

/** Whether the next step was made from this field, and no letter was typed since. */
export const isStepOfField = (target: EventTarget | null, direction: UndoDirection): boolean => {
  if (!(target instanceof HTMLInputElement)) return false
  const next = nextSteps()[direction]
  if (!next || next === atFocus[direction]) return false
  return !target.value || next !== atLetter?.[direction]
}

const typeSettings =
  "[data-object-types], [data-class-settings], [data-class-icons], [data-property-settings], [data-add-property]"

/**
 * Whether the next step has changed a type, and the key was pressed in the settings of types. Where a field
 * there has letters that were typed since it got the focus, the key takes back those.
 */
export const isStepOfSettings = (target: EventTarget | null, direction: UndoDirection): boolean => {
  const next = nextSteps()[direction]
  const hasLetters = isInText(target) && (target !== field || atLetter !== null)
  if (!next || classOfStep(next.objectId) === null || hasLetters) return false
  return Boolean(closestOverlay(target, ["dialog"])?.querySelector(typeSettings))
}
