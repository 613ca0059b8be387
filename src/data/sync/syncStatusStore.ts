import type { SyncStatus } from "@powersync/common"
import { setLastHeard } from "#model/blocks/treeEditing.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"
import { checkDamage, pendingChangeCount, syncDatabase, watchTable } from "./syncDatabase.ts"

export interface SyncStatusState {
  readonly connected: boolean
  /**
   * Also true before the first connection of the page, which shouldn't look as if it were offline.
   */
  readonly connecting: boolean
  readonly downloading: boolean
  readonly uploading: boolean
  readonly uploadError: boolean
  readonly hasSynced: boolean
  /** In epoch milliseconds. */
  readonly lastSyncedAt: number | null
  readonly pendingChanges: number
  /** How many refused changes the user hasn't dealt with yet. */
  readonly rejected: number
  /** The progress of a download that is large enough to show. */
  readonly big: { readonly done: number; readonly total: number } | null
}

export const syncStatusStore = createStateStore<SyncStatusState>({
  connected: false,
  connecting: true,
  downloading: false,
  uploading: false,
  uploadError: false,
  hasSynced: false,
  lastSyncedAt: null,
  pendingChanges: 0,
  rejected: 0,
  big: null,
})

/** Downloads with at least this many operations count as large. */
export const largeDownload = 5000

/** Null unless a large download is running. */
export const largeDownloadProgress = ({
  downloadProgress,
}: Pick<SyncStatus, "downloadProgress">) => {
  if (!downloadProgress || downloadProgress.totalOperations < largeDownload) return null
  const { downloadedOperations: done, totalOperations: total } = downloadProgress
  return { done: Math.min(done, total), total }
}

let everConnected = false
let wasUploading = false
/**
 * The sync client keeps an error until the next upload succeeds. An error from before the
 * connection was made isn't shown, since the upload is now tried again.
 */
let isErrorOld = false

/**
 * The sync client's errors when somebody closes the tab that was uploading for all tabs, or through which it
 * used the database. Another one goes on after some seconds.
 */
const tabClosed = /^(?:Tab|Remote peer) closed|on closed remote$/

const isTabClosed = (error: Error | undefined) =>
  error !== undefined && tabClosed.test(error.message)

export const applySyncStatus = (
  status: Pick<
    SyncStatus,
    | "connected"
    | "connecting"
    | "downloading"
    | "uploading"
    | "downloadError"
    | "uploadError"
    | "hasSynced"
    | "lastSyncedAt"
    | "downloadProgress"
  >,
): void => {
  const { connected, downloading, uploading } = status
  everConnected ||= connected
  if (!connected || !isBrowserOnline()) isErrorOld = true
  else if (wasUploading && !uploading) isErrorOld = false
  wasUploading = uploading
  // An upload fails at once when the connection breaks, while the sync client notices it later.
  // Being offline isn't enough by itself, as a server on the same machine needs no network.
  const isCut = !isBrowserOnline() && Boolean(status.uploadError)
  syncStatusStore.setState({
    connected: connected && !isCut,
    // Offline the sync client keeps trying as well, which shouldn't show as connecting.
    connecting: isBrowserOnline() && !status.downloadError && (status.connecting || !everConnected),
    downloading,
    uploading,
    uploadError: Boolean(status.uploadError) && !isErrorOld && !isTabClosed(status.uploadError),
    hasSynced: status.hasSynced ?? false,
    lastSyncedAt: status.lastSyncedAt?.getTime() ?? null,
    big: largeDownloadProgress(status),
  })
}

/** If counting fails, the last number stays. */
const refreshPending = async () => {
  try {
    syncStatusStore.setState({ pendingChanges: await pendingChangeCount() })
  } catch {}
}

const refreshRejected = async () => {
  try {
    const { rejected } = await syncDatabase.get<{ rejected: number }>(
      "SELECT count(*) AS rejected FROM rejected_changes WHERE resolved_at IS NULL",
    )
    syncStatusStore.setState({ rejected })
  } catch {}
}

let streamLimitReported = false

/**
 * The sync service refuses a device that follows too many notes. That is an error of the
 * application, so it is reported.
 */
const checkStreamLimit = ({ downloadError, syncStreams }: SyncStatus) => {
  if (streamLimitReported || !downloadError?.message.includes("PSYNC_S2305")) return
  streamLimitReported = true
  reporter.reportError(downloadError, { streams: syncStreams?.length ?? 0 })
}

let started = false

/** Keeps the status up to date for the rest of the page's life. */
export const startSyncStatus = (): void => {
  if (started) return
  started = true
  setLastHeard(() => {
    const { connected, lastSyncedAt } = syncStatusStore.getState()
    return connected ? null : lastSyncedAt
  })
  const applyCurrent = () => applySyncStatus(syncDatabase.currentStatus)
  applyCurrent()
  syncDatabase.registerListener({
    statusChanged: status => {
      applySyncStatus(status)
      checkStreamLimit(status)
      // Sync runs in a worker, so the page only hears of its errors here. The server also reports its own
      // errors in this way, which say nothing about this device.
      const { downloadError } = status
      if (downloadError?.message.startsWith("powersync_control")) checkDamage(downloadError)
      void refreshPending()
    },
  })
  onBrowserNetwork("online", applyCurrent)
  onBrowserNetwork("offline", applyCurrent)
  watchTable("rejected_changes", refreshRejected)
  setInterval(refreshPending, 3000)
  void refreshPending()
  void refreshRejected()
}
