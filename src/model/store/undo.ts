/**
 * Undo and redo. Every press takes a step of undo or says why it can't, and never says the
 * same thing twice.
 */
import { AppError } from "../errors/appError.ts"
import type { MessageKey } from "../i18n/messages.ts"
import { type HistoryFailure, historyFailed } from "./outlineHooks.ts"
import type {
  CaretSnapshot,
  DataChange,
  OutlineState,
  StepAnswer,
  UndoDirection,
  UndoStep,
} from "./outlineState.ts"
import { outlineStore, resumeWriting, setSelection } from "./outlineStore.ts"
import { afterStep, applyStep, isGone, splitByFit, stackOf, withoutUnfit } from "./takenSteps.ts"
import { addStep, newStep } from "./undoSteps.ts"

const { getState, setState } = outlineStore

/** Called after a step was taken, with the state before it. */
export type StepTaken = (step: UndoStep, before: OutlineState) => void

interface Presser {
  readonly onTaken?: StepTaken
  /** Whether the screen shows what the step changes. */
  readonly sees?: (step: UndoStep) => boolean
  /** Whether the key is held down. It then goes no further than what the user can watch. */
  readonly isHeld?: boolean | undefined
  /** Whether the press is meant for the next step, which is another one once a step before it is done. */
  readonly isMeant?: (() => boolean) | undefined
}

/** Returns false when there is nothing to undo, or while a merge is running. */
export const undo = (by: Presser = {}): boolean => press({ direction: "undo", by })

export const redo = (by: Presser = {}): boolean => press({ direction: "redo", by })

/** Undoes this step as far as it still fits, even below later steps. */
export const undoStep = (step: UndoStep): boolean =>
  press({ direction: "undo", by: {}, only: step })

/** Adds a step that changes more than outlines. `before` is the caret that the change has taken away. */
export const addDataStep = <State>(
  objectId: string,
  dataChange: DataChange<State>,
  before: CaretSnapshot | null = null,
): UndoStep => {
  const step = newStep({ objectId, time: Date.now(), dataChange, before })
  setState(state => addStep(state, step))
  return step
}

interface Press {
  readonly direction: UndoDirection
  readonly by: Presser
  readonly only?: UndoStep
  /** The refusal of the press before, if there was one. */
  readonly after?: Refusal | null
}

interface Refusal {
  readonly objectId: string
  readonly why: HistoryFailure["why"]
  /** The step below the refused one. */
  readonly below: UndoStep | undefined
}

/**
 * Steps that can't be taken now, each with the reason. They stay in the stack, and the
 * steps below them come first.
 */
type Waiting = ReadonlyMap<UndoStep, unknown>

/** The waiting steps of which the user has been told. */
const saidToWait = new WeakSet<UndoStep>()

/** Reasons that pass by themselves. A step that fails twice for any other reason is dropped. */
const passing: ReadonlySet<string> = new Set<MessageKey>([
  "errors.needOnline",
  "errors.waitSaved",
  "merge.busy",
  "history.errorOffline",
  "history.errorUnsent",
])

const isPassing = (reason: unknown): boolean =>
  reason instanceof AppError && passing.has(reason.issue.code)

let lastRefusal: Refusal | null = null

/** A step that is still at work. Another press waits for it, and then takes the next step. */
let atWork: Promise<unknown> | null = null

/** For a change that becomes a step only once it is done. The keys wait for it, and then take that step. */
export const waitForStep = <Result>(change: Promise<Result>): Promise<Result> => {
  const waiting: Promise<unknown> = Promise.allSettled([atWork, change]).then(() => {
    if (atWork === waiting) atWork = null
  })
  atWork = waiting
  return waiting.then(() => change)
}

const press = (pressed: Press): boolean => {
  if (atWork) {
    // The repeats of a held key would pile up, and go on after the key was released.
    const { isHeld, isMeant } = pressed.by
    if (!isHeld) void atWork.then(() => (isMeant?.() ?? true) && press(pressed))
    return true
  }
  const { only, direction } = pressed
  const { mergeBusy, undoStack } = getState()
  if (only && !undoStack.includes(only)) return false
  if (mergeBusy) {
    const next = only ?? stackOf(getState(), direction).at(-1)
    if (next) tell(pressed, next, { notNow: new AppError("merge.busy") })
    return false
  }
  if (only) return takeBelow(pressed, only)
  const after = lastRefusal
  lastRefusal = null
  return takeNext({ ...pressed, after }, new Map())
}

/**
 * Undoes a step below later ones. What doesn't fit stays in the stack: it may fit once
 * the later steps are undone.
 */
const takeBelow = (pressed: Press, only: UndoStep): boolean => {
  const { fitting, rest } = only.dataChange
    ? { fitting: only, rest: null }
    : splitByFit(getState(), only)
  if (rest) {
    const halves = [rest, fitting].filter(half => half !== null)
    setState(({ undoStack }) => ({
      undoStack: undoStack.flatMap(step => (step === only ? halves : step)),
    }))
    tell(pressed, only, "hasChangedInPart")
  }
  return !fitting || take({ ...pressed, only: fitting }, fitting, new Map())
}

