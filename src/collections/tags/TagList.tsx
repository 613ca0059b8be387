/** All tags as a tree of rows, which can be selected and changed together. */
import { ChevronRight } from "lucide-react"
import { useRef, useState } from "react"
import { loadedObject } from "#data/objects/findObjects.ts"
import { trashWithUndo } from "#data/undo/trash.ts"
import { relativeDateLabel } from "#model/dates/dayLabels.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { nameMatcher } from "#model/titles/nameMatching.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { TagChip } from "#objects/links/Tags.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { FloatingActionBar } from "../batch/BatchActions.tsx"
import { needsBatchConfirm, rangePick, triState, useRowSelection } from "../lists/rowSelection.ts"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"
import { ConfirmTrash } from "../trash/ConfirmTrash.tsx"
import { TagPickDialog } from "./TagPickDialog.tsx"
import { mergeTags, moveTags, renameTag } from "./tagEdits.ts"
import { type TagEntry, type TagSort, tagWallSorters } from "./tagStats.ts"

interface RenameTagDialogProps {
  readonly id: string
  readonly onClose: () => void
  readonly onDone: () => void
}

/**
 * The state starts from the loaded title, or empty if the tag isn't loaded. `BulkBar` mounts the
 * dialog anew each time, so that it starts with the title of the tag that is selected then.
 */
const RenameTagDialog = ({ id, onClose, onDone }: RenameTagDialogProps) => {
  const [title, setTitle] = useState(() => loadedObject(id)?.title ?? "")
  const field = useRef<HTMLInputElement>(null)
  // The key holds the tag's id, so that text kept for one tag isn't mixed up with that of another.
  const forgetText = useKeptText(field, `tag ${id}`)
  // Used by the cancel button and after a successful save. Dismissing the dialog in another way
  // calls `onClose` directly and doesn't forget the kept text.
  const close = () => {
    forgetText()
    onClose()
  }
  const save = async () => {
    // A rename that didn't happen leaves the dialog, the typed text and the selection as they are.
    if (!(await renameTag(id, title))) return
    onDone()
    close()
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        width="sm"
        data-tag-rename-dialog=""
        title={translate("tagList.rename")}
        description={translate("tagList.renameHint")}
        actions={
          <>
            <Button onClick={close}>{translate("tagList.cancel")}</Button>
            <Button look="primary" onClick={() => void save()}>
              {translate("tagList.save")}
            </Button>
          </>
        }
      >
        <TextInput
          ref={field}
          aria-label={translate("tagList.rename")}
          value={title}
          onChange={event => setTitle(event.target.value)}
          onKeyDown={event => {
            // Enter also confirms a composition in an input method, and that press must not save.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void save()
          }}
        />
      </DialogContent>
    </Dialog>
  )
}

/**
 * One line of the flattened tree. `depth` is 0 for roots and sets the indent, and `open` is true
 * only if there are children.
 */
interface TagListRow {
  readonly entry: TagEntry
  readonly depth: number
  readonly hasChildren: boolean
  readonly open: boolean
}

/** The visible rows. A search opens every tag that has a match below it. */
export const tagListRows = (
  roots: readonly TagEntry[],
  sort: TagSort,
  openIds: ReadonlySet<string>,
  query: string,
): TagListRow[] => {
  // An empty key means that there is no search: nothing is filtered then, and `openIds` decides
  // what is open.
  const key = titleKey(query)
  const matchOf = nameMatcher(query)
  // A tag is wanted if it or any tag below it matches, so the path down to a match stays visible.
  const isWanted = (entry: TagEntry): boolean =>
    matchOf(entry.tag) !== null || entry.children.some(isWanted)
  // Sorts the siblings of each level among themselves, and puts the children right after their
  // parent. Sorting the finished list instead would tear the tree apart.
  const visit = (entries: readonly TagEntry[], depth: number): TagListRow[] =>
    entries
      .filter(entry => !key || isWanted(entry))
      .toSorted(tagWallSorters[sort])
      .flatMap(entry => {
        const { children, tag } = entry
        const hasChildren = children.length > 0
        // During a search, `openIds` is ignored. If "drinks" has the child "tea", the query "tea"
        // shows "drinks" open at depth 0 and "tea" at depth 1. "tea" itself opens only if
        // something below it matches too.
        const open = hasChildren && (key ? children.some(isWanted) : openIds.has(tag.id))
        return [{ entry, depth, hasChildren, open }, ...(open ? visit(children, depth + 1) : [])]
      })
  return visit(roots, 0)
}

/**
 * Used for the style of a row as well as for the virtual window, which have to agree for the
 * spacers to fit.
 */
const rowHeight = 32

/**
 * Shared by the header and the rows, so that their cells line up. The narrow form has four columns
 * and the wide one six. The usage and inline cells are hidden in the narrow form, and a new cell
 * has to fit both.
 */
