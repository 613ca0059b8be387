import { timeStampLabel } from "#model/dates/dayLabels.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import type { SaveState } from "#model/store/outlineState.ts"
import type { SyncStatusState } from "./syncStatusStore.ts"

// The button in the top bar

type SyncDisplayKind =
  | "notSaved"
  | "sessionExpired"
  | "offline"
  | "uploadStuck"
  | "uploadError"
  | "uploading"
  | "resyncing"
  | "syncing"
  | "synced"

export interface SyncDisplay {
  readonly kind: SyncDisplayKind
  /** How many rows and files wait to be uploaded; 0 where that doesn't matter. */
  readonly count: number
  readonly percent: number
}

/** The progress of a download, whose length may not be known yet. */
export const percentOf = ({ done, total }: { done: number; total: number }): number =>
  total > 0 ? Math.floor((Math.min(done, total) * 100) / total) : 0

/** The most urgent state of saving and syncing. `files` counts the uploads of files. */
export const syncStatusKind = (
  state: SyncStatusState,
  saveState: SaveState,
  files: { readonly active: number; readonly failed: number },
  expired: boolean,
  stuck: boolean,
): SyncDisplay => {
  const count = state.pendingChanges + files.active + files.failed
  const display = (kind: SyncDisplayKind, values?: Partial<SyncDisplay>): SyncDisplay => ({
    kind,
    count: 0,
    percent: 0,
    ...values,
  })
  if (saveState === "error" || saveState === "memory") return display("notSaved")
  if (expired) return display("sessionExpired", { count })
  if (!state.connected && !state.connecting) return display("offline", { count })
  if (stuck) return display("uploadStuck", { count })
  if (state.uploadError || files.failed > 0) return display("uploadError", { count })
  if (count > 0 || state.uploading) return display("uploading", { count })
  if (state.downloading && state.big) return display("resyncing", { percent: percentOf(state.big) })
  const fetching = state.connecting || (state.downloading && !state.hasSynced)
  return display(fetching ? "syncing" : "synced")
}

export interface DisplayTone {
  readonly tone: "ok" | "busy" | "idle" | "warn" | "danger"
  /** Whether the button shows text beside its icon. */
  readonly label: boolean
  /** Shown behind the icon. */
  readonly percent?: number
}

export const displayTone = ({ kind, count, percent }: SyncDisplay): DisplayTone => {
  switch (kind) {
    case "synced":
      return { tone: "ok", label: false }
    case "uploading":
    case "syncing":
      return { tone: "busy", label: false }
    case "resyncing":
      return { tone: "busy", label: false, percent }
    case "offline":
      return count > 0 ? { tone: "warn", label: true } : { tone: "idle", label: false }
    case "notSaved":
      return { tone: "danger", label: true }
    default:
      return { tone: "warn", label: true }
  }
}

/**
 * Shorter busy states aren't shown, since they are normal while somebody writes, or when another tab is
 * opened.
 */
const busyDelayMs = 2000

/** A busy state that is shown stays at least this long, so that the icon doesn't flicker. */
const busyHoldMs = 1000

export interface HeldDisplay {
  readonly display: SyncDisplay
  /** When the present busy state began, whether it is shown yet or not. */
  readonly busySince: number | null
}

/** All tabs share a line, which is cut for a moment whenever a tab is opened. */
const busyKinds: readonly SyncDisplayKind[] = ["uploading", "syncing", "resyncing", "offline"]

const isBusy = ({ kind }: SyncDisplay): boolean => busyKinds.includes(kind)

const sameHeld = (a: HeldDisplay, b: HeldDisplay): boolean =>
  a.busySince === b.busySince &&
  a.display.kind === b.display.kind &&
  a.display.count === b.display.count &&
  a.display.percent === b.display.percent

const heldNext = ({ display: shown, busySince }: HeldDisplay, next: SyncDisplay, now: number) => {
  if (isBusy(next)) {
    const since = busySince ?? now
    const isCalm = shown.kind === "synced" && now < since + busyDelayMs
    return { display: isCalm ? shown : next, busySince: since }
  }
  const isHeld = isBusy(shown) && busySince !== null && now < busySince + busyDelayMs + busyHoldMs
  return next.kind === "synced" && isHeld
    ? { display: shown, busySince }
    : { display: next, busySince: null }
}

