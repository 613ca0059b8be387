import { createStateStore } from "#model/store/stateStore.ts"

/**
 * The drafts without a task, each with the object that has its title. Null for a
 * text that can't be a title.
 */
type Conflicts = ReadonlyMap<string, string | null>

export const taskConflictStore = createStateStore<{ readonly conflicts: Conflicts }>({
  conflicts: new Map(),
})

/** Sets or, without an object, removes the conflict of a draft. */
export const setTaskConflict = (blockId: string, objectId?: string | null): void => {
  const { conflicts } = taskConflictStore.getState()
  if (objectId === undefined && !conflicts.has(blockId)) return
  const next = new Map(conflicts)
  if (objectId === undefined) next.delete(blockId)
  else next.set(blockId, objectId)
  taskConflictStore.setState({ conflicts: next })
}