const columns =
  "grid grid-cols-[1.75rem_minmax(0,1fr)_3rem_6rem] items-center gap-2 @xl:grid-cols-[1.75rem_minmax(0,1fr)_8rem_3.5rem_3.5rem_7rem]"

interface UsageBarProps {
  readonly entry: TagEntry
  /** The largest number of uses in the list, from which the bars are drawn. */
  readonly most: number
}

/**
 * Draws `total.whole` in full colour and the remaining notes in a paler one. With 3 whole of 5
 * notes and `most` at 10, the parts are 30% and 20% wide. `most` must not be zero, which `TagList`
 * ensures.
 */
const UsageBar = ({ entry: { total }, most }: UsageBarProps) => (
  <span className="flex h-1.5 overflow-hidden rounded-full bg-muted @max-xl:hidden">
    <span className="bg-type-tag-text" style={{ width: `${(total.whole / most) * 100}%` }} />
    <span
      className="bg-type-tag-text opacity-40"
      style={{ width: `${((total.notes - total.whole) / most) * 100}%` }}
    />
  </span>
)

/**
 * The row keeps no state of its own: picking and opening are reported upwards, and the new state
 * comes back through the props.
 */
interface RowProps extends UsageBarProps {
  readonly row: TagListRow
  readonly checked: boolean
  readonly onPick: (withShift: boolean) => void
  readonly onOpen: (isOpen: boolean) => void
}

const Row = ({ row, entry, most, checked, onPick, onOpen }: RowProps) => {
  const { tag, total, sameName } = entry
  const language = useLanguage()
  return (
    <li
      data-tag-row={tag.title}
      style={{ height: rowHeight }}
      className={classNames(
        columns,
        "rounded-md px-1.5 hover:bg-accent/60",
        checked && "bg-accent",
      )}
    >
      <Checkbox
        aria-label={translate("tagList.select", { name: tag.title })}
        checked={checked}
        data-pick=""
        onClick={event => onPick(event.shiftKey)}
      />
      <span
        className="flex min-w-0 items-center gap-1"
        style={{ paddingInlineStart: row.depth * 16 }}
      >
        {row.hasChildren ? (
          <button
            type="button"
            aria-pressed={row.open}
            aria-label={translate(row.open ? "titlePath.collapse" : "titlePath.expand")}
            onClick={() => onOpen(!row.open)}
            className="grid size-5 flex-none place-items-center rounded-xs text-muted-foreground hover:text-foreground"
          >
            <ChevronRight
              aria-hidden
              className={classNames("size-3.5 transition-transform", row.open && "rotate-90")}
            />
          </button>
        ) : (
          <span className="size-5 flex-none" />
        )}
        <TagChip id={tag.id} objectIcon leafOnly={row.depth > 0} sameName={sameName} />
      </span>
      <UsageBar entry={entry} most={most} />
      <span className="text-end tabular-nums">{formatNumber(total.notes)}</span>
      <span className="text-end text-muted-foreground tabular-nums @max-xl:hidden">
        {formatNumber(total.inlineBlocks)}
      </span>
      <span className="truncate text-end text-muted-foreground">
        {total.lastUsed ? relativeDateLabel(total.lastUsed, Date.now(), language) : "—"}
      </span>
    </li>
  )
}

interface BulkBarProps {
  readonly ids: readonly string[]
  readonly onClear: () => void
}

/**
 * Offers the actions for the selected tags. The selection is cleared after an action that took
 * effect, and stays after one that was cancelled or changed nothing.
 */
const BulkBar = ({ ids, onClear }: BulkBarProps) => {
  // A single value, so at most one of the dialogs is open. Null means none.
  const [asks, setAsks] = useState<"merge" | "move" | "rename" | "trash" | null>(null)
  const close = () => setAsks(null)
  // Serves both modes of the pick dialog. A null target is passed on when moving, whereas merging
  // needs a tag to merge into. A count of zero keeps the selection.
  const pick = async (targetId: string | null) => {
    const count = asks === "merge" ? await mergeTags(ids, targetId!) : await moveTags(ids, targetId)
    if (count) onClear()
  }
  // If a confirmation is needed, this only opens the dialog, which then does the work. Otherwise
  // the tags are trashed at once, with an undo.
  const trash = async () => {
    if (needsBatchConfirm({ count: ids.length, bySelectAll: false })) setAsks("trash")
    else if (await trashWithUndo(ids)) onClear()
  }
  const actions = [
    { mark: "data-tag-merge", label: "tagList.mergeInto", run: () => setAsks("merge") },
    { mark: "data-tag-move", label: "tagList.moveUnder", run: () => setAsks("move") },
    ...(ids.length === 1
      ? [
          {
            mark: "data-tag-rename",
            label: "tagList.rename",
            run: () => setAsks("rename"),
          } as const,
        ]
      : []),
    { mark: "data-tag-trash", label: "batchTrash.moveToTrash", run: () => void trash() },
  ] as const
  return (
    <>
      <FloatingActionBar mark="data-tag-bulk">
        <Button size="sm" look="quiet" title={translate("batchTrash.clear")} onClick={onClear}>
          {translate("tagList.selected", { count: ids.length })}
        </Button>
        {actions.map(({ mark, label, run }) => (
          <Button key={mark} size="sm" look="quiet" {...{ [mark]: "" }} onClick={run}>
            {translate(label)}
          </Button>
        ))}
      </FloatingActionBar>
      {(asks === "merge" || asks === "move") && (
        <TagPickDialog
          mode={asks}
          exclude={new Set(ids)}
          onClose={close}
          onPick={targetId => void pick(targetId)}
        />
      )}
      {asks === "rename" && <RenameTagDialog id={ids[0]!} onClose={close} onDone={onClear} />}
      {asks === "trash" && (
        <ConfirmTrash pending={{ ids, skipped: 0 }} dailyScope onClose={close} onDone={onClear} />
      )}
    </>
  )
}

