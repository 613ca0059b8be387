/** What the checkboxes of tasks do, alone or for several at once. */
import { dayOfNote } from "#core/navigation/notes/journalDays.ts"
import { pushToastTransactionEntry } from "#data/history/transactionEntries.ts"
import { updateObjectsBatch } from "#data/objects/updateObject.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"
import { taskCompletedProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTaskClosed, type TaskStatus } from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import { occurrenceDoneOn } from "../log/taskLog.ts"
import { completeRepeatingTask, undoOccurrence } from "./occurrences.ts"
import { setTaskStatus } from "./taskWrites.ts"

const statusProperties = [taskStatusProperty.id, taskCompletedProperty.id]

/** To the status and the time of completion that the tasks had in these records. */
const returnTo = (records: readonly ObjectRecord[]): Promise<string[]> => {
  const known = new Map(records.map(({ id, properties }) => [id, properties]))
  return updateObjectsBatch(known.keys(), (task, now) => {
    const old = statusProperties.map(property => [property, known.get(task.id)![property]])
    const properties = { ...task.properties, ...Object.fromEntries(old) }
    return { ...task, properties, lastUpdated: now }
  })
}

/** One step of the history: undoing takes back the ticks and not whatever was written before them. */
const changeStatuses = async (
  tasks: readonly ObjectRecord[],
  status: TaskStatus | null,
): Promise<void> => {
  const before: ObjectRecord[] = []
  for (const task of tasks) if (await setTaskStatus(task, status)) before.push(task)
  if (!before.length) return
  const { objects } = outlineStore.getState()
  const after = before.flatMap(({ id }) => objects.get(id) ?? [])
  pushToastTransactionEntry({
    objectId: before[0]!.id,
    undo: () => returnTo(before),
    redo: async () => (await returnTo(after)).length > 0,
  })
}

/**
 * Ticks those that are open or, when none is, unticks them all. The day is that of repeating ones,
 * each of which is a step of its own.
 */
export const toggleTasks = async (
  tasks: readonly ObjectRecord[],
  day: string = todayString(),
): Promise<void> => {
  const occurrences = tasks.map(task => occurrenceDoneOn(task, day))
  const flags = tasks.map((task, index) => isTaskClosed(task) || occurrences[index] !== null)
  const others: ObjectRecord[] = []
  for (const index of toggleTargets(flags)) {
    const [task, occurrence] = [tasks[index]!, occurrences[index]]
    if (occurrence) await undoOccurrence(task, occurrence)
    else if (isTaskClosed(task) || !(await completeRepeatingTask(task))) others.push(task)
  }
  await changeStatuses(others, flags.every(Boolean) ? null : "done")
}

/** For events, which wait for nothing. */
export const toggleTasksNow = (tasks: readonly ObjectRecord[], day?: string): void => {
  toggleTasks(tasks, day).catch(toastFailure)
}

/** The day on which the tasks in a note are seen; only a daily note has one of its own. */
export const dailyNoteDay = (object: ObjectRecord | null | undefined): string | undefined =>
  dayOfNote(object) ?? undefined
