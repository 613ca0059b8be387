/**
 * Ticks tasks, one or several at once. Repeating tasks are done or skipped one occurrence at a time:
 * the date moves on, and the log remembers the occurrence.
 */

import { updateObjectFields } from "#data/objects/updateObject.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { type DateValue, moveDateValue } from "#model/dates/dateValue.ts"
import { addDays, daysBetween } from "#model/dates/dayMath.ts"
import { nowDateTimeValue, todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { UndoStep } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  advanceRepeat,
  lastDayOver,
  type RepeatAdvance,
  type RepeatRule,
} from "#model/tasks/repeatRules.ts"
import { occurrenceUpTo, seriesOf } from "#model/tasks/repeatSeries.ts"
import {
  isTaskClosed,
  type TaskLogChange,
  type TaskLogEntry,
  taskDateOf,
  taskDeadlineOf,
} from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import {
  doneOccurrenceCount,
  hasRepeatRule,
  lastOfSeries,
  logOfTask,
  newLogId,
  occurrenceDoneOn,
  repeatRuleOf,
} from "../taskLog.ts"
import { taskDayLabel } from "../taskLooks.ts"
import { setTaskStatus } from "./taskWrites.ts"

// A press on a checkbox doesn't count while an earlier one still waits for the database

const busyTasks = new Set<string>()

/**
 * Runs the work with the latest state of the task. Resolves to undefined while other
 * work on the task is running.
 */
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
  /** The properties that the step writes. Null if the task itself doesn't change. */
  readonly after: ObjectProperties | null
}

/**
 * Resolves to the step of undo, or to null if the task couldn't be written. The log then stays
 * as it was.
 */
const takeLogStep = async ({ task, entry, adds, after }: LogStep): Promise<UndoStep | null> => {
  const writing = updateObjectFields(task.id, {
    ...(after && { properties: after }),
    log: [{ entry, adds }],
  })
  const step = outlineStore.getState().undoStack.at(-1)
  return (await writing) && step ? step : null
}

const shiftDays = (value: DateValue, days: number): string =>
  moveDateValue(value, addDays(value.day, days))

/** Moves a task on in its series or back. The deadline moves by the same number of days. */
const movedDates = (task: ObjectRecord, from: DateValue, day: string): ObjectProperties => {
  const deadline = taskDeadlineOf(task)
  return {
    [taskDateProperty.id]: moveDateValue(from, day),
    seriesStart: seriesOf(task)?.start,
    ...(deadline && {
      [taskDeadlineProperty.id]: shiftDays(deadline, daysBetween(from.day, day)),
    }),
  }
}

// Doing and skipping occurrences

const progressText = (task: ObjectRecord, { count }: RepeatRule): string =>
  count ? `${doneOccurrenceCount(task.id)} / ${count}` : ""

const mostDaysNamed = 5

/** The missed days in words. After a long absence, only the first, the last and their number. */
const missedDays = (missed: readonly string[], today: string): string => {
  const labels = missed.map(day => taskDayLabel(day, today))
  return labels.length <= mostDaysNamed
    ? joinItems(labels)
    : `${labels[0]} – ${labels.at(-1)} (${formatNumber(labels.length)})`
}

const tellAdvance = (
  step: UndoStep,
  task: ObjectRecord,
  rule: RepeatRule,
  { next, missed }: RepeatAdvance,
  { skip, today }: { skip: boolean; today: string },
): void => {
  const message = next
    ? translate(skip ? "tasks.repeatSkipped" : "tasks.repeatDone", {
        date: taskDayLabel(next, today),
      })
    : translate("tasks.repeatFinished", { progress: progressText(task, rule) }).trim()
  const days = missedDays(missed, today)
  offerUndo(message, step, {
    kind: "success",
    ...(days && { description: translate("tasks.repeatMissed", { days }) }),
  })
}

/** Resolves to false if the task has no repeat rule. */
export const completeRepeatingTask = async (
  { id }: Pick<ObjectRecord, "id">,
  skip = false,
): Promise<boolean> => {
  const current = outlineStore.getState().objects.get(id)
  if (!current || !repeatRuleOf(current)) return false
  await oneAtATime(current, async task => {
    const today = todayString()
    const series = seriesOf(task)!
    const { date } = series
    const { rule, day } = occurrenceUpTo(series, date.day)
    const over = lastDayOver(rule, date.time, nowDateTimeValue())
    const advance = advanceRepeat(rule, day, over, doneOccurrenceCount(id), !skip)
    const { next } = advance
    const entry: TaskLogEntry = {
      id: newLogId(id, date.day),
      taskId: id,
      day: date.day,
      action: skip ? "skip" : "done",
      at: nowDateTimeValue(),
    }
    const after = next ? movedDates(task, date, next) : { [taskStatusProperty.id]: ["done"] }
    const step = await takeLogStep({ task, entry, adds: true, after })
    if (step) tellAdvance(step, task, rule, advance, { skip, today })
  })
  return true
}

/**
 * Unticks an occurrence. If it is the latest one, the task gets its date back. If it ended the
 * series, the task is open again.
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
    await takeLogStep({ task: current, entry, adds: false, after })
  })
}

// Ticking by checkboxes

/** Whether the task is done one occurrence at a time. Each occurrence is a step of its own. */
const isInSeries = (task: ObjectRecord): boolean => hasRepeatRule(task) && !isTaskClosed(task)

/**
 * Ticks the open tasks. If all are done, it unticks all of them. For repeating tasks,
 * `day` says which occurrence.
 */
export const toggleTasks = async (
  tasks: readonly ObjectRecord[],
  day: string = todayString(),
): Promise<void> => {
  const occurrences = tasks.map(task => occurrenceDoneOn(task, day) ?? lastOfSeries(task))
  const flags = tasks.map((task, index) => isTaskClosed(task) || occurrences[index] !== null)
  const targets = toggleTargets(flags)
  const isAlone = (index: number) => !occurrences[index] && !isInSeries(tasks[index]!)
  const others = targets.filter(isAlone).map(index => tasks[index]!)
  const status = flags.every(Boolean) ? null : "done"
  const stepKey = crypto.randomUUID()
  const changes = others.map(task => setTaskStatus(task, status, stepKey))
  for (const index of targets) {
    const [task, occurrence] = [tasks[index]!, occurrences[index]]
    if (occurrence) await undoOccurrence(task, occurrence)
    else if (isInSeries(task)) await completeRepeatingTask(task)
  }
  await Promise.all(changes)
}

/** For event handlers, which can't wait. Tells the user about failures. */
export const toggleTasksNow = (tasks: readonly ObjectRecord[], day?: string): void => {
  toggleTasks(tasks, day).catch(toastFailure)
}
