import { createStateStore } from "#model/store/stateStore.ts"

/** Drafts whose title is taken, by the object that has it; null for what can be no title. */
type Conflicts = ReadonlyMap<string, string | null>

export const taskConflictStore = createStateStore<{ readonly conflicts: Conflicts }>({
  conflicts: new Map(),
})

/** Without an object the conflict is over. */
export const setTaskConflict = (blockId: string, objectId?: string | null): void => {
  const { conflicts } = taskConflictStore.getState()
  if (objectId === undefined && !conflicts.has(blockId)) return
  const next = new Map(conflicts)
  if (objectId === undefined) next.delete(blockId)
  else next.set(blockId, objectId)
  taskConflictStore.setState({ conflicts: next })
}
