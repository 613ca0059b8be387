/** Random actions on tasks, by the same functions that lists and checkboxes use. */

import { textToContent } from "#model/content/contentText.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { taskDateProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTask } from "#model/tasks/taskModel.ts"
import { pause } from "#shared/lib/pause.ts"
import { notesOf, short } from "./noteActions.ts"
import type { User } from "./user.ts"
import { dispatch, placeOf, type UserAction } from "./writingActions.ts"

/** Writes a line that becomes a task when the caret leaves it. */
const writeTask: UserAction = async user => {
  const place = placeOf(user)
  if (!place) return
  const { data, random } = user
  // The id is chosen here because both the inserted block and the caret below need it.
  const id = crypto.randomUUID()
  const isWritten = user.write("writes a task", word => {
    const blocks = [{ id, kind: "task" as const, content: textToContent(`Call ${word}`) }]
    return dispatch(user, { type: "insertAfter", afterId: place.id, blocks }, place.pane)
  })
  // Without a written line there is no block to put the caret in.
  if (!isWritten) return
  data.setEditing({ id, pane: place.pane, caret: "end" })
  // The caret stays for 0 to 99 ms, so other work can run while the line is still being edited.
  await pause(random.below(100))
  data.setEditing(null)
}

/**
 * Does nothing if the user has no tasks. Otherwise it prefers tasks with a repeat rule, but can
 * also hand a plain one to `work`.
 */
const withTask = async (
  user: User,
  what: string,
  work: (task: ObjectRecord) => Promise<unknown>,
) => {
  const tasks = notesOf(user).filter(isTask)
  if (!tasks.length) return
  const repeating = tasks.filter(user.data.hasRepeatRule)
  // With 2 repeating tasks among 10, a repeating one is picked with probability 0.7 + 0.3 × 0.2 =
  // 0.76.
  const isAgain = repeating.length > 0 && user.random.next() < 0.7
  const task = user.random.pick(isAgain ? repeating : tasks)
  // Reported before the work starts, so the action is on record even if the work throws.
  user.lives.report(`${user.name} ${what} ${short(task.id)}`)
  await work(task)
}

const tick: UserAction = user => withTask(user, "ticks", task => user.data.toggleTasks([task]))

const skip: UserAction = user =>
  withTask(user, "skips", task => user.data.completeRepeatingTask(task, true))

const repeat: UserAction = user =>
  withTask(user, "repeats", task => {
    const { data, random } = user
    const rule = {
      unit: random.pick(["day", "week", "month"] as const),
      every: 1 + random.below(2),
      basis: random.pick(["calendar", "completion"] as const),
    }
    // About one time in five null is passed instead of the rule.
    return data.setTaskRepeat(task, random.next() < 0.8 ? rule : null, todayString())
  })

const plan: UserAction = user =>
  withTask(user, "plans", task => {
    // From two days ago to two days ahead, so past days occur too.
    const day = addDays(todayString(), user.random.below(5) - 2)
    return user.data.setTaskProperties(task, { [taskDateProperty.id]: day })
  })

/**
 * The only export: an action missing here can't be run from outside.
 */
export const taskActions: readonly (readonly [UserAction, number])[] = [
  [writeTask, 5],
  [tick, 5],
  [skip, 1],
  [repeat, 3],
  [plan, 2],
]
