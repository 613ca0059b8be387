/** What the checkboxes of tasks do, alone or for several at once. */
import { dayOfNote } from "#core/navigation/notes/journalDays.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTaskClosed } from "#model/tasks/taskModel.ts"
import { toggleTargets } from "#model/tasks/taskSections.ts"
import { hasRepeatRule, occurrenceDoneOn } from "../log/taskLog.ts"
import { completeRepeatingTask, undoOccurrence } from "./occurrences.ts"
import { setTaskStatus } from "./taskWrites.ts"

const toggleTaskDone = async (task: ObjectRecord): Promise<void> => {
  if (isTaskClosed(task)) await setTaskStatus(task, null)
  else if (hasRepeatRule(task)) await completeRepeatingTask(task)
  else await setTaskStatus(task, "done")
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
