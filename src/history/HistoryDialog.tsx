/*
 * Shows the versions of one note next to a preview of the selected one, and restores a version
 * after a confirmation. The dialog store's object id decides whether the dialog is open and for
 * which note. The browser loads the points and the conflicts, derives the selected point from the
 * user's choice or a default, and has a hook fetch the snapshot for that point's time. Preview and
 * restore bar both work from that snapshot. Before a restore is requested, editing ends, and
 * afterwards the result is recorded as a version step.
 */
import { LoaderCircle } from "lucide-react"
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from "react"
import { closeHistoryDialog, historyDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText, toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { HistoryConflicts } from "./HistoryConflicts.tsx"
import { HistorySnapshotPreview, PastBlockLine } from "./HistorySnapshotPreview.tsx"
import {
  loadConflicts,
  loadHistoryPoints,
  loadHistorySnapshot,
  restoreHistoryPoint,
} from "./historyRequests.ts"
import {
  formatHistoryTime,
  goneBlocks,
  type HistoryConflict,
  type HistorySnapshot,
  historyPointLabel,
} from "./historySnapshot.ts"
import { addVersionStep } from "./versionSteps.ts"

const Loading = () => <SkeletonLines label={translate("history.loading")} className="p-2" />

const Hint = ({ children }: { readonly children: ReactNode }) => (
  <p className="p-2 text-muted-foreground">{children}</p>
)

interface PointButtonProps {
  readonly index: number
  readonly point: HistoryPoint
  readonly isSelected: boolean
  readonly onSelect: () => void
}

/** An entry in the list of versions. The first one is the present. */
const PointButton = ({ index, point, isSelected, onSelect }: PointButtonProps) => {
  const time = formatHistoryTime(point.at)
  const label = historyPointLabel(point)
  // The present swaps its lines: entry 0 reads "now" above "time · label", while later entries
  // have the time above the label. The index also goes into a data attribute, by which an entry
  // can be found in the document.
  return (
    <button
      type="button"
      data-history-point={index}
      aria-current={isSelected}
      onClick={onSelect}
      className={classNames(
        "w-full rounded-row px-2.5 py-1.5 text-start -outline-offset-2 touch:min-h-11",
        isSelected ? "bg-accent text-accent-foreground shadow-selected" : "hover:bg-accent/60",
      )}
    >
      <span className="block text-compact font-medium tabular-nums">
        {index === 0 ? translate("history.now") : time}
      </span>
      <span
        className={classNames(
          "block text-xs tabular-nums",
          isSelected ? "text-accent-foreground/85" : "text-muted-foreground",
        )}
      >
        {index === 0 ? `${time} · ${label}` : label}
      </span>
    </button>
  )
}

interface BrowserProps {
  readonly objectId: string
  /** Called before the note's text changes. */
  readonly onWrite: () => void
}

interface GoneLinesProps {
  readonly objectId: string
  readonly snapshot: HistorySnapshot
}

/**
 * Lists the lines that a restore removes. Some may have been moved here from another note, which
 * would then lose them.
 */
const GoneLines = ({ objectId, snapshot }: GoneLinesProps) => {
  // Subscribing to the trees keeps the list right if the note changes while the confirmation is
  // open.
  const trees = useOutlineStore(state => state.trees)
  const gone = useMemo(
    () => goneBlocks(snapshot.blocks, { trees }, objectId),
    [snapshot, trees, objectId],
  )
  // With nothing to lose, the confirmation consists of its question and buttons alone.
  if (!gone.length) return null
  return (
    <div data-history-gone="" className="w-full">
      <p>{translate("history.gone", { count: gone.length })}</p>
      <div className="mt-1 max-h-32 overflow-y-auto text-muted-foreground">
        {gone.slice(0, mostGoneLines).map(({ id, content, kind }) => (
          <PastBlockLine key={id} content={content} kind={kind} />
        ))}
        {gone.length > mostGoneLines && "…"}
      </div>
    </div>
  )
}

/**
 * Limits the rendered lines, not the count. With 250 lines gone, the heading says 250, and 100
 * lines follow with "…" after them.
 */
const mostGoneLines = 100

interface RestoreBarProps extends BrowserProps {
  readonly point: HistoryPoint
  /** Null while it is loading. */
  readonly snapshot: HistorySnapshot | null
}

/** Its key is the point, so that a confirmation always belongs to the shown version. */
const RestoreBar = ({ objectId, point, snapshot, onWrite }: RestoreBarProps) => {
  // The step goes from "offer" to "confirm" and then to "restoring". Cancelling leads back to
  // "offer", and so does the end of a restore, whether it worked or not.
  const [step, setStep] = useState<"offer" | "confirm" | "restoring">("offer")
  const restore = async () => {
    // Disables both buttons, so that a second click can't start another restore while this one
    // runs.
    setStep("restoring")
    // Has to come before the request: a text that still holds the caret wouldn't take over the
    // restored content.
    onWrite()
    try {
      const restored = await restoreHistoryPoint(objectId, point.at)
      const time = formatHistoryTime(point.at)
      // Needs the result of the request, so a failed restore leaves no step behind and goes
      // straight to the toast.
      addVersionStep(objectId, translate("history.restored", { v0: time }), restored)
      if (restored.titleKept) showToast(translate("history.titleKept"))
      // The user may have closed the dialog or opened it for another note during the request.
      // Closing without this check would shut that other note's dialog.
      if (historyDialogStore.getState().objectId === objectId) closeHistoryDialog()
    } catch (error) {
      toastFailure(error)
    }
    // Also runs after a failure, where the dialog stays open and the version can be tried again.
    setStep("offer")
  }
  const isRestoring = step === "restoring"
  return (
    <footer className="sticky -bottom-5 flex flex-wrap items-center justify-end gap-2 bg-popover pt-3 max-sm:pb-5">
      {step !== "offer" && snapshot && <GoneLines objectId={objectId} snapshot={snapshot} />}
      <p
        className={classNames(
          "me-auto min-w-40 flex-1 text-compact text-muted-foreground",
          step !== "offer" && "max-sm:basis-full",
        )}
      >
        {translate(step === "offer" ? "history.legend" : "history.confirm")}
      </p>
      {step === "offer" ? (
        <Button look="primary" data-history-restore="" onClick={() => setStep("confirm")}>
          {translate("history.restore")}
        </Button>
      ) : (
        <>
          {/* Replaces the pressed button, and takes over its focus. */}
          <Button autoFocus disabled={isRestoring} onClick={() => setStep("offer")}>
            {translate("history.cancel")}
          </Button>
          <Button
            look="primary"
            data-history-restore-confirm=""
            disabled={isRestoring}
            onClick={() => void restore()}
          >
            {isRestoring && <LoaderCircle aria-hidden className="animate-spin" />}
            {translate("history.restore")}
          </Button>
        </>
      )}
    </footer>
  )
}

/** The snapshot, or the reason why it can't be loaded. */
type LoadedSnapshot = HistorySnapshot | string

/**
 * Returns null both when there is no point to load and while one is loading. A failure isn't
 * thrown but comes back as a text to show, so callers tell the two results apart by typeof.
 */
const useSnapshot = (objectId: string, at: string | null): LoadedSnapshot | null => {
  // The time is stored along with the result, so that a result can be matched to the point it was
  // loaded for.
  const [loaded, setLoaded] = useState<{ at: string; snapshot: LoadedSnapshot } | null>(null)
  useEffect(() => {
    if (at === null) return
    // Belongs to this run of the effect. Once another point is selected or the component goes
    // away, the cleanup clears it and a late answer is dropped instead of replacing the newer one.
    let isWanted = true
    loadHistorySnapshot(objectId, at).then(
      snapshot => isWanted && setLoaded({ at, snapshot }),
      error => isWanted && setLoaded({ at, snapshot: issueText(toIssue(error)) }),
    )
    return () => {
      isWanted = false
    }
  }, [objectId, at])
  // After a switch from point A to point B, the first render still holds A's result, because the
  // effect runs only after rendering. Comparing the times gives null then, so A's content never
  // appears under B.
  return loaded !== null && loaded.at === at ? loaded.snapshot : null
}

const HistoryBrowser = ({ objectId, onWrite }: BrowserProps) => {
  // Null means loading, "failed" leads to the alert with a retry button, and an empty array to the
  // text for a note without versions.
  const [points, setPoints] = useState<readonly HistoryPoint[] | "failed" | null>(null)
  const [conflicts, setConflicts] = useState<readonly HistoryConflict[]>([])
  // Null until the user picks an entry. It is kept apart from the default selection because only a
  // real choice may scroll.
  const [chosen, setChosen] = useState<number | null>(null)
  // Passes a failure on to its caller. It is also handed to the conflict list, which can refresh
  // itself through it without reloading the points.
  const reloadConflicts = useCallback(
    async () => setConflicts(await loadConflicts(objectId)),
    [objectId],
  )
  const load = useCallback(() => {
    // On a retry this replaces the alert with the loading lines.
    setPoints(null)
    loadHistoryPoints(objectId).then(setPoints, () => setPoints("failed"))
    // Conflicts load independently of the points. If they fail, the versions can still be used, so
    // the error is dropped and the conflicts stay as they were.
    reloadConflicts().catch(() => {})
  }, [objectId, reloadConflicts])
  // React would treat a return value of this function as a cleanup, so it must go on returning
  // nothing.
  useEffect(load, [load])

  // Loading and failure both count as an empty list here. The cast is needed because Array.isArray
  // doesn't narrow a readonly array in the union.
  const list = Array.isArray(points) ? (points as readonly HistoryPoint[]) : []
  // The first entry is the present, so the newest version stands behind it.
  const selected = chosen ?? Math.min(1, list.length - 1)
  // The present has no snapshot to load, so index 0 gives null. By default, two or more entries
  // select index 1, a single entry gives min(1, 0) = 0, and an empty list gives -1; the last two
  // end up as null as well.
  const point = selected > 0 ? (list[selected] ?? null) : null
  const snapshot = useSnapshot(objectId, point?.at ?? null)
  const v0 = historyRetentionDays
  const preview = useRef<HTMLDivElement>(null)
  // On a phone the preview is below the list. The dialog opens at its top, where conflicts stand.
  useEffect(() => {
    // Waits for the snapshot, since there is nothing to scroll to before. A reason for a failed
    // load counts too, so on a phone the user gets to see it.
    if (snapshot && chosen !== null) preview.current?.scrollIntoView({ block: "start" })
  }, [snapshot, chosen])
  // The data-history-none marker also steers the layout: it hides the list and preview that follow
  // it, and lets the dialog shrink to its content. Renaming it means changing those class names
  // too.
  return (
    <div className="flex flex-col sm:h-full">
      {conflicts.length > 0 && (
        <HistoryConflicts
          objectId={objectId}
          conflicts={conflicts}
          reload={reloadConflicts}
          onWrite={onWrite}
        />
      )}
      {points !== null && list.length === 0 && (
        <div data-history-none="">
          {points === "failed" ? (
            <InlineAlert
              kind="error"
              action={
                <Button size="sm" onClick={load}>
                  {translate("common.retry")}
                </Button>
              }
            >
              {translate("history.errorUnavailable")}
            </InlineAlert>
          ) : (
            <p className="text-muted-foreground">{translate("history.empty", { v0 })}</p>
          )}
        </div>
      )}
      <div className="flex min-h-0 flex-1 gap-4 max-sm:flex-col [[data-history-none]~&]:hidden">
        <ol
          aria-label={translate("history.points")}
          className="w-56 flex-none space-y-0.5 overflow-y-auto max-sm:max-h-40 max-sm:w-full"
        >
          {points === null && (
            <li>
              <Loading />
            </li>
          )}
          {list.map((entry, index) => (
            <li key={`${entry.at} ${index}`}>
              <PointButton
                index={index}
                point={entry}
                isSelected={index === selected}
                onSelect={() => setChosen(index)}
              />
            </li>
          ))}
        </ol>
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          <div
            ref={preview}
            className="min-h-0 flex-1 rounded-lg bg-muted/50 px-4 py-3 empty:hidden sm:overflow-y-auto"
          >
            {!point && list.length > 0 && (
              <Hint>{translate(list.length > 1 ? "history.pick" : "history.onlyNow", { v0 })}</Hint>
            )}
            {point && !snapshot && <Loading />}
            {typeof snapshot === "string" && <Hint>{snapshot}</Hint>}
            {snapshot && typeof snapshot !== "string" && (
              <HistorySnapshotPreview objectId={objectId} snapshot={snapshot} />
            )}
          </div>
          {point && typeof snapshot !== "string" && (
            <RestoreBar
              key={point.at}
              objectId={objectId}
              point={point}
              snapshot={snapshot}
              onWrite={onWrite}
            />
          )}
        </div>
      </div>
    </div>
  )
}

/** The earlier versions of a note, which can be viewed and restored. */
export const HistoryDialog = () => {
  const objectId = useStateStore(historyDialogStore, state => state.objectId)
  // Closing goes through the store, which then sets the id to null and removes the content. The id
  // is also the browser's key, so another note starts without the previous one's points, choice or
  // conflicts.
  return (
    <Dialog open={objectId !== null} onOpenChange={isOpen => !isOpen && closeHistoryDialog()}>
      {objectId !== null && (
        <DialogContent
          data-history-dialog=""
          title={translate("history.title")}
          width="xl"
          className="h-[calc((100%-var(--keyboard,0px))*0.85)] max-h-[760px]! max-w-224! has-data-history-none:h-auto"
        >
          <HistoryBrowser
            key={objectId}
            objectId={objectId}
            // A text with the caret doesn't take over changes.
            onWrite={() => setEditing(null)}
          />
        </DialogContent>
      )}
    </Dialog>
  )
}
