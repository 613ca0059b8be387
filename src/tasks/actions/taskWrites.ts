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
import type { TransactionKind } from "#model/store/outlineState.ts"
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

/** The task with only these properties. Those without a value are named, too. */
export const pickProperties = ({ id, properties }: Task, names: readonly string[]): Task => ({
  id,
  properties: Object.fromEntries(names.map(name => [name, properties[name]])),
})

/** Gives the tasks these properties again. Resolves to the ids of the written tasks. */
export const restoreProperties = (
  tasks: readonly Task[],
  log?: TaskLogChange,
): Promise<string[]> => {
  const known = new Map(tasks.map(({ id, properties }) => [id, properties]))
  const returned = (task: ObjectRecord, now: number): ObjectRecord => ({
    ...task,
    properties: { ...task.properties, ...known.get(task.id) },
    lastUpdated: now,
  })
  return updateObjectsBatch(known.keys(), returned, log)
}

/** Whether the task still has these properties. */
export const isUnchangedSince = ({ id, properties }: Task): boolean => {
  const task = outlineStore.getState().objects.get(id)
  if (!task || !isLive(task)) return false
  return Object.entries(properties).every(([name, value]) =>
    sameValue(task.properties[name], value),
  )
}

/**
 * What one press has set in tasks. Undo acts at once, without waiting for the database. It keeps tasks
 * whose status has changed since, and properties that were set again.
 */
const taskChange: TransactionKind<readonly Task[]> = {
  move(from, to) {
    const there = to.flatMap((task, index) => {
      const known = from[index]!
      const isUnchanged = (name: string) => isUnchangedSince(pickProperties(known, [name]))
      if (!isUnchanged(taskStatusProperty.id)) return []
      return pickProperties(task, Object.keys(task.properties).filter(isUnchanged))
    })
    if (!there.length) return "noLongerFits"
    void restoreProperties(there)
    return "done"
  },
}

/** Adds a step to the history for these properties, of which one has to be the status. */
export const pushTaskStep = (
  before: readonly Task[],
  after: readonly Task[],
  properties: readonly string[],
): void => {
  const picked = (tasks: readonly Task[]) => tasks.map(task => pickProperties(task, properties))
  const states = { undo: picked(before), redo: picked(after) }
  pushTransactionEntry(before[0]!.id, { kind: taskChange, ...states })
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
  const before = moved
    .filter(({ id }) => written.includes(id))
    .map(task => pickProperties(task, [taskDateProperty.id]))
  const undo = () => void restoreProperties(before).catch(toastFailure)
  const text = mode === "today" ? "tasks.bulkMovedToday" : "tasks.bulkClearedDate"
  showToast(translate(text, { count: written.length }), {
    action: { label: translate("tasks.undo"), run: undo },
  })
}