/**
 * What the button shows next. If `lookAgainAt` is set, the answer will change by then even if
 * nothing else does.
 */
export const holdBusyDisplay = (
  held: HeldDisplay,
  display: SyncDisplay,
  now: number,
): HeldDisplay => {
  const next = heldNext(held, display, now)
  return sameHeld(held, next) ? held : next
}

export const lookAgainAt = ({ display: shown, busySince }: HeldDisplay): number | null =>
  busySince === null ? null : busySince + busyDelayMs + (isBusy(shown) ? busyHoldMs : 0)

// The panel, and the status bar of the native shells

type SyncState =
  | "synced"
  | "saving"
  | "syncing"
  | "uploading"
  | "resyncing"
  | "offline"
  | "uploadFailed"
  | "syncAbnormal"
  | "sessionExpired"
  | "saveFailed"
  | "cannotSave"

export type SyncTone = "normal" | "warn" | "danger"
export type SyncIcon = "synced" | "busy" | "upload" | "offline" | "alert" | "login" | "error"

interface StateTexts {
  readonly title: MessageKey
  readonly detail: MessageKey
  /** Used in place of the texts above while something waits to be uploaded. */
  readonly titleWithCount?: MessageKey
  readonly detailWithCount?: MessageKey
}

const syncStateTable: Readonly<
  Record<SyncState, { readonly tone: SyncTone; readonly icon: SyncIcon } & StateTexts>
> = {
  synced: {
    tone: "normal",
    icon: "synced",
    title: "syncStatus.nameSynced",
    detail: "syncStatus.detailSynced",
  },
  saving: {
    tone: "normal",
    icon: "busy",
    title: "syncStatus.nameSaving",
    detail: "syncStatus.detailSaving",
  },
  syncing: {
    tone: "normal",
    icon: "busy",
    title: "syncStatus.nameSyncing",
    detail: "syncStatus.detailSyncing",
  },
  uploading: {
    tone: "normal",
    icon: "upload",
    title: "syncStatus.nameUploading",
    titleWithCount: "syncStatus.nameUploadingCount",
    detail: "syncStatus.detailUploading",
    detailWithCount: "syncStatus.detailUploadingCount",
  },
  resyncing: {
    tone: "normal",
    icon: "busy",
    title: "syncStatus.nameResyncing",
    detail: "syncStatus.detailResyncing",
  },
  offline: {
    tone: "warn",
    icon: "offline",
    title: "syncStatus.nameOffline",
    detail: "syncStatus.detailOffline",
    detailWithCount: "syncStatus.detailOfflineCount",
  },
  uploadFailed: {
    tone: "warn",
    icon: "alert",
    title: "syncStatus.nameUploadFailed",
    detail: "syncStatus.detailUploadFailed",
    detailWithCount: "syncStatus.detailUploadFailedCount",
  },
  syncAbnormal: {
    tone: "warn",
    icon: "alert",
    title: "syncStatus.nameAbnormal",
    detail: "syncStatus.detailAbnormal",
    detailWithCount: "syncStatus.detailAbnormalCount",
  },
  sessionExpired: {
    tone: "warn",
    icon: "login",
    title: "syncStatus.nameExpired",
    detail: "syncStatus.detailExpired",
    detailWithCount: "syncStatus.detailExpiredCount",
  },
  saveFailed: {
    tone: "danger",
    icon: "error",
    title: "syncStatus.nameSaveFailed",
    detail: "syncStatus.detailSaveFailed",
  },
  cannotSave: {
    tone: "danger",
    icon: "error",
    title: "syncStatus.nameCannotSave",
    detail: "syncStatus.detailCannotSave",
  },
}

export interface SyncStateView {
  readonly state: SyncState
  readonly tone: SyncTone
  readonly icon: SyncIcon
  readonly title: string
  readonly detail: string
}

export const stateView = (state: SyncState, count = 0, percent = 0): SyncStateView => {
  const { tone, icon, ...texts } = syncStateTable[state]
  const title = (count > 0 && texts.titleWithCount) || texts.title
  const detail = (count > 0 && texts.detailWithCount) || texts.detail
  return {
    state,
    tone,
    icon,
    title: translate(title, { count, v0: percent }),
    detail: translate(detail, { count }),
  }
}

