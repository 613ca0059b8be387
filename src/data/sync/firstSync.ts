import type { SyncStatus } from "@powersync/common"
import { createStateStore } from "#model/store/stateStore.ts"
import { type ReportTimer, reporter } from "#shared/lib/reporter.ts"
import { databaseLoss, syncDatabase } from "./syncDatabase.ts"
import { percentOf } from "./syncStatusView.ts"

export type FirstSyncReason = "newDevice" | "otherUser" | "upgrade" | "resync" | "busy"

/** The state of the overlay that covers the application while a device downloads its notes. */
export interface FirstSyncState {
  readonly reason: FirstSyncReason | null
  /** In epoch milliseconds, like all times here. */
  readonly startedAt: number | null
  readonly endedAt: number | null
  readonly connectSince: number
  readonly connected: boolean
  readonly connecting: boolean
  readonly failed: boolean
  /** The number of operations downloaded so far, and of all of them. */
  readonly done: number
  readonly total: number
  /**
   * Operations that earlier connections have downloaded; the sync client starts counting anew on
   * each.
   */
  readonly kept: number
}

const initialState: FirstSyncState = {
  reason: null,
  startedAt: null,
  endedAt: null,
  connectSince: 0,
  connected: false,
  connecting: true,
  failed: false,
  done: 0,
  total: 0,
  kept: 0,
}

export const firstSyncStore = createStateStore<FirstSyncState>(initialState)

let timer: ReportTimer | null = null
/** Whether a connection was attempted. Until then "not connecting" is no failure. */
let attempted = false

/** Why a database without a space has to be filled. */
export const firstSyncReason = (
  meta: ReadonlyMap<string, string>,
  userId: string,
  schemaVersion: number,
): FirstSyncReason => {
  const version = meta.get("schema_version")
  if (version !== undefined && version !== String(schemaVersion)) return "upgrade"
  const owner = meta.get("user_id")
  return owner && owner !== userId ? "otherUser" : "newDevice"
}

export const beginFirstSync = (
  reason: FirstSyncReason,
  now = Date.now(),
  extra: Partial<Pick<FirstSyncState, "done" | "total" | "kept">> = {},
): void => {
  firstSyncStore.setState({ ...initialState, reason, startedAt: now, connectSince: now, ...extra })
  attempted = false
  timer?.end()
  timer = reporter.startTimer(`first sync (${reason})`, "sync.first")
}

type ConnectionStatus = Pick<
  SyncStatus,
  "connected" | "connecting" | "downloadError" | "downloadProgress"
>

type DownloadCount = Pick<
  NonNullable<SyncStatus["downloadProgress"]>,
  "downloadedOperations" | "totalOperations"
>

const countDownloaded = (
  { done, total, kept }: FirstSyncState,
  { downloadedOperations, totalOperations }: DownloadCount,
) => {
  const isNextDownload = totalOperations < total
  const isNextConnection = kept + downloadedOperations < done
  const before = isNextDownload ? 0 : isNextConnection ? done : kept
  return {
    kept: before,
    done: Math.min(totalOperations, before + downloadedOperations),
    total: totalOperations,
  }
}

export const updateFirstSync = (status: ConnectionStatus): void => {
  const { connected, connecting, downloadError, downloadProgress } = status
  attempted ||= connected || connecting || Boolean(downloadError)
  if (!attempted) return
  firstSyncStore.setState(before => ({
    connected,
    connecting,
    failed:
      !connected && (before.failed || Boolean(downloadError) || (before.connecting && !connecting)),
    ...(downloadProgress && countDownloaded(before, downloadProgress)),
  }))
}

const lookForLossMs = 1000

const hasServiceWorker = async (): Promise<boolean> =>
  Boolean(await globalThis.navigator?.serviceWorker?.getRegistration())

/**
 * Shows the progress of the download, and begins anew if the browser deletes the database or the service
 * worker meanwhile: to the sync client, that is a lost connection. Returns a function that ends this.
 */
export const showFirstSync = (): (() => void) => {
  const stopListening = syncDatabase.registerListener({ statusChanged: updateFirstSync })
  // Only what was there before counts as deleted later.
  void databaseLoss()
  const hadWorker = hasServiceWorker()
  // When the site's storage is lost, Firefox keeps a service worker without its script. The sync client can't
  // load its parts through that, and only a page that opens after its removal is free of it.
  const hasLostWorker = async () => (await hadWorker) && !(await hasServiceWorker())
  // The download fails before the file is gone, and the sync client may say nothing after that.
  const timer = setInterval(async () => {
    if (!firstSyncStore.getState().failed) return
    if (!(await databaseLoss()) && !(await hasLostWorker())) return
    clearInterval(timer)
    location.reload()
  }, lookForLossMs)
  return () => {
    clearInterval(timer)
    stopListening()
  }
}

export const reconnectFirstSync = (now = Date.now()): void => {
  attempted = false
  firstSyncStore.setState({ failed: false, connecting: true, connectSince: now })
}

export const endFirstSync = (now = Date.now()): void => {
  firstSyncStore.setState({ endedAt: now })
  timer?.end()
  timer = null
}

/** A short sync shows no overlay; one that is shown stays long enough to be read. */
const overlay = { after: 500, atLeastUntil: 1500, fade: 300 }

export const firstSyncOverlayPhase = (
  { startedAt, endedAt }: Pick<FirstSyncState, "startedAt" | "endedAt">,
  now: number,
): "none" | "shown" | "fading" => {
  if (startedAt === null) return "none"
  const shownAt = startedAt + overlay.after
  if (now < shownAt || (endedAt !== null && endedAt < shownAt)) return "none"
  if (endedAt === null) return "shown"
  const fadesAt = Math.max(endedAt, startedAt + overlay.atLeastUntil)
  if (now < fadesAt) return "shown"
  return now < fadesAt + overlay.fade ? "fading" : "none"
}

/**
 * Whether the database exists and only catches up: the overlay then speaks of the download, not of
 * the connection.
 */
const isResyncReason = (reason: FirstSyncReason | null): boolean =>
  reason === "resync" || reason === "busy"

export type FirstSyncProgress =
  | { readonly kind: "preparing" | "applying" | "offline" }
  | {
      readonly kind: "downloading"
      readonly done: number
      readonly total: number
      readonly percent: number
    }

/** After this time without a first connection the overlay says that there is none. */
const connectLimitMs = 20_000

export const firstSyncProgress = (
  state: FirstSyncState,
  online: boolean,
  now: number,
): FirstSyncProgress => {
  const { reason, connected, failed, connectSince, done, total } = state
  const isResync = isResyncReason(reason)
  const isCutOff = !online || failed || now - connectSince > connectLimitMs
  if (!isResync && !connected && isCutOff) return { kind: "offline" }
  if (total <= 0) return { kind: "preparing" }
  if (isResync && done >= total) return { kind: "applying" }
  return { kind: "downloading", done: Math.min(done, total), total, percent: percentOf(state) }
}
