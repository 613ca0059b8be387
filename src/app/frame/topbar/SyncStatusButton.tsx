/*
 * Condenses the state of sync, saving, file uploads, session and stuck uploads into one button
 * with a popover for the details. The status first passes through a hold that keeps short busy
 * spells off the button. The popover gets both this calmer view and the present one, so it can
 * tell what is happening right now. Icons and colours are looked up in tables.
 */
import { CircleAlert, CloudOff, LoaderCircle, LogIn, TriangleAlert } from "lucide-react"
import { type ReactNode, useEffect, useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { sessionExpiryStore } from "#data/account/session.ts"
import { assetUploadStore, uploadCounts } from "#data/assets/uploadState.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import {
  type DisplayTone,
  displayTone,
  type HeldDisplay,
  holdBusyDisplay,
  lookAgainAt,
  type SyncDisplay,
  type SyncIcon,
  stateView,
  syncStatusKind,
  syncViewFromDisplay,
} from "#data/sync/syncStatusView.ts"
import { uploadStuckStore } from "#data/sync/uploadBackoff.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import type { CurrentSyncView } from "./SyncStatusPanel.tsx"

/**
 * The starting point of the hold: nothing pending and no busy spell begun. A status that is busy
 * at the first render is thus treated as one that has just begun.
 */
const synced: HeldDisplay = { display: { kind: "synced", count: 0, percent: 0 }, busySince: null }

/** Short states aren't shown, or the icon would flicker while the user types. */
const useHeldDisplay = ({ kind, count, percent }: SyncDisplay): SyncDisplay => {
  const [held, setHeld] = useState(() =>
    holdBusyDisplay(synced, { kind, count, percent }, Date.now()),
  )
  // Depends on the single values, as the status object may be a new one in each render. The held
  // state is a dependency too, so holdBusyDisplay must return the same object when nothing
  // changes, or the effect would run without end.
  useEffect(() => {
    const follow = () =>
      setHeld(last => holdBusyDisplay(last, { kind, count, percent }, Date.now()))
    follow()
    // Without a time to look again this is far below zero and no timer starts. If that time is 800
    // ms away, the timer runs after 820 ms, and a changed state then starts the effect anew.
    const wait = (lookAgainAt(held) ?? 0) - Date.now()
    if (wait <= 0) return
    // Timers may run a little early.
    const timer = setTimeout(follow, wait + 20)
    // A newer status cancels the pending look, which would otherwise apply outdated values.
    return () => clearTimeout(timer)
  }, [held, kind, count, percent])
  return held.display
}

const useCurrentSyncView = (): CurrentSyncView => {
  const sync = useStateStore(syncStatusStore, state => state)
  const saveState = useOutlineStore(state => state.saveState)
  // Counted outside the selector, so that the selector returns the store's own state and not a new
  // object at each call.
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
  // Saving that sync doesn't yet report is told here: with the kind "synced" and the save state
  // "unsaved", the present view says saving, while the button keeps to the held display.
  const now = current.kind === "synced" && isSaving ? stateView("saving") : viewOf(current)
  return { sync, files, display, view: viewOf(display), now }
}

/** Only turns after two seconds, since saving takes place again and again while the user types. */
const spinner = <LoaderCircle aria-hidden className="animate-spin [animation-delay:2s]" />

/**
 * The record type demands an icon for every name, so a new SyncIcon without an entry fails to
 * compile.
 */
const icons: Readonly<Record<SyncIcon, ReactNode>> = {
  busy: spinner,
  upload: spinner,
  offline: <CloudOff aria-hidden />,
  alert: <TriangleAlert aria-hidden />,
  login: <LogIn aria-hidden />,
  error: <CircleAlert aria-hidden />,
  // A small dot, since nothing needs attention.
  synced: (
    <span aria-hidden className="grid size-4 flex-none place-items-center">
      <span className="size-1.5 rounded-full bg-health-good" />
    </span>
  ),
}

/**
 * Loaded on demand; the static import above takes only a type from that module and adds no code.
 */
const SyncStatusPanel = lazyComponentKeepLoaded(
  async () => (await import("./SyncStatusPanel.tsx")).SyncStatusPanel,
)

const toneClass: Readonly<Record<DisplayTone["tone"], string>> = {
  ok: "text-health-good",
  busy: "text-info",
  idle: "text-muted-foreground",
  warn: "text-warning",
  danger: "text-danger",
}

export const SyncStatusButton = () => {
  const [isOpen, setOpen] = useState(false)
  const current = useCurrentSyncView()
  const { display, view, sync } = current
  // The button is named either by its visible text or by aria-label, not by both. A percentage of
  // 0 is still shown, as only undefined hides it.
  const { tone, label: hasLabel, percent } = displayTone(display)
  // Offline with 3 changes waiting gives the text with that number. With none waiting, the title
  // of the view is used.
  const isWaiting = display.kind === "offline" && display.count > 0
  const text = isWaiting
    ? translate("syncStatus.offlinePending", { count: display.count })
    : view.title
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {/* The tooltip is there even without a text: otherwise the button would be replaced, and
          lose the focus, when its label appears. */}
      <HintTooltip label={hasLabel ? "" : text}>
        <PopoverTrigger
          data-sync-status={display.kind}
          aria-label={hasLabel ? undefined : text}
          className={classNames(
            "relative inline-flex h-7.5 min-w-7.5 flex-none items-center justify-center gap-1.5 rounded-md text-xs font-medium whitespace-nowrap transition-colors hover:bg-accent aria-expanded:bg-accent touch:h-11 touch:min-w-11",
            (hasLabel || percent !== undefined) && "px-2",
            toneClass[tone],
          )}
        >
          {icons[view.icon]}
          {/* There is room only for the number beside the icon. */}
          {isWaiting && <span className="sr-only">{view.title}</span>}
          {hasLabel && <span className="truncate max-md:max-w-24">{text}</span>}
          {percent !== undefined && <span className="tabular-nums">{percent}%</span>}
          {sync.rejected > 0 && (
            <span className="absolute end-1.5 top-1.5 size-1.5 rounded-full bg-danger touch:end-3 touch:top-3" />
          )}
        </PopoverTrigger>
      </HintTooltip>
      <PopoverContent label={view.title} align="end" className="w-80">
        <SyncStatusPanel {...current} icon={icons[current.now.icon]} close={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}
