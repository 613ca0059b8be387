/** A repeating task is done or skipped one occurrence at a time; its date moves on, the log remembers. */
import {
  pushToastTransactionEntry,
  showUndoToast,
  type ToastTransaction,
} from "#data/history/transactionEntries.ts"
import { type DateValue, moveDateValue } from "#model/dates/dateValue.ts"
import { addDays, daysBetween } from "#model/dates/dayMath.ts"
import { nowDateTimeValue, todayString } from "#model/dates/timeZone.ts"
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
import { outlineStore } from "#model/store/outlineStore.ts"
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
  taskDateOf,
  taskDeadlineOf,
} from "#model/tasks/taskModel.ts"
import {
  changeTaskLog,
  doneOccurrenceCount,
  logOfTask,
  newLogId,
  repeatRuleOf,
  writeLogOnly,
} from "../log/taskLog.ts"
import { taskDayLabel } from "../taskLabels.ts"
import { returnTo, setTaskProperties } from "./taskWrites.ts"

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

const transactionOf = (step: LogStep): ToastTransaction => ({
  objectId: step.task.id,
  undo: () => takeLogStep(step, true),
  redo: () => takeLogStep(step, false),
})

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
export const undoOccurrence = async (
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
    if (await takeLogStep(step, false)) pushToastTransactionEntry(transactionOf(step))
  })
}
