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

/** True when it was written. A property without a value is removed. */
export const setTaskProperties = (
  task: Pick<Task, "id">,
  properties: ObjectProperties,
  log?: TaskLogChange,
): Promise<boolean> => updateObjectFields(task.id, { properties, log })

/** These properties are as in the records again. Answers the ids of the tasks that were written. */
export const returnTo = (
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

/** Whether the task still has these properties as a step has left them. */
export const isAsLeft = (left: ObjectRecord, properties: readonly string[]): boolean => {
  const task = outlineStore.getState().objects.get(left.id)
  if (!task || !isLive(task)) return false
  return properties.every(id => sameValue(task.properties[id], left.properties[id]))
}

/**
 * One step of the history for what a press has set in tasks. It is taken at once and doesn't wait for the
 * database; a task whose state was changed since keeps that, and any task what else was set since.
 */
export const pushTaskStep = (
  before: readonly ObjectRecord[],
  after: readonly ObjectRecord[],
  properties: readonly string[],
): void => {
  const take = (from: readonly ObjectRecord[], to: readonly ObjectRecord[]) => (): StepAnswer => {
    const there = to.flatMap((task, index) => {
      const left = from[index]!
      if (!isAsLeft(left, [taskStatusProperty.id])) return []
      const now = outlineStore.getState().objects.get(task.id)!.properties
      const newer = properties.filter(id => !isAsLeft(left, [id])).map(id => [id, now[id]])
      return { ...task, properties: { ...task.properties, ...Object.fromEntries(newer) } }
    })
    if (!there.length) return "noLongerFits"
    void returnTo(there, properties)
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

/** A task without a date gets the day, from which the rule counts. */
export const setTaskRepeat = (task: Task, rule: RepeatRule | null, day: string): Promise<boolean> =>
  setTaskProperties(task, {
    [taskRepeatProperty.id]: rule ?? undefined,
    ...(rule && !taskDateOf(task) && { [taskDateProperty.id]: day }),
  })

/**
 * Errands come back every week. A task that is done already is to do once more, planned as a new one of
 * that name would have been; its notes and what it belongs to stay.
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

/** Today at the same times, or without a date; a repeating task needs its date. */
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
  const undo = () => void returnTo(before, [taskDateProperty.id]).catch(toastFailure)
  const text = mode === "today" ? "tasks.bulkMovedToday" : "tasks.bulkClearedDate"
  showToast(translate(text, { count: written.length }), {
    action: { label: translate("tasks.undo"), run: undo },
  })
}
