import { type RefObject, useMemo } from "react"
import { classIds } from "#model/objects/builtinClasses.ts"
import { cacheLast, liveOfClass, type Objects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { TaskLogEntry } from "#model/tasks/taskModel.ts"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { useTaskLog } from "./taskLog.ts"

const listOf = cacheLast((tasks: Objects): readonly ObjectRecord[] => [...tasks.values()])

/** All tasks that aren't in the trash. The list stays the same value until a task changes. */
export const currentTasks = (objects: Objects): readonly ObjectRecord[] =>
  listOf(liveOfClass(objects, classIds.task))

export const useLiveTasks = (): readonly ObjectRecord[] =>
  useOutlineStore(({ objects }) => currentTasks(objects))

interface TasksWithLog {
  readonly tasks: readonly ObjectRecord[]
  readonly log: readonly TaskLogEntry[]
}

/** The tasks by which a list sorts and groups its rows. A row shows its task as it is now. */
export const useSteadyTasks = (
  tasks: readonly ObjectRecord[],
  place: string,
  list: RefObject<Element | null>,
): TasksWithLog => {
  const log = useTaskLog()
  const now = useMemo(() => ({ tasks, log }), [tasks, log])
  const pressed = useSteadyRows<TasksWithLog>(now, place, list)
  return useMemo(() => {
    if (!pressed.size) return now
    const others = log.filter(({ taskId }) => !pressed.has(taskId))
    const own = [...pressed].map(([id, then]) => then.log.filter(({ taskId }) => taskId === id))
    return {
      tasks: tasks.map(
        task => pressed.get(task.id)?.tasks.find(({ id }) => id === task.id) ?? task,
      ),
      log: [...others, ...own.flat()],
    }
  }, [now, pressed])
}
