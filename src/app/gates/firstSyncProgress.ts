/*
 * Reduces the sync state, the network and the time to one kind of progress, where the first check
 * that matches wins.
 */
import { type FirstSyncState, isResyncReason } from "#data/sync/firstSync.ts"
import { percentOf } from "#data/sync/syncStatusView.ts"

export type FirstSyncProgress =
  | { readonly kind: "preparing" | "applying" | "offline" }
  | {
      readonly kind: "downloading"
      readonly done: number
      readonly total: number
      readonly percent: number
    }

/** How long the first connection may take before we say that there is none. */
const connectLimitMs = 20_000

export const firstSyncProgress = (
  state: FirstSyncState,
  online: boolean,
  now: number,
): FirstSyncProgress => {
  const { reason, connected, failed, connectSince, done, total } = state
  const isResync = isResyncReason(reason)
  // Exactly 20,000 ms still counts as connecting; 20,001 ms doesn't.
  const isCutOff = !online || failed || now - connectSince > connectLimitMs
  if (!isResync && !connected && isCutOff) return { kind: "offline" }
  if (total <= 0) return { kind: "preparing" }
  if (isResync && done >= total) return { kind: "applying" }
  // `done` can exceed `total`, so 12 of 10 is given as 10 of 10.
  return { kind: "downloading", done: Math.min(done, total), total, percent: percentOf(state) }
}
