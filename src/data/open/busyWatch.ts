/** Tells the user when a large download keeps the database from answering. */
import type { SyncStatus } from "@powersync/common"
import { diagLine } from "#shared/lib/shellMessages.ts"
import { beginFirstSync, endFirstSync, firstSyncStore, updateFirstSync } from "../sync/firstSync.ts"
import { syncDatabase, waitMetaReady } from "../sync/syncDatabase.ts"
import { largeDownloadProgress } from "../sync/syncStatusStore.ts"
import { connectOnce, reconnectOnReturn } from "./openSyncDatabase.ts"

const intervalMs = 1000
const busyAfterMs = 1000
/**
 * With fewer changes on their way it is the device that is slow, and the user can go on writing.
 */
const manyChanges = 1000

let isWatching = false
let isProbing = false
let hasSynced = false
/** Ends the message while the database counts as busy, else null. */
let stopShowing: (() => void) | null = null
let isCovering = false

export const startConnectAndBusyWatch = (): void => {
  connectOnce()
  if (isWatching) return
  isWatching = true
  reconnectOnReturn()
  waitMetaReady().then(
    () => {
      hasSynced = true
    },
    () => {},
  )
  setInterval(probe, intervalMs)
}

const probe = async (): Promise<void> => {
  const { connected, downloading } = syncDatabase.currentStatus
  if (isProbing || !connected || (hasSynced && !downloading)) return
  isProbing = true
  const timer = setTimeout(markBusy, busyAfterMs)
  // A failed query is an answer, too.
  await syncDatabase.get("SELECT 1").catch(() => {})
  clearTimeout(timer)
  isProbing = false
  markFree()
}

const markBusy = (): void => {
  if (stopShowing) return
  stopShowing = syncDatabase.registerListener({ statusChanged: showStatus })
  showStatus(syncDatabase.currentStatus)
}

const showStatus = (status: SyncStatus): void => {
  const { downloadProgress } = status
  const progress = largeDownloadProgress(status)
  if (!isCovering) {
    if (!downloadProgress || downloadProgress.totalOperations < manyChanges) return
    isCovering = true
    diagLine("db-busy", { big: progress?.total ?? 0 })
    beginFirstSync(progress ? "resync" : "busy", Date.now(), progress ?? {})
  } else if (progress && firstSyncStore.getState().reason === "busy") {
    firstSyncStore.setState({ reason: "resync" })
  }
  updateFirstSync(status)
}

const markFree = (): void => {
  stopShowing?.()
  stopShowing = null
  if (!isCovering) return
  isCovering = false
  diagLine("db-free")
  endFirstSync()
}
