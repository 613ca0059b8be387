/** Reports the state of saving and syncing to the native shell, and writes to the shell's log. */
import type { SyncStatus } from "@powersync/common"
import { isSessionExpired } from "#data/account/session.ts"
import { pendingAssetCount } from "#data/assets/uploadList.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { pendingChangeCount, syncDatabase } from "#data/sync/syncDatabase.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import { deriveSyncSummary, percentOf, summaryView } from "#data/sync/syncStatusView.ts"
import { uploadStuckStore } from "#data/sync/uploadBackoff.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { pause } from "#shared/lib/pause.ts"
import { reportText } from "#shared/lib/reporter.ts"
import { diagLine, postToShell } from "#shared/lib/shellMessages.ts"

// The summary

const summaryPauseMs = 1000
/** Shorter interruptions aren't reported as offline. */
const awayMs = 8000

/**
 * Shared by successive calls of isOfflineLong. It holds the time of the first call that found the
 * connection gone, not the moment it broke.
 */
let awaySince: number | null = null

/**
 * A browser without a network counts at once, a lost connection only after the delay. If the loss
 * is first seen at 10000, the answer turns true at 18000, and a single connected call in between
 * starts the count anew.
 */
const isOfflineLong = (connected: boolean, now: number): boolean => {
  awaySince = connected ? null : (awaySince ?? now)
  return !isBrowserOnline() || (awaySince !== null && now - awaySince >= awayMs)
}

const syncSummary = async () => {
  // A failed count becomes null and gives way to the number in the status store, so it doesn't end
  // the endless loop of tellSyncSummary.
  const counted = await pendingChangeCount().catch(() => null)
  const status = syncStatusStore.getState()
  const summary = deriveSyncSummary({
    ...status,
    pendingChanges: counted ?? status.pendingChanges,
    pendingAssets: pendingAssetCount(),
    saveState: outlineStore.getState().saveState,
    offlineLong: isOfflineLong(status.connected, Date.now()),
    stuck: uploadStuckStore.getState().stuck,
    expired: isSessionExpired(),
    resyncPercent: status.big && percentOf(status.big),
  })
  const { kind, pending, rejected, lastSyncedAt } = summary
  return { kind, pending, rejected, lastSyncedAt, view: summaryView(summary) }
}

/**
 * Never resolves, so a caller mustn't wait for it. The pause begins after a round is done, so
 * rounds don't overlap.
 */
export const tellSyncSummary = async (): Promise<never> => {
  let told = ""
  for (;;) {
    const summary = await syncSummary()
    // Each round builds a new object, so only the text can show whether anything changed. The
    // first round is posted in any case.
    const text = JSON.stringify(summary)
    if (text !== told) postToShell({ type: "sync", summary })
    told = text
    await pause(summaryPauseMs)
  }
}

// The log

const logPauseMs = 5000

const logSync = async (reason: "tick" | "change" | "visibility" | "start"): Promise<void> => {
  // The connection flags are taken before the count is awaited, visibility and network state after
  // it.
  const status: SyncStatus = syncDatabase.currentStatus
  const { connected, connecting, downloading, uploading, downloadProgress } = status
  // Here -1 marks a failed count, to tell it from zero pending changes.
  const pending = await pendingChangeCount().catch(() => -1)
  diagLine("sync", {
    reason,
    connected,
    connecting,
    downloading,
    uploading,
    hasSynced: status.hasSynced,
    lastSyncedAt: status.lastSyncedAt?.getTime(),
    pending,
    done: downloadProgress?.downloadedOperations,
    total: downloadProgress?.totalOperations,
    downloadError: reportText(status.downloadError),
    uploadError: reportText(status.uploadError),
    visible: document.visibilityState,
    online: isBrowserOnline(),
  })
}

/**
 * The timer and the listeners are never removed, so a second call would write every line twice.
 */
export const logSyncStatus = (): void => {
  setInterval(() => void logSync("tick"), logPauseMs)
  syncDatabase.registerListener({ statusChanged: () => void logSync("change") })
  document.addEventListener("visibilitychange", () => void logSync("visibility"))
  void logSync("start")
}
