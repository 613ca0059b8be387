/*
 * Lists the changes that were rejected and lets the user open the note concerned, copy the text,
 * export everything or discard entries. The list is loaded against the current objects, and loaded
 * again when these change or when the watcher reports something. Discarding removes rows at once
 * and only then asks for the deletion, so a failure has to bring the list back from storage.
 * Discarding everything asks for a confirmation first, while a single row goes straight away.
 */
import { CircleCheck } from "lucide-react"
import { useCallback, useEffect, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { formatInTimeZone } from "#model/dates/dayLabels.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { issueText, toastFailure } from "#model/errors/issueText.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { downloadTextFile } from "#shared/lib/downloads.ts"
import {
  discardRejectedChanges,
  loadRejectedChanges,
  type RejectedChangeView,
  rejectedReasonIssue,
  watchRejectedChanges,
} from "./rejectedChanges.ts"

/**
 * The language is read at each call, so the text follows it only when the row renders again.
 */
const timeText = (at: number): string =>
  formatInTimeZone(
    at,
    { month: "numeric", day: "numeric", hour: "2-digit", minute: "2-digit" },
    currentLanguage(),
  )

const exportChanges = (changes: readonly RejectedChangeView[]): void => {
  // Exports the raw change instead of the texts shown on the page, with the time as an ISO string
  // in place of the number.
  const entries = changes.map(({ at, reason, raw }) => ({
    at: new Date(at).toISOString(),
    reason,
    change: raw,
  }))
  const text = JSON.stringify(entries, null, 2)
  downloadTextFile(`morvi-os-pending-${todayString()}.json`, text, "application/json")
}

interface RejectedChangeRowProps {
  readonly change: RejectedChangeView
  readonly onDiscard: () => void
}

const RejectedChangeRow = ({ change, onDiscard }: RejectedChangeRowProps) => {
  const { at, what, reason, texts, objectId } = change
  // An empty result hides both the text box and the copy button. The box cuts the text off after
  // three lines, but copying takes all of it.
  const text = texts.join("\n")
  return (
    <li data-pending-item="" className="grid grid-cols-1 gap-2 py-4">
      <div>
        <p className="flex items-baseline gap-3">
          <span className="min-w-0 flex-1 font-medium [overflow-wrap:anywhere]">
            {issueText(what)}
          </span>
          <time
            dateTime={new Date(at).toISOString()}
            className="flex-none text-xs text-muted-foreground tabular-nums"
          >
            {timeText(at)}
          </time>
        </p>
        <p className="text-muted-foreground">{issueText(rejectedReasonIssue(reason))}</p>
      </div>
      {text && (
        <div className="rounded-md bg-muted px-3 py-2">
          <p className="line-clamp-3 whitespace-pre-wrap [overflow-wrap:anywhere]">{text}</p>
        </div>
      )}
      <div className="flex flex-wrap gap-1.5">
        {objectId && (
          <Button size="sm" onClick={() => navigateToObject(objectId)}>
            {translate("pending.open")}
          </Button>
        )}
        {text && (
          <Button size="sm" onClick={() => void copyText(text, translate("common.copied"))}>
            {translate("pending.copy")}
          </Button>
        )}
        <Button size="sm" look="quiet" onClick={onDiscard}>
          {translate("pending.discard")}
        </Button>
      </div>
    </li>
  )
}

export const PendingPage = () => {
  useLanguage()
  const objects = useOutlineStore(state => state.objects)
  // Null until the first load succeeds. This keeps the message for an empty list from flashing up
  // while nothing is known yet.
  const [changes, setChanges] = useState<readonly RejectedChangeView[] | null>(null)
  const [isAsking, setAsking] = useState(false)
  // Unlike the load in the effect below, this one passes a failure on. It serves to restore the
  // list after a discard that didn't work.
  const reload = useCallback(async () => setChanges(await loadRejectedChanges(objects)), [objects])
  useEffect(() => {
    // Cleared by the cleanup, so that a load begun with older objects, or before the page was
    // left, can't overwrite the list.
    let isShown = true
    const load = async () => {
      // A failed load turns into null and leaves the list as it was, so rows don't vanish because
      // of one bad read.
      const loaded = await loadRejectedChanges(objects).catch(() => null)
      if (isShown && loaded) setChanges(loaded)
    }
    void load()
    // The watcher calls the same function as the first load, so it is bound to these objects too.
    // When they change, the cleanup stops it and the effect sets up a new one.
    const stop = watchRejectedChanges(load)
    return () => {
      isShown = false
      stop()
    }
  }, [objects])

  const discard = (discarded: readonly RejectedChangeView[]) => {
    // The ids are collected once, for the filter as well as the request, so both cover the same
    // entries. Confirming with three rows listed passes three ids, and a change that arrives later
    // stays.
    const ids = new Set(discarded.map(({ id }) => id))
    // Filters the latest list and not the one from this render, so entries loaded in the meantime
    // are kept.
    setChanges(list => (list ?? []).filter(({ id }) => !ids.has(id)))
    // The rows are already gone from the page at this point. If the deletion fails, the user gets
    // a toast, and the reload brings back what is still stored.
    discardRejectedChanges([...ids]).catch(error => {
      toastFailure(error)
      return reload()
    })
  }
  const list = changes ?? []
  // The message for an empty list checks the loaded value itself, because the fallback list is
  // also empty during loading. Export and discard buttons appear only when there is something to
  // act on.
  return (
    <div data-pending-page="" className="text-sm">
      <header className="flex flex-wrap items-start gap-x-2 gap-y-3">
        <div className="min-w-0 flex-1 max-sm:basis-full">
          <h1 className="page-title">{translate("pending.title")}</h1>
          {list.length > 0 && <p className="page-intro">{translate("pending.description")}</p>}
        </div>
        {list.length > 0 && (
          <>
            <Button size="sm" className="sm:mt-2" onClick={() => exportChanges(list)}>
              {translate("pending.exportAll")}
            </Button>
            <Button
              size="sm"
              look="quiet"
              className="-me-2.5 text-destructive sm:mt-2"
              onClick={() => setAsking(true)}
            >
              {translate("pending.discardAll")}
            </Button>
          </>
        )}
      </header>
      {changes?.length === 0 && (
        <EmptyState icon={CircleCheck} className="mt-3">
          {translate("pending.empty")}
        </EmptyState>
      )}
      {list.length > 0 && (
        <ul className="mt-3 divide-y divide-border">
          {list.map(change => (
            <RejectedChangeRow
              key={change.id}
              change={change}
              onDiscard={() => discard([change])}
            />
          ))}
        </ul>
      )}
      <AlertDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate("pending.confirmTitle", { count: list.length })}
        description={translate("pending.confirmDescription")}
      >
        <AlertDialogCancel>{translate("pending.cancel")}</AlertDialogCancel>
        <AlertDialogAction look="destructive" onClick={() => discard(list)}>
          {translate("pending.discardAll")}
        </AlertDialogAction>
      </AlertDialog>
    </div>
  )
}
