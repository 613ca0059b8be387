import { savingOf } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { importsSettled, isImporting } from "../assets/importFiles.ts"
import { flushCollapseQueue } from "../sync/collapseSync.ts"
import { pendingChangeCount } from "../sync/syncDatabase.ts"
import { pendingCreations } from "./creations.ts"
import { flushSaves, hasUnsavedWork } from "./saveScheduler.ts"

export interface SaveResult {
  /** Everything that the user did is in the database of this device. */
  readonly saved: boolean
  /** The number of changes that the server doesn't have yet. */
  readonly pendingUploads: number
}

/** Saves everything before the page is closed or reloaded. */
export const saveNow = async (): Promise<SaveResult> => {
  await importsSettled()
  await flushSaves()
  if (hasUnsavedWork()) {
    await Promise.allSettled(pendingCreations.values())
    await flushSaves()
  }
  // If this fails, the changes stay in the queue of this device.
  await flushCollapseQueue().catch(() => {})
  const pendingUploads = await pendingChangeCount()
  const saveState = savingOf(outlineStore.getState())
  const failed = saveState === "error" || saveState === "memory"
  return { saved: !isImporting() && !hasUnsavedWork() && !failed, pendingUploads }
}

/** Saves everything, and waits up to `longestMs` until it is uploaded. Returns whether it is. */
export const sendEdits = async (longestMs: number): Promise<boolean> => {
  const until = Date.now() + longestMs
  const { saved, pendingUploads } = await saveNow()
  let pending = pendingUploads
  while (pending > 0 && Date.now() < until) {
    await pause(100)
    pending = await pendingChangeCount()
  }
  return saved && pending === 0
}