/** The state that belongs to what the button shows, with the arguments for its texts. */
export const syncViewFromDisplay = (
  { kind, count, percent }: SyncDisplay,
  saveState: SaveState,
): { readonly state: SyncState; readonly count: number; readonly percent: number } => {
  const stateOf: Record<SyncDisplayKind, SyncState> = {
    notSaved: saveState === "memory" ? "cannotSave" : "saveFailed",
    sessionExpired: "sessionExpired",
    offline: "offline",
    uploadStuck: "syncAbnormal",
    uploadError: "uploadFailed",
    uploading: "uploading",
    resyncing: "resyncing",
    syncing: "syncing",
    synced: "synced",
  }
  return { state: stateOf[kind], count, percent }
}

export const lastSyncedText = (time: number | null): string | null =>
  time === null ? null : translate("syncStatus.lastSynced", { v0: timeStampLabel(time) })

type SyncSummaryKind =
  | "saveError"
  | "notSaving"
  | "saving"
  | "offline"
  | "uploadError"
  | "pending"
  | "syncing"
  | "synced"

interface SyncSummary {
  readonly kind: SyncSummaryKind
  readonly state: SyncState
  readonly percent: number
  /** How many rows and files wait to be uploaded. */
  readonly pending: number
  readonly rejected: number
  readonly lastSyncedAt: number | null
}

export interface SyncSummaryInput
  extends Pick<
    SyncStatusState,
    | "connected"
    | "downloading"
    | "uploading"
    | "uploadError"
    | "pendingChanges"
    | "rejected"
    | "lastSyncedAt"
  > {
  readonly pendingAssets: number
  readonly saveState: SaveState
  /** Whether the device has been offline for so long that the user should know. */
  readonly offlineLong: boolean
  readonly stuck: boolean
  readonly expired: boolean
  /** Null unless a large download is running. */
  readonly resyncPercent: number | null
}

const summaryKind = (input: SyncSummaryInput, pending: number): SyncSummaryKind => {
  const { saveState } = input
  if (saveState === "error") return "saveError"
  if (saveState === "memory") return "notSaving"
  if (saveState === "unsaved" || saveState === "saving") return "saving"
  if (input.offlineLong) return "offline"
  if (input.stuck || (input.uploadError && pending > 0)) return "uploadError"
  if (pending > 0) return "pending"
  return input.uploading || input.downloading || !input.connected ? "syncing" : "synced"
}

const summaryState = (kind: SyncSummaryKind, input: SyncSummaryInput): SyncState => {
  if (kind === "saveError") return "saveFailed"
  if (kind === "notSaving") return "cannotSave"
  if (kind === "saving") return "saving"
  if (input.expired) return "sessionExpired"
  if (kind === "offline") return "offline"
  if (input.stuck) return "syncAbnormal"
  if (kind === "uploadError") return "uploadFailed"
  if (kind === "pending") return "uploading"
  if (kind === "synced") return "synced"
  return input.downloading && input.resyncPercent !== null ? "resyncing" : "syncing"
}

/** The whole status in one record, for the native shells. */
export const deriveSyncSummary = (input: SyncSummaryInput): SyncSummary => {
  const pending = input.pendingChanges + input.pendingAssets
  const kind = summaryKind(input, pending)
  const state = summaryState(kind, input)
  return {
    kind,
    state,
    percent: state === "resyncing" ? (input.resyncPercent ?? 0) : 0,
    pending,
    rejected: input.rejected,
    lastSyncedAt: input.lastSyncedAt,
  }
}

interface SyncSummaryView extends SyncStateView {
  readonly lastSynced: string | null
  readonly rejected: string | null
}

export const summaryView = (summary: SyncSummary): SyncSummaryView => ({
  ...stateView(summary.state, summary.pending, summary.percent),
  lastSynced: lastSyncedText(summary.lastSyncedAt),
  rejected:
    summary.rejected > 0
      ? translate("syncStatus.rejectedElsewhere", { count: summary.rejected })
      : null,
})
