/*
 * Joins five stores, on syncing, saving, uploads, the session and stuck uploads, into what the
 * topbar tells about sync. `syncStatusKind` makes one present state of them, `useHeldDisplay`
 * turns that into a steadier one, and views are made from both.
 */
import { useEffect, useState } from "react"
import { sessionExpiryStore } from "#data/account/session.ts"
import { assetUploadStore, uploadCounts } from "#data/assets/uploadState.ts"
import { type SyncStatusState, syncStatusStore } from "#data/sync/syncStatusStore.ts"
import {
  type HeldDisplay,
  holdBusyDisplay,
  lookAgainAt,
  type SyncDisplay,
  type SyncStateView,
  stateView,
  syncStatusKind,
  syncViewFromDisplay,
} from "#data/sync/syncStatusView.ts"
import { uploadStuckStore } from "#data/sync/uploadBackoff.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"

/**
 * The first render has no earlier display to hold on to, so it is compared with this one.
 */
const synced: HeldDisplay = { display: { kind: "synced", count: 0, percent: 0 }, busySince: null }

/** The icon would flicker with every word typed. */
const useHeldDisplay = ({ kind, count, percent }: SyncDisplay): SyncDisplay => {
  const [held, setHeld] = useState(() =>
    holdBusyDisplay(synced, { kind, count, percent }, Date.now()),
  )
  // `held` is a dependency, so each new hold sets its own timer. For the same reason
  // `holdBusyDisplay` must answer the same object when nothing changes, or this would run without
  // end.
  useEffect(() => {
    const follow = () =>
      setHeld(last => holdBusyDisplay(last, { kind, count, percent }, Date.now()))
    follow()
    // Null counts as 0, which lies far in the past, so no timer is set. A look due in 500 ms gets
    // one of 520 ms.
    const wait = (lookAgainAt(held) ?? 0) - Date.now()
    if (wait <= 0) return
    // Timers may be a little early.
    const timer = setTimeout(follow, wait + 20)
    return () => clearTimeout(timer)
  }, [held, kind, count, percent])
  return held.display
}

export interface CurrentSyncView {
  readonly sync: SyncStatusState
  readonly files: { readonly active: number; readonly failed: number }
  readonly display: SyncDisplay
  readonly view: SyncStateView
  /** As it is at this moment, while the icon may still stand as before. */
  readonly now: SyncStateView
}

export const useCurrentSyncView = (): CurrentSyncView => {
  const sync = useStateStore(syncStatusStore, state => state)
  const saveState = useOutlineStore(state => state.saveState)
  const files = uploadCounts(useStateStore(assetUploadStore, state => state))
  const expired = useStateStore(sessionExpiryStore, state => state.expired)
  const stuck = useStateStore(uploadStuckStore, state => state.stuck)
  const current = syncStatusKind(sync, saveState, files, expired, stuck)
  const display = useHeldDisplay(current)
  const viewOf = (shown: SyncDisplay) => {
    const { state, count, percent } = syncViewFromDisplay(shown, saveState)
    return stateView(state, count, percent)
  }
  const isSaving = saveState === "unsaved" || saveState === "saving"
  // Edits not yet saved would otherwise read as synced, as the sync state alone knows nothing to
  // do.
  const now = current.kind === "synced" && isSaving ? stateView("saving") : viewOf(current)
  return { sync, files, display, view: viewOf(display), now }
}
