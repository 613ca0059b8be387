/** Writing the properties of tasks. */
import { updateObjectFields, updateObjectsBatch } from "#data/objects/updateObject.ts"
import { moveDateValue } from "#model/dates/dateValue.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskQuadrantProperty,
  taskRelatedProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { StepAnswer } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { pushTransactionEntry } from "#model/store/undo.ts"
import type { RepeatRule } from "#model/tasks/repeatRules.ts"
import {
  type TaskLogChange,
  type TaskQuadrant,
  type TaskStatus,
  taskDateOf,
  taskRelatedIds,
} from "#model/tasks/taskModel.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { hasRepeatRule } from "../taskLog.ts"

type Task = Pick<ObjectRecord, "id" | "properties">

/** Removes properties without a value. Resolves to whether the task was written. */
export const setTaskProperties = (
  task: Pick<Task, "id">,
  properties: ObjectProperties,
  log?: TaskLogChange,
): Promise<boolean> => updateObjectFields(task.id, { properties, log })

/**
 * Gives these properties the values that they have in the records. Resolves to
 * the ids of the written tasks.
 */
export const restoreProperties = (
  records: readonly ObjectRecord[],
  properties: readonly string[],
  log?: TaskLogChange,
): Promise<string[]> => {
  const known = new Map(records.map(record => [record.id, record.properties]))
  const returned = (task: ObjectRecord, now: number): ObjectRecord => {
    const old = properties.map(property => [property, known.get(task.id)![property]])
    return {
      ...task,
      properties: { ...task.properties, ...Object.fromEntries(old) },
      lastUpdated: now,
    }
  }
  return updateObjectsBatch(known.keys(), returned, log)
}

/** Whether the task still has the values that these properties have in the record. */
export const isUnchangedSince = (record: ObjectRecord, properties: readonly string[]): boolean => {
  const task = outlineStore.getState().objects.get(record.id)
  if (!task || !isLive(task)) return false
  return properties.every(id => sameValue(task.properties[id], record.properties[id]))
}

/**
 * Adds a step to the history for what one press has set in tasks. Undo acts at once, without waiting
 * for the database. It keeps tasks whose status has changed since, and properties that were set again.
 */
export const pushTaskStep = (
  before: readonly ObjectRecord[],
  after: readonly ObjectRecord[],
  properties: readonly string[],
): void => {
  const take = (from: readonly ObjectRecord[], to: readonly ObjectRecord[]) => (): StepAnswer => {
    const there = to.flatMap((task, index) => {
      const known = from[index]!
      if (!isUnchangedSince(known, [taskStatusProperty.id])) return []
      const now = outlineStore.getState().objects.get(task.id)!.properties
      const newer = properties.filter(id => !isUnchangedSince(known, [id])).map(id => [id, now[id]])
      return { ...task, properties: { ...task.properties, ...Object.fromEntries(newer) } }
    })
    if (!there.length) return "noLongerFits"
    void restoreProperties(there, properties)
    return "done"
  }
  pushTransactionEntry(before[0]!.id, { undo: take(after, before), redo: take(before, after) })
}

const choice = (option: string | null): readonly string[] => (option ? [option] : [])

export const setTaskStatus = (task: Task, status: TaskStatus | null): Promise<boolean> =>
  setTaskProperties(task, { [taskStatusProperty.id]: choice(status) })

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

/**
 * Opens a done task once more, for errands that come back every week. It gets the dates that a new task
 * would have, and keeps its notes and what it belongs to.
 */
export const doAgain = async (task: ObjectRecord, planned: ObjectProperties): Promise<void> => {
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
  const changed = [...Object.keys(properties), taskCompletedProperty.id]
  const writing = setTaskProperties(task, properties)
  const after = outlineStore.getState().objects.get(task.id)!
  pushTaskStep([task], [after], changed)
  await writing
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
  const written = await updateObjectsBatch(
    moved.map(({ id }) => id),
    (task, now) => ({
      ...task,
      properties: { ...task.properties, [taskDateProperty.id]: dateFor(task) },
      lastUpdated: now,
    }),
  )
  if (!written.length) return
  const before = moved.filter(({ id }) => written.includes(id))
  const undo = () => void restoreProperties(before, [taskDateProperty.id]).catch(toastFailure)
  const text = mode === "today" ? "tasks.bulkMovedToday" : "tasks.bulkClearedDate"
  showToast(translate(text, { count: written.length }), {
    action: { label: translate("tasks.undo"), run: undo },
  })
}