interface TagListProps {
  readonly roots: readonly TagEntry[]
  readonly sort: TagSort
  readonly query: string
}

/**
 * Holds which tags are open and which are selected, and derives the visible rows from them on each
 * render. The bulk bar appears as soon as a live tag is selected.
 */
export const TagList = ({ roots, sort, query }: TagListProps) => {
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(new Set())
  // The row picked last, from which a range with Shift starts. It is a ref because a change of it
  // needs no new render.
  const anchor = useRef<string | null>(null)
  const rows = tagListRows(roots, sort, openIds, query)
  // In the order of the visible rows. The selection, the ranges and the virtual window all work
  // with this list, so its indexes must match those of `rows`.
  const ids = rows.map(({ entry }) => entry.tag.id)
  const { selected, set, setAll, clear } = useRowSelection({ ids, hidden: "count" })
  // Selected tags may have been trashed or unloaded since. They are left out here, so that the
  // bulk actions and their count cover live tags only.
  const chosen = [...selected].filter(id => {
    const tag = loadedObject(id)
    return tag && isLive(tag)
  })
  const { ref, items, before, after } = useVirtualWindow({
    count: rows.length,
    sizeOf: () => rowHeight,
    keyOf: index => ids[index]!,
  })
  // At least 1, because the bars divide by it. If no tag is used, the widths become 0% instead of
  // an invalid number.
  const most = Math.max(1, ...rows.map(({ entry }) => entry.total.notes))
  // The clicked row decides for the whole range: if it was not selected, the range is selected,
  // and otherwise it is cleared. States of the other rows in the range don't matter.
  const pick = (id: string, withShift: boolean) => {
    const picked = withShift ? rangePick(ids, key => key, anchor.current, id) : [id]
    set(picked, !selected.has(id))
    // Moves after a pick with Shift too, so the next range starts at the row clicked last.
    anchor.current = id
  }
  const toggle = (id: string, isOpen: boolean) => {
    // A new set, because React skips the render if it gets the same object again.
    const next = new Set(openIds)
    if (isOpen) next.add(id)
    else next.delete(id)
    setOpenIds(next)
  }
  return (
    <div data-tag-list="" className="text-sm">
      <div className="@container">
        <div
          className={classNames(
            columns,
            "h-8 border-b border-border px-1.5 text-xs text-muted-foreground",
          )}
        >
          <Checkbox
            aria-label={translate("tagList.selectAll")}
            checked={triState(selected, ids) || (chosen.length > 0 && "indeterminate")}
            onCheckedChange={isOn => (isOn === true ? setAll(true) : clear())}
          />
          <span>{translate("tagList.tag")}</span>
          <span className="@max-xl:hidden">{translate("tagList.usage")}</span>
          <span className="text-end">{translate("tagWall.sortCount")}</span>
          <span className="text-end @max-xl:hidden">{translate("tagList.inline")}</span>
          <span className="text-end">{translate("tagWall.sortRecent")}</span>
        </div>
        {rows.length ? (
          <ul ref={ref} data-row-count={rows.length} className="pt-1">
            <li aria-hidden style={{ height: before }} />
            {items.map(({ index }) => {
              // The index comes from a window over `rows.length` entries, so the row exists.
              const row = rows[index]!
              const { id } = row.entry.tag
              return (
                <Row
                  key={id}
                  row={row}
                  entry={row.entry}
                  most={most}
                  checked={selected.has(id)}
                  onPick={withShift => pick(id, withShift)}
                  onOpen={isOpen => toggle(id, isOpen)}
                />
              )
            })}
            <li aria-hidden style={{ height: after }} />
          </ul>
        ) : (
          <p className="py-4 text-muted-foreground">{translate("tagWall.noMatch", { q: query })}</p>
        )}
      </div>
      {chosen.length > 0 && <BulkBar ids={chosen} onClear={clear} />}
    </div>
  )
}
