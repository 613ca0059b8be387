/** The trash, where objects can be found, restored, or deleted for good. */
import { Check, RotateCcw, Search, SearchX, Trash2 } from "lucide-react"
import { useMemo, useRef, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { restoreUndoably } from "#data/undo/trash.ts"
import { formatInTimeZone } from "#model/dates/dayLabels.ts"
import { daysBetween } from "#model/dates/dayMath.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { nameMatcher } from "#model/titles/nameMatching.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { triState, useRowSelection } from "../lists/rowSelection.ts"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"
import { DeleteForeverConfirm } from "./ConfirmTrash.tsx"

// Groups the trash by deletions, since several objects may have been deleted together

const deletionOf = ({ deletedAt = 0 }: ObjectRecord): number => deletedAt

/**
 * Expects the newest objects first. An object belongs to a batch if it was deleted
 * within a minute of the next one.
 */
export const groupTrashBatches = (
  objects: readonly ObjectRecord[],
  gap = 60_000,
): ObjectRecord[][] => {
  // Each object is compared with the one before it, not with the first of its batch, so a batch
  // may span more than the gap. Deletions at 200, 150, 100 and 30 seconds give two batches: the
  // first three, which are 50 seconds apart, and the last, which is 70 seconds away.
  const batches: ObjectRecord[][] = []
  for (const object of objects) {
    const batch = batches.at(-1)
    const last = batch?.at(-1)
    // At exactly the gap, a new batch begins. The first object has no batch to join and opens one,
    // and an empty list gives no batches.
    if (batch && last && deletionOf(last) - deletionOf(object) < gap) batch.push(object)
    else batches.push([object])
  }
  return batches
}

/** The number of whole days in the trash, by the user's calendar. */
const trashDayCount = (deletedAt: number, now: number): number =>
  Math.max(0, daysBetween(dayOfTime(deletedAt), dayOfTime(now)))

/**
 * A row is either the heading of a batch or a single object. Since batch is declared as undefined
 * on the second kind, a check of row.batch tells TypeScript which one it has.
 */
type Row =
  | { readonly key: string; readonly batch: readonly ObjectRecord[] }
  | { readonly key: string; readonly object: ObjectRecord; readonly batch?: undefined }

/**
 * The value of the type filter that lets all classes through.
 */
const allTypes = "*"
/**
 * In pixels, for the virtual list, which needs the heights of rows that aren't drawn. They must
 * fit the styles: the heading has the class h-9, which is 36 pixels at the usual font size.
 */
const rowHeights = { batch: 36, item: 40 }

const ageLabel = (deletedAt: number, now: number): string => {
  // Counts calendar days and not spans of 24 hours: something deleted at 23:50 is from yesterday
  // at 0:10. A deletion later than now gives 0 and so reads as today.
  const count = trashDayCount(deletedAt, now)
  if (count === 0) return translate("dates.today")
  return count === 1 ? translate("dates.yesterday") : translate("dates.daysAgo", { count })
}

/**
 * Takes the objects from the store through several steps: trashed holds those in the trash, shown
 * those that pass the search and the type filter, and rows adds headings for batches. Only the
 * rows near the visible part are drawn. Restoring happens right away, while deleting for good
 * first opens a dialog.
 */
export const TrashScreen = () => {
  const language = useLanguage()
  const objects = useOutlineStore(state => state.objects)
  // Taken once when the page opens, so the ages of all rows refer to the same moment on each
  // render.
  const [now] = useState(() => Date.now())
  const [text, setText] = useState("")
  const [type, setType] = useState(allTypes)
  // The ids that the dialog asks about, or null while it is closed. A single row, the selection
  // and the button that empties the trash all open the dialog through this.
  const [deleting, setDeleting] = useState<readonly string[] | null>(null)

  const list = useRef<HTMLDivElement>(null)
  // Whoever restores one after the other would otherwise hit the wrong ones.
  const pressed = useSteadyRows(objects, "trash", list)
  // For some ids, pressed holds an earlier state of the objects. Taking the record from there lets
  // an object that was just restored pass the filter as still trashed and keep its place. The
  // order, newest deletion first, is what groupTrashBatches expects.
  const trashed = useMemo(
    () =>
      [...objects.values()]
        .map(object => pressed.get(object.id)?.get(object.id) ?? object)
        .filter(object => !isLive(object))
        .sort((a, b) => (b.deletedAt ?? 0) - (a.deletedAt ?? 0)),
    [objects, pressed],
  )
  const matchOf = nameMatcher(text)
  const shown = trashed.filter(
    object => (type === allTypes || object.objectClassId === type) && matchOf(object),
  )
  // Batches are formed after filtering, so a heading counts and restores only the objects that are
  // shown. An object deleted on its own gets no heading: batches of three and of one make five
  // rows. The prefix keeps a heading's key apart from that of its first object.
  const rows = groupTrashBatches(shown).flatMap((batch): Row[] => [
    ...(batch.length > 1 ? [{ key: `b:${batch[0]!.id}`, batch }] : []),
    ...batch.map(object => ({ key: object.id, object })),
  ])
  // Asks the current objects and not the listed record, which may be an earlier one that still
  // looks trashed. An object that is gone from the store isn't a restored one.
  const isRestored = (id: string) => {
    const object = objects.get(id)
    return object !== undefined && isLive(object)
  }
  /** Restored objects stay in the list until one goes on elsewhere. */
  const idsInTrash = (listed: readonly ObjectRecord[]) =>
    listed.map(({ id }) => id).filter(id => !isRestored(id))
  // What can be selected: the shown objects without those already restored, although their rows
  // are still there.
  const ids = idsInTrash(shown)
  // Emptying the trash uses these, so it also covers objects that the search or the type filter
  // hides.
  const allIds = idsInTrash(trashed)
  const selection = useRowSelection({ ids, hidden: "ignore" })
  const { selected } = selection
  // The items are the rows to draw. The heights before and after fill two empty blocks that stand
  // in for the other rows, so that the scrollbar stays right.
  const { ref, items, before, after } = useVirtualWindow({
    count: rows.length,
    sizeOf: index => (rows[index]!.batch ? rowHeights.batch : rowHeights.item),
    keyOf: index => rows[index]!.key,
  })
  const timeOf = (time = 0) =>
    formatInTimeZone(
      time,
      {
        month: language === "en" ? "short" : "long",
        day: "numeric",
        hour: "2-digit",
        minute: "2-digit",
      },
      language,
    )
  // Taken from the whole trash and not from the shown objects, so the choices don't shrink when
  // the user searches or picks a type. They come in the order of the latest deletion.
  const types = [...new Set(trashed.map(({ objectClassId }) => objectClassId))]

  // A restored object is drawn faded, with a check mark in place of the restore icon. Its delete
  // button is only made invisible and keeps its space, so the other parts of the row don't move.
  const itemRow = (object: ObjectRecord) => {
    const { id, title, objectClassId, deletedAt = 0 } = object
    return (
      <div
        key={id}
        data-row={id}
        className={classNames("list-row pick-host", isRestored(id) && "opacity-60")}
      >
        <Checkbox
          aria-label={translate("trashPage.select", { title })}
          checked={selected.has(id)}
          onCheckedChange={() => selection.toggle(id)}
        />
        <ObjectIcon object={object} className={`flex-none ${classIconColor(objectClassId)}`} />
        <ObjectLink
          objectId={id}
          className="flex min-w-0 flex-1 items-center self-stretch underline-offset-4 hover:underline"
        >
          <span className="truncate max-md:line-clamp-2 max-md:leading-4.5 max-md:whitespace-normal">
            {title}
          </span>
        </ObjectLink>
        <span
          className="flex-none text-xs text-muted-foreground"
          title={translate("messages.deletedAt", {
            type: classLabel(objectClassId),
            date: timeOf(deletedAt),
          })}
        >
          {ageLabel(deletedAt, now)}
        </span>
        <IconButton
          size="sm"
          label={
            isRestored(id)
              ? translate("trashPage.restored", { count: 1 })
              : translate("trashPage.restore")
          }
          onClick={() => void restoreUndoably([id])}
        >
          {isRestored(id) ? (
            <Check aria-hidden className="size-3.5" />
          ) : (
            <RotateCcw aria-hidden className="size-3.5" />
          )}
        </IconButton>
        <IconButton
          size="sm"
          className={isRestored(id) ? "invisible" : ""}
          label={translate("trashPage.deleteForever")}
          onClick={() => setDeleting([id])}
        >
          <Trash2 aria-hidden className="size-3.5" />
        </IconButton>
      </div>
    )
  }

  // There are two empty states: one for a trash without objects, which also hides the search and
  // the filter, and one for a search without matches, which leaves them usable.
  return (
    <div data-trash-page="" className="text-sm">
      <header className="flex items-center gap-3">
        <h1 className="me-auto page-title">{translate("appSidebar.trash")}</h1>
        {allIds.length > 0 && (
          <Button
            size="sm"
            look="quiet"
            className="-me-2.5 text-destructive"
            onClick={() => setDeleting(allIds)}
          >
            {translate("trashPage.emptyTrash")}
          </Button>
        )}
      </header>
      <p className="page-intro">{translate("trashPage.deletedObjectsAreKeptHereAndCan")}</p>
      {trashed.length === 0 ? (
        <EmptyState icon={Trash2} className="mt-3">
          {translate("trashPage.trashIsEmpty")}
        </EmptyState>
      ) : (
        <>
          <div className="mt-5 flex flex-wrap gap-2">
            <span className="relative flex min-w-48 flex-1 items-center">
              <Search
                aria-hidden
                className="pointer-events-none absolute start-2.5 size-3.5 opacity-60"
              />
              <input
                type="text"
                aria-label={translate("trashPage.search")}
                placeholder={translate("trashPage.search")}
                value={text}
                onChange={event => setText(event.target.value)}
                className="field ps-8!"
              />
            </span>
            <Select
              label={translate("trashPage.allTypes")}
              className="w-44!"
              value={type}
              onChange={setType}
              options={[
                { value: allTypes, label: translate("trashPage.allTypes") },
                ...types.map(id => ({
                  value: id,
                  label: classLabel(id),
                  icon: <ClassIcon classId={id} className={classIconColor(id)} />,
                })),
              ]}
            />
          </div>
          <div className="flex h-10 items-center gap-2.5 touch:h-14">
            {/* biome-ignore lint/a11y/noLabelWithoutControl: The checkbox is a button that it labels. */}
            <label className="me-auto flex items-center gap-2.5 text-muted-foreground">
              <Checkbox
                aria-label={translate("trashPage.selectAll")}
                disabled={!ids.length}
                checked={triState(selected, ids)}
                onCheckedChange={selection.toggleAll}
              />
              {selected.size
                ? translate("trashPage.selected", { count: selected.size })
                : translate("trashPage.selectAll")}
            </label>
            {selected.size > 0 && (
              <>
                <Button size="sm" onClick={() => void restoreUndoably([...selected])}>
                  {translate("trashPage.restoreSelected")}
                </Button>
                <Button
                  size="sm"
                  look="quiet"
                  className="text-destructive"
                  onClick={() => setDeleting([...selected])}
                >
                  {translate("trashPage.deleteSelected", { count: selected.size })}
                </Button>
              </>
            )}
          </div>
          {!rows.length && (
            <EmptyState icon={SearchX}>{translate("trashPage.noMatches")}</EmptyState>
          )}
          <div ref={list}>
            <div ref={ref}>
              <div aria-hidden style={{ height: before }} />
              {items.map(({ index }) => {
                const row = rows[index]
                // An index beyond the end of the rows draws nothing.
                if (!row) return null
                if (!row.batch) return itemRow(row.object)
                // The first object of a batch is the one deleted last, so the heading shows the
                // time of the latest deletion.
                const { batch } = row
                return (
                  <div
                    key={row.key}
                    className="flex h-9 items-center gap-2 text-xs text-muted-foreground"
                  >
                    {translate("trashPage.batch", {
                      time: timeOf(batch[0]!.deletedAt),
                      count: batch.length,
                    })}
                    <Button
                      look="quiet"
                      size="sm"
                      onClick={() => void restoreUndoably(batch.map(({ id }) => id))}
                    >
                      {translate("trashPage.restoreBatch")}
                    </Button>
                  </div>
                )
              })}
              <div aria-hidden style={{ height: after }} />
            </div>
          </div>
        </>
      )}
      {deleting && <DeleteForeverConfirm ids={deleting} onClose={() => setDeleting(null)} />}
    </div>
  )
}
