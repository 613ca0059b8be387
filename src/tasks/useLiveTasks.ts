import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { isTask, liveTasks } from "#model/tasks/taskModel.ts"
import { diffMaps, type PersistentMap } from "#shared/lib/persistentMap.ts"

type Objects = PersistentMap<ObjectRecord>

const isLiveTask = (object: ObjectRecord | undefined): boolean =>
  object !== undefined && isTask(object) && isLive(object)

const concernsTasks = (before: Objects, after: Objects): boolean => {
  let concerns = false
  diffMaps(before, after, (_id, old, now) => {
    concerns ||= isLiveTask(old) || isLiveTask(now)
  })
  return concerns
}

let seen: { readonly objects: Objects; readonly tasks: readonly ObjectRecord[] } | null = null

/** The same list until a task changes: whoever writes a note changes the objects all the time. */
export const currentTasks = (objects: Objects): readonly ObjectRecord[] => {
  if (seen?.objects === objects) return seen.tasks
  const isSame = seen !== null && !concernsTasks(seen.objects, objects)
  const tasks = isSame ? seen!.tasks : liveTasks(objects.values())
  seen = { objects, tasks }
  return tasks
}

export const useLiveTasks = (): readonly ObjectRecord[] =>
  useOutlineStore(({ objects }) => currentTasks(objects))
