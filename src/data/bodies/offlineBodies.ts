import { createStateStore } from "#model/store/stateStore.ts"
import { createdHere } from "../saving/creations.ts"
import { unconfirmedNotes } from "../schema/transactionMarks.ts"
import { isBrowserOnline, onBrowserNetwork } from "../sync/browserOnline.ts"
import { syncDatabase, watchTable } from "../sync/syncDatabase.ts"
import { syncStatusStore } from "../sync/syncStatusStore.ts"
import { rereadMarks } from "./bodyLoading.ts"
import { followedStreams } from "./bodyStream.ts"

interface OfflineState {
  readonly offline: boolean
  /** The notes whose text is on this device; null while that is unknown. */
  readonly cached: ReadonlySet<string> | null
}

export const offlineStore = createStateStore<OfflineState>({ offline: false, cached: null })

/**
 * Whether the note can't be shown until the connection is back. Notes that were made here are never
 * meant, though `cached` lists them a little late.
 */
export const isUncachedWhileOffline = ({ offline, cached }: OfflineState, id: string): boolean =>
  offline && cached !== null && !cached.has(id) && !createdHere.has(id)

const isOffline = () => {
  const { connected, connecting } = syncStatusStore.getState()
  return !isBrowserOnline() || (!connected && !connecting)
}

/** Notes with blocks, notes that were made here, and notes that are known to be empty. */
const cachedBodyIds = async (): Promise<ReadonlySet<string>> => {
  // Lines that were written here in a note whose text hasn't arrived don't make it whole.
  const awaited = JSON.stringify([...rereadMarks.getState().ids])
  const rows = await syncDatabase.getAll<{ id: string }>(
    `SELECT DISTINCT object_id AS id FROM blocks
    WHERE object_id NOT IN (SELECT value FROM json_each(?))
    UNION ${unconfirmedNotes}`,
    [awaited],
  )
  const synced = followedStreams(syncDatabase.currentStatus.syncStreams).filter(
    ({ hasSynced }) => hasSynced,
  )
  return new Set([...rows, ...synced].map(({ id }) => id))
}

const refreshCachedBodies = async (): Promise<void> => {
  if (!offlineStore.getState().offline) return
  const cached = await cachedBodyIds()
  if (offlineStore.getState().offline) offlineStore.setState({ cached })
}

/** Shorter interruptions don't count as offline. */
const offlineDelayMs = 3000

let timer: ReturnType<typeof setTimeout> | undefined
let stopWatching = () => {}

const goOffline = () => {
  timer = undefined
  offlineStore.setState({ offline: true })
  const refresh = () => refreshCachedBodies().catch(() => {})
  const stops = ["blocks", "objects"].map(table => watchTable(table, refresh, 2000))
  stops.push(rereadMarks.subscribe(refresh))
  stopWatching = () => {
    for (const stop of stops) stop()
  }
  void refresh()
}

const goOnline = () => {
  clearTimeout(timer)
  timer = undefined
  stopWatching()
  stopWatching = () => {}
  offlineStore.setState({ offline: false, cached: null })
}

const update = () => {
  const { offline } = offlineStore.getState()
  // While offline, attempts to connect change nothing, or notices would come and go with each.
  if (!isOffline() && (!offline || syncStatusStore.getState().connected)) return goOnline()
  if (offline || timer !== undefined) return
  timer = setTimeout(goOffline, isBrowserOnline() ? offlineDelayMs : 0)
}

let watching = false

/** Keeps `offlineStore` up to date for the rest of the page. */
export const watchOffline = (): void => {
  if (watching) return
  watching = true
  syncStatusStore.subscribe(update)
  onBrowserNetwork("online", () => {
    goOnline()
    update()
  })
  onBrowserNetwork("offline", update)
  update()
}
