/** What the checkboxes of tasks do, alone or for several at once. */
import { dayOfNote } from "#core/navigation/notes/journalDays.ts"
import { pushToastTransactionEntry } from "#data/history/transactionEntries.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTaskClosed, type TaskStatus, taskStatusOf } from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import { hasRepeatRule, occurrenceDoneOn } from "../log/taskLog.ts"
import { completeRepeatingTask, undoOccurrence } from "./occurrences.ts"
import { setTaskStatus } from "./taskWrites.ts"

/** A step of the history, so that undoing takes back the tick and not whatever was written before it. */
const changeStatus = async (task: ObjectRecord, status: TaskStatus | null): Promise<void> => {
  const before = taskStatusOf(task)
  if (!(await setTaskStatus(task, status))) return
  pushToastTransactionEntry({
    objectId: task.id,
    undo: () => setTaskStatus(task, before),
    redo: () => setTaskStatus(task, status),
  })
}

const toggleTaskDone = async (task: ObjectRecord): Promise<void> => {
  if (isTaskClosed(task)) await changeStatus(task, null)
  else if (hasRepeatRule(task)) await completeRepeatingTask(task)
  else await changeStatus(task, "done")
}

/** Ticks those that are open or, when none is, unticks them all. The day is that of repeating ones. */
export const toggleTasks = async (
  tasks: readonly ObjectRecord[],
  day: string = todayString(),
): Promise<void> => {
  const occurrences = tasks.map(task => occurrenceDoneOn(task, day))
  const flags = tasks.map((task, index) => isTaskClosed(task) || occurrences[index] !== null)
  for (const index of toggleTargets(flags)) {
    const [task, occurrence] = [tasks[index]!, occurrences[index]]
    await (occurrence ? undoOccurrence(task, occurrence) : toggleTaskDone(task))
  }
}

/** For events, which wait for nothing. */
export const toggleTasksNow = (tasks: readonly ObjectRecord[], day?: string): void => {
  toggleTasks(tasks, day).catch(toastFailure)
}

/** The day on which the tasks in a note are seen; only a daily note has one of its own. */
export const dailyNoteDay = (object: ObjectRecord | null | undefined): string | undefined =>
  dayOfNote(object) ?? undefined
