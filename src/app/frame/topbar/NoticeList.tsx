/*
 * Lists notices and decides for each what a click can do: download an export, open the settings,
 * go to an object, or nothing. The list keeps one clock for all its rows, so an export loses its
 * download button after it expires even if nothing else changes. Rows that lead somewhere close
 * the list first, whereas a download leaves it open.
 */
import { useEffect, useState } from "react"
import { openHistoryDialog, openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import type { Notice } from "#data/sync/notices.ts"
import { incompleteExport } from "#exchange/serverTerms.ts"
import {
  downloadLibraryExport,
  exportJobsStore,
  isExportDownloadable,
} from "#exports/exportJobs.ts"
import { timeStampLabel } from "#model/dates/dayLabels.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate, translateAny } from "#model/i18n/translate.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { classNames } from "#shared/lib/classNames.ts"

/**
 * Counted from the start of the given order, so the order of the items decides which ones are left
 * out.
 */
const mostShown = 50

interface NoticeItemProps {
  readonly notice: Notice
  readonly isFresh: boolean
  /** The present time, as exports expire while the list is open. */
  readonly now: number
  readonly close: () => void
}

const NoticeItem = ({ notice, isFresh, now, close }: NoticeItemProps) => {
  const { code, params, at, objectId, importKey, exportId } = notice
  // Stays undefined for a notice without an export, and also when the job is no longer in the
  // store. Both count as not downloadable.
  const job = useStateStore(exportJobsStore, ({ jobs }) => jobs.find(({ id }) => id === exportId))
  const isDownloadable = job !== undefined && isExportDownloadable(job, now)
  // The object may be gone by the time the notice is read. The row then has no target and is drawn
  // as plain text.
  const isThere = useOutlineStore(({ objects }) => Boolean(objectId && objects.has(objectId)))
  // An import wins over an object if a notice names both. Null means that there is nothing to
  // open.
  const open = importKey
    ? () => openSettingsDialog("data")
    : isThere && objectId
      ? () => {
          navigateToObject(objectId)
          // The history shows the other version.
          if (code === "notices.conflict") openHistoryDialog(objectId)
        }
      : null
  // Used only for notices with the code "exports.ready". Such a notice whose job is missing or
  // expired reads as expired, and one whose job ended with the incomplete error says so instead of
  // plainly ready.
  const exportCode = !isDownloadable
    ? "exports.expiredShort"
    : job.error === incompleteExport
      ? "exports.readyIncomplete"
      : code
  const content = (
    <>
      <span
        className={classNames(
          "mt-[7px] size-1.5 flex-none rounded-full",
          isFresh && "bg-indicator",
        )}
      />
      <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">
        {translateAny(code === "exports.ready" ? exportCode : code, params)}
      </span>
      <time
        dateTime={new Date(at).toISOString()}
        className="flex-none text-xs leading-5 text-muted-foreground tabular-nums"
      >
        {timeStampLabel(at)}
      </time>
    </>
  )
  const rowClass = "flex w-full items-start gap-2 rounded-row px-2 py-1.5 text-start text-compact"
  // Comes before the check for a target, so a downloadable export never becomes a clickable row.
  // The row is a div because HTML doesn't allow a button inside another.
  if (exportId && isDownloadable) {
    return (
      <div className={classNames(rowClass, "flex-wrap")}>
        {content}
        <Button
          size="sm"
          className="ms-3.5"
          onClick={() => void downloadLibraryExport(exportId).catch(toastFailure)}
        >
          {translate("exports.download")}
        </Button>
      </div>
    )
  }
  if (!open) return <div className={rowClass}>{content}</div>
  return (
    <button
      type="button"
      className={classNames(rowClass, "-outline-offset-2 hover:bg-accent touch:min-h-11")}
      onClick={() => {
        close()
        open()
      }}
    >
      {content}
    </button>
  )
}

interface NoticeListProps {
  readonly items: readonly Notice[]
  /** The notices that were unread when the list was opened. */
  readonly fresh: ReadonlySet<string>
  readonly close: () => void
}

/**
 * Gives a time that is renewed once a minute. A row can therefore lag by up to a minute: an export
 * that expires 10 seconds after a tick keeps its button for about 50 seconds more.
 */
const useMinutes = (): number => {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 60_000)
    return () => clearInterval(timer)
  }, [])
  return now
}

export const NoticeList = ({ items, fresh, close }: NoticeListProps) => {
  const now = useMinutes()
  return items.length ? (
    <ul className="max-h-96 overflow-y-auto">
      {items.slice(0, mostShown).map(notice => (
        <li key={notice.id}>
          <NoticeItem notice={notice} isFresh={fresh.has(notice.id)} now={now} close={close} />
        </li>
      ))}
    </ul>
  ) : (
    <p className="px-2 pt-1 pb-3 text-compact text-muted-foreground">
      {translate("notices.empty")}
    </p>
  )
}
