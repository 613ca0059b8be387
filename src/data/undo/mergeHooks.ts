/**
 * What the screens do when two notes are merged. A workspace is the open tabs and the address.
 */
export interface MergeHooks<Workspace = unknown> {
  captureWorkspace(): Workspace
  remapWorkspace(sourceId: string, targetId: string): void
  restoreWorkspace(shown: Workspace, left: Workspace): void
  /** Called with the titles of tags below the merged one that couldn't be renamed with it. */
  tagChildrenLeft(titles: readonly string[]): void
}

let given: MergeHooks | null = null

/** Start-up calls this once. */
export const setMergeHooks = <Workspace>(hooks: MergeHooks<Workspace>): void => {
  given = hooks
}

export const mergeHooks = (): MergeHooks => {
  if (!given) throw new Error("setMergeHooks has to be called before notes are merged")
  return given
}
