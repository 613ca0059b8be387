/**
 * Ticking tasks, alone or several at once. A repeating task is done or skipped one occurrence at a time;
 * its date moves on, the log remembers.
 */
import { showUndoToast } from "#data/history/historyToasts.ts"
import { type DateValue, moveDateValue } from "#model/dates/dateValue.ts"
import { addDays, daysBetween } from "#model/dates/dayMath.ts"
import { nowDateTimeValue, todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { StepAnswer } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { pushTransactionEntry } from "#model/store/undo.ts"
import {
  advanceRepeat,
  anchoredRule,
  type RepeatAdvance,
  type RepeatRule,
} from "#model/tasks/repeatRules.ts"
import {
  isTaskClosed,
  type TaskLogChange,
  type TaskLogEntry,
  type TaskStatus,
  taskDateOf,
  taskDeadlineOf,
} from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import {
  changeTaskLog,
  doneOccurrenceCount,
  hasRepeatRule,
  lastOfSeries,
  logOfTask,
  newLogId,
  occurrenceDoneOn,
  repeatRuleOf,
  writeLogOnly,
} from "../taskLog.ts"
import { taskDayLabel } from "../taskLooks.ts"
import { isAsLeft, pushTaskStep, returnTo, setTaskProperties, setTaskStatus } from "./taskWrites.ts"

// A second press on a checkbox that still waits for the database must not count twice.

const busyTasks = new Set<string>()

/** The work gets the task as it is now. Undefined while another step of the same task runs. */
const oneAtATime = async <Result>(
  { id }: Pick<ObjectRecord, "id">,
  work: (task: ObjectRecord) => Promise<Result>,
): Promise<Result | undefined> => {
  const task = outlineStore.getState().objects.get(id)
  if (!task || busyTasks.has(id)) return undefined
  busyTasks.add(id)
  try {
    return await work(task)
  } finally {
    busyTasks.delete(id)
  }
}

// Steps that change the log and the task together

interface LogStep extends TaskLogChange {
  readonly task: ObjectRecord
  /** The properties that the step writes; null leaves the task as it is. */
  readonly after: ObjectProperties | null
}

/** False when the task could not be written; the log is then as before. */
const takeLogStep = ({ task, entry, adds, after }: LogStep, undone: boolean): Promise<boolean> =>
  changeTaskLog({ entry, adds: adds !== undone }, async log => {
    if (!after) return writeLogOnly(log)
    if (!undone) return setTaskProperties(task, after, log)
    const properties = [...Object.keys(after), taskCompletedProperty.id]
    return (await returnTo([task], properties, log)).length > 0
  })

/** To be called once the step was taken. */
const transactionOf = (step: LogStep) => {
  const properties = Object.keys(step.after ?? {})
  const taken = outlineStore.getState().objects.get(step.task.id) ?? step.task
  const take = (undone: boolean) => async (): Promise<StepAnswer> => {
    if (!isAsLeft(undone ? taken : step.task, properties)) return "noLongerFits"
    const isWritten = await takeLogStep(step, undone)
    return isWritten ? "done" : { notNow: outlineStore.getState().saveError }
  }
  return { undo: take(true), redo: take(false) }
}

const shiftDays = (value: DateValue, days: number): string =>
  moveDateValue(value, addDays(value.day, days))

/** The deadline keeps its distance from the date. */
const movedDates = (task: ObjectRecord, from: DateValue, day: string): ObjectProperties => {
  const deadline = taskDeadlineOf(task)
  return {
    [taskDateProperty.id]: moveDateValue(from, day),
    ...(deadline && {
      [taskDeadlineProperty.id]: shiftDays(deadline, daysBetween(from.day, day)),
    }),
  }
}

// Done and skipped

const progressText = (task: ObjectRecord, { count }: RepeatRule): string =>
  count ? `${doneOccurrenceCount(task.id)} / ${count}` : ""

const mostDaysNamed = 5

/** After a long absence only the first and the last of them, and how many they are. */
const missedDays = (missed: readonly string[], today: string): string => {
  const labels = missed.map(day => taskDayLabel(day, today))
  return labels.length <= mostDaysNamed
    ? joinItems(labels)
    : `${labels[0]} – ${labels.at(-1)} (${formatNumber(labels.length)})`
}

const tellAdvance = (
  step: LogStep,
  rule: RepeatRule,
  { next, missed }: RepeatAdvance,
  { skip, today }: { skip: boolean; today: string },
): void => {
  const message = next
    ? translate(skip ? "tasks.repeatSkipped" : "tasks.repeatDone", {
        date: taskDayLabel(next, today),
      })
    : translate("tasks.repeatFinished", { progress: progressText(step.task, rule) }).trim()
  const days = missedDays(missed, today)
  showUndoToast({
    ...transactionOf(step),
    objectId: step.task.id,
    kind: "success",
    message,
    ...(days && { description: translate("tasks.repeatMissed", { days }) }),
  })
}

/** False when the task has no repeat rule. */
export const completeRepeatingTask = async (
  { id }: Pick<ObjectRecord, "id">,
  skip = false,
): Promise<boolean> => {
  const current = outlineStore.getState().objects.get(id)
  if (!current || !repeatRuleOf(current)) return false
  await oneAtATime(current, async task => {
    const today = todayString()
    const date = taskDateOf(task) ?? { day: today }
    const storedRule = repeatRuleOf(task)!
    const rule = anchoredRule(storedRule, date.day)
    const advance = advanceRepeat(rule, date.day, today, doneOccurrenceCount(id), !skip)
    const { next } = advance
    const entry: TaskLogEntry = {
      id: newLogId(id, date.day),
      taskId: id,
      day: date.day,
      action: skip ? "skip" : "done",
      at: nowDateTimeValue(),
    }
    const after = next
      ? {
          ...movedDates(task, date, next),
          ...(rule !== storedRule && { [taskRepeatProperty.id]: rule }),
        }
      : { [taskStatusProperty.id]: ["done"] }
    const step = { task, entry, adds: true, after }
    if (await takeLogStep(step, false)) tellAdvance(step, rule, advance, { skip, today })
  })
  return true
}

/**
 * Unticks an occurrence. The date comes back with the latest one only; the one that ended the series
 * opens the task again.
 */
const undoOccurrence = async (
  task: Pick<ObjectRecord, "id">,
  entry: TaskLogEntry,
): Promise<void> => {
  await oneAtATime(task, async current => {
    const isLatest = logOfTask(current.id).every(({ at }) => at <= entry.at)
    const date = taskDateOf(current)
    const moves = isLatest && date && date.day !== entry.day
    const reopened = isTaskClosed(current) ? { [taskStatusProperty.id]: [] } : null
    const after = moves ? movedDates(current, date, entry.day) : reopened
    const step = { task: current, entry, adds: false, after }
    if (await takeLogStep(step, false)) pushTransactionEntry(step.task.id, transactionOf(step))
  })
}

// What the checkboxes do

const statusProperties = [taskStatusProperty.id, taskCompletedProperty.id]

/**
 * One step of the history: undoing takes back the ticks and not whatever was written before them. Like
 * them it is there at once, and doesn't wait for the database.
 */
const changeStatuses = async (
  tasks: readonly ObjectRecord[],
  status: TaskStatus | null,
): Promise<void> => {
  if (!tasks.length) return
  const writes = tasks.map(task => setTaskStatus(task, status))
  const { objects } = outlineStore.getState()
  const changed = tasks.map(task => objects.get(task.id) ?? task)
  pushTaskStep(tasks, changed, statusProperties)
  await Promise.all(writes)
}

/** Such a task is done one occurrence at a time, each of which is a step of its own. */
const isInSeries = (task: ObjectRecord): boolean => hasRepeatRule(task) && !isTaskClosed(task)

/** Ticks those that are open or, when none is, unticks them all. The day is that of repeating ones. */
export const toggleTasks = async (
  tasks: readonly ObjectRecord[],
  day: string = todayString(),
): Promise<void> => {
  const occurrences = tasks.map(task => occurrenceDoneOn(task, day) ?? lastOfSeries(task))
  const flags = tasks.map((task, index) => isTaskClosed(task) || occurrences[index] !== null)
  const targets = toggleTargets(flags)
  const isAlone = (index: number) => !occurrences[index] && !isInSeries(tasks[index]!)
  const others = targets.filter(isAlone).map(index => tasks[index]!)
  const change = changeStatuses(others, flags.every(Boolean) ? null : "done")
  for (const index of targets) {
    const [task, occurrence] = [tasks[index]!, occurrences[index]]
    if (occurrence) await undoOccurrence(task, occurrence)
    else if (isInSeries(task)) await completeRepeatingTask(task)
  }
  await change
}

/** For events, which wait for nothing. */
export const toggleTasksNow = (tasks: readonly ObjectRecord[], day?: string): void => {
  toggleTasks(tasks, day).catch(toastFailure)
}
