/** What the checkboxes of tasks do, alone or for several at once. */
import { pushLocalTransactionEntry } from "#data/history/transactionEntries.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { taskCompletedProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTaskClosed, type TaskStatus } from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import { hasRepeatRule, lastOfSeries, occurrenceDoneOn } from "../log/taskLog.ts"
import { completeRepeatingTask, undoOccurrence } from "./occurrences.ts"
import { returnTo, setTaskStatus } from "./taskWrites.ts"

const statusProperties = [taskStatusProperty.id, taskCompletedProperty.id]

/**
 * One step of the history: undoing takes back the ticks and not whatever was written before them. Like
 * them it is there at once, and doesn't wait for the database.
 */
const changeStatuses = async (
  tasks: readonly ObjectRecord[],
  status: TaskStatus | null,
): Promise<void> => {
  const [first] = tasks
  if (!first) return
  const writes = tasks.map(task => setTaskStatus(task, status))
  const { objects } = outlineStore.getState()
  const changed = tasks.flatMap(({ id }) => objects.get(id) ?? [])
  pushLocalTransactionEntry(
    first.id,
    undone => void returnTo(undone ? tasks : changed, statusProperties),
  )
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
