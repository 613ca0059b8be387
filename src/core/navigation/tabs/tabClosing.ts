import { flushSaves } from "#data/saving/saveScheduler.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import type { TabRecord } from "./tabList.ts"

/**
 * Saves first, so that no unsaved work disappears from sight with its tab. Meanwhile the tab may have
 * gone, been pinned or moved on to another place; then the user no longer means it.
 */
export const readyToClose = async (find: () => TabRecord | undefined): Promise<boolean> => {
  const asked = find()
  if (!asked || asked.pinned) return false
  await flushSaves()
  const tab = find()
  const isSame = tab?.key === asked.key && !tab.pinned
  return isSame && outlineStore.getState().saveState !== "error"
}