const takeNext = (pressed: Press, waiting: Waiting): boolean => {
  const next = stackOf(getState(), pressed.direction).findLast(step => !waiting.has(step))
  const { isHeld, sees } = pressed.by
  if (next && isHeld && sees?.(next) === false) {
    lastRefusal = pressed.after ?? null
    return true
  }
  if (next) return isNamedFirst(pressed, next) || take(pressed, next, waiting)
  const [first] = waiting
  if (first) tell(pressed, first[0], { notNow: first[1] })
  return first !== undefined
}

/**
 * After a refusal the user presses again for what they see. If the next step would change something out
 * of sight, they are first told where.
 */
const isNamedFirst = (pressed: Press, next: UndoStep): boolean => {
  const { after, by } = pressed
  const isUnseen = by.sees?.(next) === false && !isGone(getState(), next)
  if (after?.below !== next || !isUnseen) return false
  tell(pressed, next, "isElsewhere")
  return true
}

const take = (pressed: Press, step: UndoStep, waiting: Waiting): boolean => {
  const { direction, only, by } = pressed
  const before = getState()
  const newest = only ?? before.undoStack.at(-1)
  const settle = (answer: StepAnswer, change?: Partial<OutlineState>): boolean => {
    if (answer === "noLongerFits") return dropUnfit(pressed, step, waiting)
    if (answer === "notSaved") return wait(pressed, step, waiting, getState().saveError)
    saidToWait.delete(step)
    const taken = answer === "done" ? step : withStates(step, direction, answer)
    setState(state => ({ ...change, ...afterStep(state, step, direction, newest, taken) }), "undo")
    // Whoever writes somewhere stays there.
    if (step.dataChange && direction === "undo" && !before.editing) giveBack(step.before)
    by.onTaken?.(step, before)
    return true
  }
  if (!step.dataChange) {
    if (isGone(before, step)) return settle("noLongerFits")
    let change: Partial<OutlineState>
    try {
      change = applyStep(before, step, direction)
    } catch {
      return settle("noLongerFits")
    }
    return settle("done", change)
  }
  const { kind, undo, redo } = step.dataChange
  const fail = (reason: unknown): boolean => wait(pressed, step, waiting, reason)
  try {
    const answer = direction === "undo" ? kind.move(redo, undo) : kind.move(undo, redo)
    if (!(answer instanceof Promise)) return settle(answer)
    atWork = answer.finally(() => (atWork = null)).then(settle, fail)
    return true
  } catch (error) {
    return fail(error)
  }
}

const giveBack = (caret: CaretSnapshot | null): void => {
  if (caret?.selection) setSelection(caret.selection, caret.selection.pane)
  else if (caret) resumeWriting(caret)
}

const withStates = (
  step: UndoStep,
  direction: UndoDirection,
  { from, to }: { readonly from: unknown; readonly to: unknown },
): UndoStep => {
  const states = direction === "undo" ? { undo: to, redo: from } : { undo: from, redo: to }
  return { ...step, dataChange: { ...step.dataChange!, ...states } }
}

/** Drops a step that no longer fits and says so once. The next press takes the step below it. */
const dropUnfit = (pressed: Press, step: UndoStep, waiting: Waiting): boolean => {
  // The waiting steps lie above this step, which may fit once they are undone.
  if (waiting.size && !step.dataChange) return takeNext(pressed, new Map(waiting).set(step, null))
  const { direction, only, after } = pressed
  const wasGone = isGone(getState(), step)
  setState(state => withoutUnfit(state, step, direction))
  const { panes } = getState()
  const isShown = Array.from(panes.values()).some(({ objectId }) => objectId === step.objectId)
  // A step that was lost in a note out of sight isn't the one that the user means to undo.
  const isMeant = !wasGone || isShown || only
  const isSaid =
    after?.below === step && after.why === "hasChanged" && after.objectId === step.objectId
  const below = stackOf(getState(), direction).at(-1)
  if (below && isSaid) return takeNext({ ...pressed, after: { ...after, below } }, waiting)
  if (below && !isMeant) return takeNext(pressed, waiting)
  refuse(pressed, step, "hasChanged")
  return true
}

const wait = (pressed: Press, step: UndoStep, waiting: Waiting, reason: unknown): boolean => {
  const isSaid = saidToWait.has(step)
  saidToWait.add(step)
  if (!isSaid || pressed.only) {
    refuse(pressed, step, { notNow: reason })
    return true
  }
  if (isPassing(reason)) return takeNext(pressed, new Map(waiting).set(step, reason))
  setState(state => withoutUnfit(state, step, pressed.direction))
  return takeNext(pressed, waiting)
}

const refuse = (pressed: Press, step: UndoStep, why: HistoryFailure["why"]): void => {
  tell(pressed, step, why)
  const stack = stackOf(getState(), pressed.direction)
  const below = stack.findLast(other => other !== step)
  if (!pressed.only) lastRefusal = { objectId: step.objectId, why, below }
}

const tell = ({ direction }: Press, { objectId }: UndoStep, why: HistoryFailure["why"]): void =>
  historyFailed({ objectId, direction, why })
