/**
 * Undo and redo. A step, be it an edit of outlines or a `transaction`, answers what came of it, and only
 * here is decided what comes next. Every press takes a step or says why not, and never the same twice.
 */
import { normalizePart } from "../blocks/block.ts"
import { AppError } from "../errors/appError.ts"
import type { MessageKey } from "../i18n/messages.ts"
import {
  afterStep,
  applyEntry,
  isGone,
  pushEntry,
  splitByFit,
  stackOf,
  withoutUnfit,
} from "./history.ts"
import { type HistoryFailure, historyFailed } from "./outlineHooks.ts"
import type { HistoryDirection, HistoryEntry, OutlineState, StepAnswer } from "./outlineState.ts"
import { outlineStore } from "./outlineStore.ts"

const { getState, setState } = outlineStore

/** Hears of the step that was taken, with the state before it. */
export type StepTaken = (entry: HistoryEntry, before: OutlineState) => void

interface Presser {
  readonly onTaken?: StepTaken
  /** Whether what the step changes is on the screen. */
  readonly sees?: (entry: HistoryEntry) => boolean
}

/** False when there is nothing to undo, or a merge is under way. */
export const undo = (by: Presser = {}): boolean => press({ direction: "undo", by })

export const redo = (by: Presser = {}): boolean => press({ direction: "redo", by })

/** Undoes this very step as far as it still fits, whatever was done since. */
export const undoStep = (entry: HistoryEntry): boolean =>
  press({ direction: "undo", by: {}, only: entry })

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
  readonly by: Presser
  readonly only?: HistoryEntry
  /** What the press before it was told. */
  readonly after?: Refusal | null
}

interface Refusal {
  readonly objectId: string
  readonly why: HistoryFailure["why"]
  /** The step below the one that was refused. */
  readonly below: HistoryEntry | undefined
}

/** Steps that can't be taken now, with the reason. They stay, and those below them come first. */
type Waiting = ReadonlyMap<HistoryEntry, unknown>

/** Those of which that was said already. */
const saidToWait = new WeakSet<HistoryEntry>()

/** What is over by itself. A step that fails twice for any other reason is passed over. */
const passing: ReadonlySet<string> = new Set<MessageKey>([
  "errors.needOnline",
  "errors.waitSaved",
  "merge.busy",
])

const isPassing = (reason: unknown): boolean =>
  reason instanceof AppError && passing.has(reason.issue.code)

let lastRefusal: Refusal | null = null

/** A step that takes its time. Whoever presses again meanwhile means the one after it. */
let atWork: Promise<void> | null = null

const press = (pressed: Press): boolean => {
  if (atWork) {
    void atWork.then(() => press(pressed))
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

/** What doesn't fit below the later steps stays there: it may once those have been undone. */
const takeBelow = (pressed: Press, only: HistoryEntry): boolean => {
  const { fitting, rest } = only.transaction
    ? { fitting: only, rest: null }
    : splitByFit(getState(), only)
  if (rest) {
    const halves = [rest, fitting].filter(half => half !== null)
    setState(({ undoStack }) => ({
      undoStack: undoStack.flatMap(entry => (entry === only ? halves : entry)),
    }))
    tell(pressed, only, "hasChangedInPart")
  }
  return !fitting || take({ ...pressed, only: fitting }, fitting, new Map())
}

const takeNext = (pressed: Press, waiting: Waiting): boolean => {
  const next = stackOf(getState(), pressed.direction).findLast(entry => !waiting.has(entry))
  if (next) return isNamedFirst(pressed, next) || take(pressed, next, waiting)
  const [first] = waiting
  if (first) tell(pressed, first[0], { notNow: first[1] })
  return first !== undefined
}

/** Who is refused presses again for what they see. Before anything else changes, they hear where. */
const isNamedFirst = (pressed: Press, next: HistoryEntry): boolean => {
  const { after, by } = pressed
  const isUnseen = by.sees?.(next) === false && !isGone(getState(), next)
  if (after?.below !== next || !isUnseen) return false
  tell(pressed, next, "isElsewhere")
  return true
}

const take = (pressed: Press, entry: HistoryEntry, waiting: Waiting): boolean => {
  const { direction, only, by } = pressed
  const before = getState()
  const newest = only ?? before.undoStack.at(-1)
  const settle = (answer: StepAnswer, change?: Partial<OutlineState>): boolean => {
    if (answer === "noLongerFits") return dropUnfit(pressed, entry, waiting)
    if (answer !== "done") return wait(pressed, entry, waiting, answer.notNow)
    saidToWait.delete(entry)
    setState(state => ({ ...change, ...afterStep(state, entry, direction, newest) }), "undo")
    by.onTaken?.(entry, before)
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
  const { direction, only, after } = pressed
  const wasGone = isGone(getState(), entry)
  setState(state => withoutUnfit(state, entry, direction))
  const { panes } = getState()
  const isShown = Array.from(panes.values()).some(({ objectId }) => objectId === entry.objectId)
  // Whoever undoes means the last step that they see, and not one that was lost in another note.
  const isMeant = !wasGone || isShown || only
  const isSaid =
    after?.below === entry && after.why === "hasChanged" && after.objectId === entry.objectId
  const below = stackOf(getState(), direction).at(-1)
  if (below && isSaid) return takeNext({ ...pressed, after: { ...after, below } }, waiting)
  if (below && !isMeant) return takeNext(pressed, waiting)
  refuse(pressed, entry, "hasChanged")
  return true
}

const wait = (pressed: Press, entry: HistoryEntry, waiting: Waiting, reason: unknown): boolean => {
  const isSaid = saidToWait.has(entry)
  saidToWait.add(entry)
  if (!isSaid || pressed.only) {
    refuse(pressed, entry, { notNow: reason })
    return true
  }
  if (isPassing(reason)) return takeNext(pressed, new Map(waiting).set(entry, reason))
  setState(state => withoutUnfit(state, entry, pressed.direction))
  return takeNext(pressed, waiting)
}

const refuse = (pressed: Press, entry: HistoryEntry, why: HistoryFailure["why"]): void => {
  tell(pressed, entry, why)
  const stack = stackOf(getState(), pressed.direction)
  const below = stack.findLast(other => other !== entry)
  if (!pressed.only) lastRefusal = { objectId: entry.objectId, why, below }
}

const tell = (
  { direction }: Press,
  { objectId, part }: HistoryEntry,
  why: HistoryFailure["why"],
): void => historyFailed({ objectId, part: normalizePart(part), direction, why })
