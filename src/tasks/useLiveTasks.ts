import { classIds } from "#model/objects/builtinClasses.ts"
import { cacheLast, liveOfClass, type Objects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"

const listOf = cacheLast((tasks: Objects): readonly ObjectRecord[] => [...tasks.values()])

/** All tasks that aren't in the trash. The list stays the same value until a task changes. */
export const currentTasks = (objects: Objects): readonly ObjectRecord[] =>
  listOf(liveOfClass(objects, classIds.task))

export const useLiveTasks = (): readonly ObjectRecord[] =>
  useOutlineStore(({ objects }) => currentTasks(objects))
