/** Writing the properties of tasks. */

import { updateObjectFields, updateObjectsBatch } from "#data/objects/updateObject.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { moveDateValue } from "#model/dates/dateValue.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { RepeatRule } from "#model/tasks/repeatRules.ts"
import { keepSeries } from "#model/tasks/repeatSeries.ts"
import {
  completedText,
  isTaskClosed,
  type TaskLogEntry,
  type TaskQuadrant,
  type TaskStatus,
  taskDateOf,
  taskRelatedIds,
  taskStatusOf,
} from "#model/tasks/taskModel.ts"
import { hasRepeatRule, logOfTask, newLogId } from "../taskLog.ts"

type Task = Pick<ObjectRecord, "id" | "properties">

/** Removes properties without a value. Resolves to whether the task was written. */
export const setTaskProperties = (
  task: Pick<Task, "id">,
  properties: ObjectProperties,
): Promise<boolean> => updateObjectFields(task.id, { properties })

const choice = (option: string | null): readonly string[] => (option ? [option] : [])

/** Tasks that get their status with the same `stepKey` get it in one step of undo. */
export const setTaskStatus = (
  task: Task,
  status: TaskStatus | null,
  stepKey?: string,
): Promise<boolean> =>
  updateObjectFields(task.id, {
    properties: { [taskStatusProperty.id]: choice(status) },
    stepKey,
  })

export const setTaskQuadrant = (task: Task, quadrant: TaskQuadrant | null): Promise<boolean> =>
  setTaskProperties(task, { [taskQuadrantProperty.id]: choice(quadrant) })

export const setTaskProperty = (task: Task, propertyId: string, value: unknown): Promise<boolean> =>
  setTaskProperties(task, { [propertyId]: value ?? undefined })

/** Sets the repeat rule. A task without a date gets this day, from which the rule counts. */
export const setTaskRepeat = (task: Task, rule: RepeatRule | null, day: string): Promise<boolean> =>
  setTaskProperties(task, {
    [taskRepeatProperty.id]: rule ?? undefined,
    ...(rule && !taskDateOf(task) && { [taskDateProperty.id]: day }),
  })

/** The log entry that keeps a done task on its day when it is opened again. Null if there is one. */
const entryOfPast = (task: ObjectRecord): TaskLogEntry | null => {
  const [day = "", time = "00:00"] = completedText(task).split("T")
  const isLogged = logOfTask(task.id).some(({ at }) => at.startsWith(day))
  if (!day || !isTaskClosed(task) || isLogged) return null
  const action = taskStatusOf(task) === "done" ? "done" : "skip"
  return { id: newLogId(task.id, day), taskId: task.id, day, action, at: `${day}T${time}` }
}

/**
 * Opens a done task once more, for errands that come back every week. It gets the dates that a new task
 * would have, and keeps its notes and what it belongs to.
 */
export const doAgain = async (task: ObjectRecord, planned: ObjectProperties): Promise<void> => {
  const entry = entryOfPast(task)
  const properties = {
    [taskStatusProperty.id]: [],
    [taskDateProperty.id]: undefined,
    [taskDeadlineProperty.id]: undefined,
    [taskRepeatProperty.id]: undefined,
    ...planned,
    [taskRelatedProperty.id]: [
      ...new Set([...taskRelatedIds(task), ...taskRelatedIds({ properties: planned })]),
    ],
  }
  await updateObjectFields(task.id, { properties, ...(entry && { log: [{ entry, adds: true }] }) })
}

/**
 * Plans tasks for today, at the same times, or removes their dates. Repeating tasks keep
 * theirs, since they need one.
 */
export const bulkSetTaskDate = async (
  tasks: readonly ObjectRecord[],
  mode: "today" | "none",
  today: string,
): Promise<void> => {
  const moved = mode === "today" ? tasks : tasks.filter(task => !hasRepeatRule(task))
  const dateFor = (task: Task): string | undefined =>
    mode === "today" ? moveDateValue(taskDateOf(task) ?? { day: today }, today) : undefined
  const { ids, step } = await updateObjectsBatch(
    moved.map(({ id }) => id),
    (task, now) => ({
      ...task,
      properties: keepSeries(task.properties, {
        ...task.properties,
        [taskDateProperty.id]: dateFor(task),
      }),
      lastUpdated: now,
    }),
  )
  if (!step) return
  const text = mode === "today" ? "tasks.bulkMovedToday" : "tasks.bulkClearedDate"
  offerUndo(translate(text, { count: ids.length }), step)
}
