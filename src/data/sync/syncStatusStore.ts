import type { SyncStatus } from "@powersync/common"
import { setLastHeard } from "#model/blocks/treeEditing.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { isBrowserOnline, onBrowserNetwork } from "./browserOnline.ts"
import { pendingChangeCount, syncDatabase, watchTable } from "./syncDatabase.ts"

export interface SyncStatusState {
  readonly connected: boolean
  /** Also before the first connection of the page: that is no reason to call it offline. */
  readonly connecting: boolean
  readonly downloading: boolean
  readonly uploading: boolean
  readonly uploadError: boolean
  readonly hasSynced: boolean
  /** Epoch milliseconds. */
  readonly lastSyncedAt: number | null
  readonly pendingChanges: number
  /** Changes that the server refused and nobody has dealt with yet. */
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

/** Operations from which on a download counts as large. */
export const largeDownload = 5000

/** Null while nothing large is on its way. */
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
 * The sync client keeps an error until an upload succeeds. One from before the connection is no
 * failure to tell of: the next try comes with it.
 */
let isErrorOld = false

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
  // The client takes some time to see that the line is gone, and an upload sees it at once. What the
  // browser says isn't enough: a server on this machine needs no network.
  const isCut = !isBrowserOnline() && Boolean(status.uploadError)
  syncStatusStore.setState({
    connected: connected && !isCut,
    // The client tries again and again, also where the browser knows that there is no network.
    connecting: isBrowserOnline() && !status.downloadError && (status.connecting || !everConnected),
    downloading,
    uploading,
    uploadError: Boolean(status.uploadError) && !isErrorOld,
    hasSynced: status.hasSynced ?? false,
    lastSyncedAt: status.lastSyncedAt?.getTime() ?? null,
    big: largeDownloadProgress(status),
  })
}

/** A count that fails leaves the last one standing. */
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

/** The service refuses a device that follows too many note bodies; that is a fault of ours. */
const checkStreamLimit = ({ downloadError, syncStreams }: SyncStatus) => {
  if (streamLimitReported || !downloadError?.message.includes("PSYNC_S2305")) return
  streamLimitReported = true
  reporter.reportError(downloadError, { streams: syncStreams?.length ?? 0 })
}

let started = false

/** Follows the sync client for the rest of the page. */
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
