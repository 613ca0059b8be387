/** What is going on in task blocks, for as long as the page. */
import { createStateStore } from "#model/store/stateStore.ts"

/** The block whose task gets another title, if any. */
export const taskBlockEditStore = createStateStore<{ readonly blockId: string | null }>({
  blockId: null,
})

export const enterTaskBlock = (blockId: string): void => taskBlockEditStore.setState({ blockId })

export const leaveTaskBlock = (blockId: string): void => {
  if (taskBlockEditStore.getState().blockId === blockId) {
    taskBlockEditStore.setState({ blockId: null })
  }
}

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
