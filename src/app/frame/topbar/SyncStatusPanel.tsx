/*
 * Draws the body of the sync panel from a view that the caller has already worked out. The
 * heading, its tone and the explanation come from `now`, while the saving error and the login
 * button go by `display.kind`, so the two can differ for a moment. Counts of files and of rejected
 * changes add rows of their own when they are above zero. The saving error is the one thing read
 * here straight from a store.
 */
import { ArrowRight, LogIn, TriangleAlert, Upload } from "lucide-react"
import type { ReactNode } from "react"
import { RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { retryFailedUploads } from "#data/assets/assetUploads.ts"
import type { SyncStatusState } from "#data/sync/syncStatusStore.ts"
import {
  lastSyncedText,
  type SyncDisplay,
  type SyncStateView,
  type SyncTone,
} from "#data/sync/syncStatusView.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { reloginAfterSave } from "../../session/saveBeforeLeaving.ts"

export interface CurrentSyncView {
  readonly sync: SyncStatusState
  readonly files: { readonly active: number; readonly failed: number }
  readonly display: SyncDisplay
  readonly view: SyncStateView
  /** The present state. The icon may still show an earlier one. */
  readonly now: SyncStateView
}

/**
 * A tone added to `SyncTone` without a class here is a type error.
 */
const toneClass: Readonly<Record<SyncTone, string>> = {
  normal: "text-muted-foreground",
  warn: "text-warning",
  danger: "text-danger",
}

/**
 * A count of zero yields false, which the filter drops. With 2 active and 0 failed files one text
 * is left and no separator is written; with both above zero the two are joined.
 */
const Files = ({ active, failed }: CurrentSyncView["files"]) => {
  const texts = [
    active > 0 && translate("syncStatus.filesActive", { count: active }),
    failed > 0 && translate("syncStatus.filesFailed", { count: failed }),
  ].filter(Boolean)
  // Both counts are zero, so the row goes away altogether and leaves no gap in the grid.
  if (!texts.length) return null
  return (
    <p className="flex items-center gap-2 text-compact text-muted-foreground">
      <Upload aria-hidden />
      <span>{texts.join(translate("syncStatus.separator"))}</span>
      {failed > 0 && (
        <Button size="sm" className="ms-auto" onClick={retryFailedUploads}>
          {translate("assetUpload.retry")}
        </Button>
      )}
    </p>
  )
}

interface SyncStatusPanelProps extends CurrentSyncView {
  readonly icon: ReactNode
  readonly close: () => void
}

/** Explains the state of saving and syncing, and offers what the user can do about it. */
export const SyncStatusPanel = (panel: SyncStatusPanelProps) => {
  const { sync, files, display, now, icon, close } = panel
  // Shown only together with the kind "notSaved", so an error still in the store under another
  // kind stays out of sight.
  const saveError = useOutlineStore(state => state.saveError)
  const { rejected } = sync
  return (
    <div data-sync-panel="" className="grid gap-2.5">
      <div className="flex items-center gap-2">
        <span className={toneClass[now.tone]}>{icon}</span>
        <span className="font-medium">{now.title}</span>
        <span className="ms-auto text-xs text-muted-foreground tabular-nums">
          {lastSyncedText(sync.lastSyncedAt)}
        </span>
      </div>
      <p data-sync-detail="" className="text-compact text-muted-foreground">
        {now.detail}
      </p>
      {display.kind === "notSaved" && saveError && (
        <p className="text-compact [overflow-wrap:anywhere] text-danger">{issueText(saveError)}</p>
      )}
      {display.kind === "sessionExpired" && (
        <Button
          look="primary"
          data-sync-relogin=""
          onClick={() => {
            // The panel closes at once, because saving and logging in again go on after the click
            // and nothing here waits for them.
            close()
            void reloginAfterSave()
          }}
        >
          <LogIn aria-hidden />
          {translate("sessionGuard.relogin")}
        </Button>
      )}
      <Files {...files} />
      {rejected > 0 && (
        <RouteLink
          to="/pending"
          data-sync-pending=""
          onClick={close}
          className="-mx-1.5 flex min-h-8.5 items-center gap-2 rounded-md bg-muted px-2.5 py-1.5 text-compact hover:bg-accent touch:min-h-11"
        >
          <TriangleAlert aria-hidden className="text-warning" />
          {translate("syncStatus.rejected", { count: rejected })}
          <span className="ms-auto flex flex-none items-center gap-1 font-medium">
            {translate("syncStatus.toPending")}
            <ArrowRight aria-hidden className="size-3.5" />
          </span>
        </RouteLink>
      )}
    </div>
  )
}
