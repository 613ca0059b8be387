/**
 * Undo and redo. A step, be it an edit of outlines or a `transaction`, answers what came of it, and only
 * here is decided what comes next. Every press takes a step or says why not, and never the same twice.
 */
import { normalizePart } from "../blocks/block.ts"
import { afterStep, applyEntry, isGone, pushEntry, stackOf, withoutUnfit } from "./history.ts"
import { historyFailed } from "./outlineHooks.ts"
import type { HistoryDirection, HistoryEntry, OutlineState, StepAnswer } from "./outlineState.ts"
import { outlineStore } from "./outlineStore.ts"

const { getState, setState } = outlineStore

/** Hears of the step that was taken, with the state before it. */
export type StepTaken = (entry: HistoryEntry, before: OutlineState) => void

/** False when there is nothing to undo, or a merge is under way. */
export const undo = (onTaken?: StepTaken): boolean => press({ direction: "undo", onTaken })

export const redo = (onTaken?: StepTaken): boolean => press({ direction: "redo", onTaken })

/** Undoes this very step, whatever was done since. */
export const undoStep = (entry: HistoryEntry, onTaken?: StepTaken): boolean =>
  press({ direction: "undo", onTaken, only: entry })

/** A step that changes more than outlines. */
export const pushTransactionEntry = (
  objectId: string,
  transaction: NonNullable<HistoryEntry["transaction"]>,
): HistoryEntry => {
  const entry: HistoryEntry = {
    objectId,
    patches: [],
    inversePatches: [],
    before: null,
    after: null,
    mergeKey: null,
    time: Date.now(),
    transaction,
  }
  setState(state => pushEntry(state, entry))
  return entry
}

interface Press {
  readonly direction: HistoryDirection
  readonly onTaken: StepTaken | undefined
  readonly only?: HistoryEntry
}

/** Steps that can't be taken now, with the reason. They stay, and those below them come first. */
type Waiting = ReadonlyMap<HistoryEntry, unknown>

/** Those of which that was said already. */
const saidToWait = new WeakSet<HistoryEntry>()

/** A step that takes its time. Whoever presses again meanwhile means the one after it. */
let atWork: Promise<void> | null = null

const press = (pressed: Press): boolean => {
  if (getState().mergeBusy) return false
  if (atWork) {
    void atWork.then(() => press(pressed))
    return true
  }
  const { only } = pressed
  if (!only) return takeNext(pressed, new Map())
  return getState().undoStack.includes(only) && take(pressed, only, new Map())
}

const takeNext = (pressed: Press, waiting: Waiting): boolean => {
  const next = stackOf(getState(), pressed.direction).findLast(entry => !waiting.has(entry))
  if (next) return take(pressed, next, waiting)
  const [first] = waiting
  if (first) tell(pressed, first[0], { notNow: first[1] })
  return first !== undefined
}

const take = (pressed: Press, entry: HistoryEntry, waiting: Waiting): boolean => {
  const { direction, only } = pressed
  const before = getState()
  const newest = only ?? before.undoStack.at(-1)
  const settle = (answer: StepAnswer, change?: Partial<OutlineState>): boolean => {
    if (answer === "noLongerFits") return dropUnfit(pressed, entry, waiting)
    if (answer !== "done") return wait(pressed, entry, waiting, answer.notNow)
    saidToWait.delete(entry)
    setState(state => ({ ...change, ...afterStep(state, entry, direction, newest) }), "undo")
    pressed.onTaken?.(entry, before)
    return true
  }
  if (!entry.transaction) {
    if (isGone(before, entry)) return settle("noLongerFits")
    let change: Partial<OutlineState>
    try {
      change = applyEntry(before, entry, direction)
    } catch {
      return settle("noLongerFits")
    }
    return settle("done", change)
  }
  const answer = answerOf(entry.transaction[direction])
  if (!("then" in Object(answer))) return settle(answer as StepAnswer)
  atWork = (answer as Promise<StepAnswer>).then(late => {
    atWork = null
    settle(late)
  })
  return true
}

const answerOf = (work: () => StepAnswer | Promise<StepAnswer>) => {
  const notNow = (reason: unknown): StepAnswer => ({ notNow: reason })
  try {
    const answer = work()
    return "then" in Object(answer) ? (answer as Promise<StepAnswer>).catch(notNow) : answer
  } catch (error) {
    return notNow(error)
  }
}

/** It is said once, and the next press takes what lies below. */
const dropUnfit = (pressed: Press, entry: HistoryEntry, waiting: Waiting): boolean => {
  // Below steps that wait, an edit may fit once those have been taken.
  if (waiting.size && !entry.transaction)
    return takeNext(pressed, new Map(waiting).set(entry, null))
  const { direction, only } = pressed
  const wasGone = isGone(getState(), entry)
  setState(state => withoutUnfit(state, entry, direction))
  const { panes } = getState()
  const isShown = Array.from(panes.values()).some(({ objectId }) => objectId === entry.objectId)
  // Whoever undoes means the last step that they see, and not one that was lost in another note.
  const isMeant = !wasGone || isShown || only || !stackOf(getState(), direction).length
  if (!isMeant) return takeNext(pressed, waiting)
  tell(pressed, entry)
  return true
}

const wait = (pressed: Press, entry: HistoryEntry, waiting: Waiting, reason: unknown): boolean => {
  if (saidToWait.has(entry) && !pressed.only) {
    return takeNext(pressed, new Map(waiting).set(entry, reason))
  }
  saidToWait.add(entry)
  tell(pressed, entry, { notNow: reason })
  return true
}

const tell = (
  { direction }: Press,
  { objectId, part }: HistoryEntry,
  why: { readonly notNow?: unknown } = {},
): void => historyFailed({ objectId, part: normalizePart(part), direction, ...why })
