import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import type { Notice } from "#data/sync/notices.ts"
import { timeStampLabel } from "#model/dates/dayLabels.ts"
import { translate, translateAny } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { openHistoryDialog } from "#settings/history/historyDialog.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { frameParts } from "../frameParts.tsx"

const mostShown = 50

interface NoticeItemProps {
  readonly notice: Notice
  readonly isFresh: boolean
  readonly close: () => void
}

const NoticeItem = ({ notice, isFresh, close }: NoticeItemProps) => {
  const { code, params, at, objectId, importKey } = notice
  const isThere = useOutlineStore(({ objects }) => Boolean(objectId && objects.has(objectId)))
  const open =
    importKey && frameParts.SettingsDialog
      ? () => openSettingsDialog("data")
      : isThere && objectId
        ? () => {
            navigateToObject(objectId)
            // That is where the other version waits.
            if (code === "notices.conflict") openHistoryDialog(objectId)
          }
        : null
  const content = (
    <>
      <span
        className={classNames(
          "mt-[7px] size-1.5 flex-none rounded-full",
          isFresh && "bg-indicator",
        )}
      />
      <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{translateAny(code, params)}</span>
      <time
        dateTime={new Date(at).toISOString()}
        className="flex-none text-xs leading-5 text-muted-foreground tabular-nums"
      >
        {timeStampLabel(at)}
      </time>
    </>
  )
  const rowClass = "flex w-full items-start gap-2 rounded-row px-2 py-1.5 text-start text-compact"
  if (!open) return <div className={rowClass}>{content}</div>
  return (
    <button
      type="button"
      className={classNames(rowClass, "hover:bg-accent touch:min-h-11")}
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
  /** What was unread as the list opened. */
  readonly fresh: ReadonlySet<string>
  readonly close: () => void
}

export const NoticeList = ({ items, fresh, close }: NoticeListProps) =>
  items.length ? (
    <ul className="max-h-96 overflow-y-auto">
      {items.slice(0, mostShown).map(notice => (
        <li key={notice.id}>
          <NoticeItem notice={notice} isFresh={fresh.has(notice.id)} close={close} />
        </li>
      ))}
    </ul>
  ) : (
    <p className="px-2 pt-1 pb-3 text-compact text-muted-foreground">
      {translate("notices.empty")}
    </p>
  )
