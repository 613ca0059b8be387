/*
 * Covers the page with a card while notes are downloaded, and chooses its content by a single
 * progress value. `FirstSyncScreen` works that value out from the sync state, the browser's
 * connection and the clock. It then shows `OfflineBody`, which offers to retry or sign out, or
 * `DownloadBody`, which passes the value on to `Progress`. The clock is read only while rendering,
 * so a change that comes from time alone needs another render to appear.
 */
import { LoaderCircle } from "lucide-react"
import { type ReactNode, useSyncExternalStore } from "react"
import { reconnectSync } from "#data/open/openSyncDatabase.ts"
import { isBrowserOnline, onBrowserNetwork } from "#data/sync/browserOnline.ts"
import {
  type FirstSyncProgress,
  type FirstSyncReason,
  type FirstSyncState,
  firstSyncProgress,
} from "#data/sync/firstSync.ts"
import { percentOf } from "#data/sync/syncStatusView.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { ProgressBar } from "#shared/controls/Placeholders.tsx"
import { reloadPage } from "../session/saveBeforeLeaving.ts"
import { signOutAndReload } from "../session/signOut.ts"
import { BlockingOverlay } from "./BlockingOverlay.tsx"
import { GateCard } from "./GateCard.tsx"

/** Work without a known length. */
const Working = ({ children }: { children: ReactNode }) => (
  <p role="status" className="flex items-center gap-2.5 text-muted-foreground">
    <LoaderCircle aria-hidden className="flex-none animate-spin" />
    {children}
  </p>
)

/**
 * As a full `Record`, this makes the type check fail when a reason has no title.
 */
const titles: Record<FirstSyncReason, MessageKey> = {
  newDevice: "firstSync.titleNewDevice",
  otherUser: "firstSync.titleOtherUser",
  upgrade: "firstSync.titleUpgrade",
  resync: "firstSync.titleResync",
  busy: "firstSync.titleBusy",
}

/**
 * Reasons without an entry get the general hint. `DownloadBody` also takes an entry as the sign
 * for the other waiting text, so adding one changes both: `resync` waits with
 * `firstSync.preparingBusy`, `upgrade` with `firstSync.preparing`.
 */
const ownHints: { readonly [Reason in FirstSyncReason]?: MessageKey } = {
  resync: "firstSync.hintResync",
  busy: "firstSync.hintBusy",
}

/**
 * The last function is the value for rendering on a server, where there is no browser to ask.
 */
const useBrowserOnline = (): boolean =>
  useSyncExternalStore(onlineChanges, isBrowserOnline, () => true)

/**
 * Stands outside the hook so that it stays the same function. React would end and renew the
 * subscription after every render if it got a new one each time. `tell` carries no value; React
 * then asks `isBrowserOnline` itself.
 */
const onlineChanges = (tell: () => void) => {
  const ends = [onBrowserNetwork("online", tell), onBrowserNetwork("offline", tell)]
  return () => {
    for (const end of ends) end()
  }
}

/** If signing out fails, the page at least starts again. */
const logOutFromFirstSync = (): void => void signOutAndReload().catch(reloadPage)

/**
 * Both bodies use this id for their title and the overlay is labelled by it. It stays unique
 * because only one body is mounted at a time.
 */
const titleId = "first-sync-title"

/**
 * Takes the sync state instead of the progress, since the `offline` kind carries no numbers. The
 * bar shows how far the download had come, and is left out while the total is still 0.
 */
const OfflineBody = ({ state }: { state: FirstSyncState }) => (
  <GateCard
    title={translate("access.offlineTitle")}
    titleId={titleId}
    hint={translate("firstSync.offlineHint")}
    actions={
      <>
        <Button look="primary" size="lg" onClick={() => void reconnectSync()}>
          {translate("access.retry")}
        </Button>
        <Button look="quiet" size="lg" onClick={logOutFromFirstSync}>
          {translate("access.logout")}
        </Button>
      </>
    }
  >
    {state.total > 0 && (
      <div className="mt-6.5">
        <ProgressBar percent={percentOf(state)} label={translate("firstSync.progressLabel")} />
      </div>
    )}
  </GateCard>
)

const Progress = ({ progress, busy }: { progress: FirstSyncProgress; busy: boolean }) => {
  // Only `downloading` has numbers to show. This early return also lets TypeScript know below that
  // `done`, `total` and `percent` exist.
  if (progress.kind !== "downloading") {
    const waiting = busy ? "firstSync.preparingBusy" : "firstSync.preparing"
    return (
      <Working>{translate(progress.kind === "applying" ? "firstSync.applying" : waiting)}</Working>
    )
  }
  const { done, total, percent } = progress
  return (
    <>
      <ProgressBar percent={percent} label={translate("firstSync.progressLabel")} />
      <p className="mt-2 flex justify-between text-muted-foreground tabular-nums">
        <span>{translate("firstSync.progress", { v0: done, v1: total })}</span>
        <span>{percent}%</span>
      </p>
    </>
  )
}

const DownloadBody = ({
  reason,
  progress,
}: {
  reason: FirstSyncReason
  progress: FirstSyncProgress
}) => (
  <GateCard
    title={translate(titles[reason])}
    titleId={titleId}
    hint={translate(ownHints[reason] ?? "firstSync.hint")}
  >
    <div className="mt-6.5">
      <Progress progress={progress} busy={ownHints[reason] !== undefined} />
    </div>
    <footer className="mt-6.5 flex items-center justify-between gap-4 text-xs text-muted-foreground">
      {translate("firstSync.closeHint")}
      <Button look="quiet" size="sm" className="-mr-2.5" onClick={logOutFromFirstSync}>
        {translate("access.logout")}
      </Button>
    </footer>
  </GateCard>
)

/** Covers the application while the device downloads its notes, and shows the progress. */
export const FirstSyncScreen = ({ state, fading }: { state: FirstSyncState; fading: boolean }) => {
  // Subscribes on its own, so that the card changes as soon as the network comes or goes, even if
  // the parent doesn't render.
  const online = useBrowserOnline()
  const progress = firstSyncProgress(state, online, Date.now())
  // `DownloadBody` can't find a title without a reason, so `state.reason` must be set.
  // `FirstSyncOverlay` keeps to this by rendering nothing when there is none.
  return (
    <BlockingOverlay fading={fading} aria-labelledby={titleId} data-first-sync={progress.kind}>
      {progress.kind === "offline" ? (
        <OfflineBody state={state} />
      ) : (
        <DownloadBody reason={state.reason!} progress={progress} />
      )}
    </BlockingOverlay>
  )
}
