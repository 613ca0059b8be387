/** Shows notes through saved views, with tabs, filters, order, search and four layouts. */

import { ArrowUpDown, ListFilter, Search, SearchX, SlidersHorizontal } from "lucide-react"
import { type ReactNode, useCallback, useMemo, useRef, useState } from "react"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customProperties } from "#model/objects/classRegistry.ts"
import type { Objects } from "#model/objects/objectGroups.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { ViewFilter } from "#model/views/viewDefinitions.ts"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { viewLayouts } from "#model/views/viewLayouts.ts"
import { offerToOpen } from "#objects/fields/takenTitle.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { EmptyState, SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { appShellKind } from "#shared/lib/platform.ts"
import { useHasFinePointer, useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { BatchLayoutSection } from "../batch/BatchConfirms.tsx"
import { useBatchSelection } from "../batch/useBatchSelection.tsx"
import { FieldPicker } from "../controls/FieldPicker.tsx"
import { FilterBar } from "../controls/FilterBar.tsx"
import { SortEditor } from "../controls/SortEditor.tsx"
import { ViewTabs } from "../controls/ViewTabs.tsx"
import { BoardLayout, canDragCard, cardMoveChange } from "../layouts/BoardLayout.tsx"
import { DatabaseRows } from "../layouts/DatabaseRows.tsx"
import { GalleryLayout } from "../layouts/GalleryLayout.tsx"
import { defaultNewFilter, filterFields, sortFields } from "../views/fieldChoices.ts"
import { cutPreviewGroups } from "../views/queryCollection.ts"
import { type CollectionScope, isFilterGone } from "../views/scopeFields.ts"
import {
  distinctObjects,
  useQueryContext,
  useViewQuery,
  useVisibleColumns,
} from "../views/useDatabaseView.ts"
import { availableColumns } from "../views/viewColumns.ts"
import { boardGroupOptions, groupOptions, type ViewGroup } from "../views/viewGroups.ts"
import { type OwnViews, useEditableViews } from "./useEditableViews.ts"
import { ViewSearchField } from "./ViewSearchField.tsx"
import { ViewSettingsPanel } from "./ViewSettingsPanel.tsx"
import {
  columnFilter,
  columnSort,
  createdClasses,
  createInGroup,
  newItemClass,
} from "./viewCommands.ts"

/** The first objects of a list, and a way to the others. */
interface Preview {
  /**
   * Handed to cutPreviewGroups while the preview is folded. The footer appears when the count is
   * above this number: with a limit of 5, five objects show no footer and six do.
   */
  readonly limit: number
  /**
   * The owner holds this state. The footer asks for the opposite value through onExpanded and
   * changes nothing itself.
   */
  readonly expanded: boolean
  readonly onExpanded: (isExpanded: boolean) => void
}

interface NotesDatabaseProps {
  readonly scope: CollectionScope
  /**
   * May be missing, so the code below works with the id of the view that useEditableViews returns.
   */
  readonly viewId?: string | undefined
  readonly onViewId: (id: string) => void
  readonly q: string
  readonly onQ: (text: string) => void
  readonly header?: (count: number) => ReactNode
  /** Shown at the end of the toolbar. */
  readonly actions?: ReactNode
  /** The views of a database. Without these, the views belong to the scope. */
  readonly own?: OwnViews
  /** Filters that hold in every view and aren't shown. */
  readonly fixed?: readonly ViewFilter[]
  /**
   * Replaces the normal creation in the scope. When it is given, canCreate accepts all groups and
   * create passes the title and the group on to it.
   */
  readonly onCreate?: (title: string, group: ViewGroup) => Promise<TitleAnswer>
  readonly preview?: Preview
}

/**
 * One constant keeps the same reference in each render, which a new array as the default value
 * wouldn't.
 */
const noFilters: readonly ViewFilter[] = []

/** Notes that came since one began to add some stand above the field for the next one. */
const newOnesLast = (groups: readonly ViewGroup[], before?: Objects): readonly ViewGroup[] => {
  // Without a snapshot nobody is adding notes, and the same array goes back untouched.
  if (!before) return groups
  // Known objects share the order 0, and toSorted is stable, so they keep the order of the view.
  // New ones follow by creation time: C (created 500), A, B with A and B known gives 0, 0, 500,
  // hence A, B, C.
  const order = ({ id, createdAt }: ObjectRecord) => (before.has(id) ? 0 : createdAt)
  return groups.map(group => ({
    ...group,
    objects: group.objects.toSorted((a, b) => order(a) - order(b)),
  }))
}

interface PreviewFooterProps {
  readonly preview: Preview
  /**
   * The count without folded groups while the preview is cut, and the full count once it is
   * expanded.
   */
  readonly shown: number
  readonly total: number
}

const PreviewFooter = ({ preview, shown, total }: PreviewFooterProps) => (
  <footer
    data-preview-footer=""
    className="mt-2 flex items-center gap-2 text-xs text-muted-foreground"
  >
    {translate("database.showing", { shown, total })}
    <Button
      look="quiet"
      size="sm"
      data-preview-toggle=""
      onClick={() => preview.onExpanded(!preview.expanded)}
    >
      {preview.expanded
        ? translate("tagWall.showLess")
        : translate("tagWall.showAll", { count: total })}
    </Button>
  </footer>
)

/**
 * Data runs one way: the view and the fixed filters go into the query, its groups are cut for a
 * preview, new notes move to the end, and the chosen layout draws the result. Controls don't touch
 * the groups. They send a patch through change, or a text through onQ, and the next render queries
 * again.
 */
export const NotesDatabase = ({
  scope,
  viewId,
  onViewId,
  q,
  onQ,
  header,
  actions,
  own,
  fixed = noFilters,
  onCreate,
  preview,
}: NotesDatabaseProps) => {
  const root = useRef<HTMLDivElement>(null)
  const language = useLanguage()
  // The index of the filter whose editor the filter bar should open, or null. The bar reports
  // through onOpened, which clears it, so a later render doesn't ask again.
  const [opening, setOpening] = useState<number | null>(null)
  // Starts open when the view comes with a search text. The field also stays while q has text,
  // whatever this state says.
  const [isSearching, setSearching] = useState(q !== "")
  const { views, view, change, edits } = useEditableViews({ scope, own, viewId, onViewId, root })
  // Own views mean that the database stands in a note. This decides which filters the query
  // context gets and which fields can be filtered.
  const inNote = own !== undefined
  // The fixed filters join for the query alone. Editing and the filter bar use view.filters, so a
  // fixed filter is neither shown nor saved into the view.
  const filters = [...fixed, ...view.filters]
  const context = useQueryContext(undefined, inNote ? filters : noFilters)
  const all = useOutlineStore(({ objects }) => objects)
  // Identifies what is on screen. A missing part leaves a gap: class c1 without a tag and view v1
  // give "c1,,v1". The board uses it as its key, so another class, tag or view mounts a new board.
  const place = [scope.classId, scope.tag, view.id].join()
  // Whoever sorts, filters or searches by keys gets the rows anew, too.
  const pressed = useSteadyRows(all, JSON.stringify([place, view, q]), root)
  const query = useViewQuery(scope, filters, view, context, q, pressed)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  // The group comes from the query and not from the view, where null stands for the default group.
  const { groups, properties, group, titleOf, liveTag, isListed } = query
  // Taken from the groups before the preview cuts them, so the header, the footer's total and the
  // batch section refer to the full result.
  const objects = distinctObjects(groups)
  const count = objects.length
  const collapsed = view.collapsed ?? []
  const { groupsAreColumns, canPick } = viewLayouts[view.layout]
  // A layout whose groups are columns ignores the preview: it gets the full groups and no footer.
  const isCut = preview !== undefined && !groupsAreColumns
  const first =
    isCut && !preview.expanded ? cutPreviewGroups(groups, preview.limit, collapsed) : groups
  // This entry holds the objects from before one began to add notes. The other entries belong to
  // single objects, as the drop on the board shows.
  const before = pressed.get("")
  const shown = useMemo(() => newOnesLast(first, before), [first, before])
  const fields = filterFields(scope, properties, inNote)
  const sortable = sortFields(scope, properties)
  const columns = useVisibleColumns(view, scope, properties)

  // Opens the filter of a field, or adds one and opens that. With filters on tags and created,
  // asking for created opens index 1. Asking for a third field opens index 2, the place where the
  // new filter is appended.
  const filterBy = (field: ViewFilter["field"]) => {
    const at = view.filters.findIndex(filter => filter.field === field)
    setOpening(at < 0 ? view.filters.length : at)
    if (at < 0) change({ filters: [...view.filters, defaultNewFilter(field, properties)] })
  }
  // Without onCreate, a view grouped by day offers no new notes, and elsewhere the class that the
  // new note would get must be one of createdClasses. The dependency on onCreate is just whether
  // it exists, since the callback reads nothing else of it.
  const canCreate = useCallback(
    (target: ViewGroup): boolean =>
      onCreate !== undefined ||
      (group !== "day" && createdClasses().includes(newItemClass(target, scope, view.filters))),
    [onCreate === undefined, group, scope.classId, view.filters],
  )
  // The layouts call this for a new title in a group. The answer goes back to them even when
  // nothing was made, so that they can react to a conflict.
  const create = async (target: ViewGroup, title: string) => {
    const answer = await (onCreate
      ? onCreate(title, target)
      : createInGroup(title, target, scope, view.filters, properties))
    const { made } = answer
    // The note exists at this point, whether or not the view lists it.
    if (made && !isListed(made)) {
      // A filter or the search hides the new note, so a message says that it was made.
      offerToOpen(made, openObjectFrom(root.current), "notesDb.notShown")
    }
    return answer
  }
  // Folding is part of the view, so it goes through change like a filter. With "a" and "b" folded,
  // toggling "a" leaves "b", and toggling "c" gives "a", "b", "c".
  const toggleGroup = (key: string) =>
    change({
      collapsed: collapsed.includes(key)
        ? collapsed.filter(other => other !== key)
        : [...collapsed, key],
    })

  // Both hooks run here, outside the condition below. Behind its && they would be skipped in some
  // renders, which breaks React's rule that hooks run in the same order.
  const isWide = !useIsPhoneWidth()
  const hasFinePointer = useHasFinePointer()
  // Works on the groups as shown, after the preview is cut and new notes are moved, so the
  // selection follows the rows on screen. Picking needs a layout that allows it, a wide window and
  // a fine pointer, and is off in an app shell.
  const batch = useBatchSelection({
    groups: shown,
    collapsed,
    enabled: canPick && isWide && hasFinePointer && !appShellKind(),
    dailyScope: scope.classId === classIds.dailyNote,
    container: root,
  })

  // Table and list share these rows. The key mounts them anew for another view, so no local state
  // carries over. Sorting from a column replaces the whole sort order with one rule, while
  // filtering from a column keeps the other filters. Hiding saves the currently visible columns
  // without that one.
  const rows = (layout: "table" | "list") => (
    <DatabaseRows
      key={view.id}
      groups={shown}
      layout={layout}
      columns={columns}
      group={group}
      properties={properties}
      widths={view.widths}
      collapsed={collapsed}
      titleOf={titleOf}
      liveTag={liveTag}
      canCreate={canCreate}
      onCollapse={toggleGroup}
      onCreate={create}
      sorts={view.sorts}
      sortOf={column => columnSort(column, sortable)}
      filterOf={column => columnFilter(column, fields)}
      onSort={(field, desc) => change({ sorts: [{ field, desc }] })}
      onFilter={filterBy}
      onHide={column => change({ columns: columns.filter(key => key !== column) })}
      onWidth={(column, width) => change({ widths: { ...view.widths, [column]: width } })}
      pick={batch.pick}
    />
  )
  // The entries are functions, so one render builds just the layout that the view asks for. The
  // record type makes the compiler demand an entry for each layout.
  const bodies: Readonly<Record<ViewLayout, () => ReactNode>> = {
    table: () => rows("table"),
    list: () => rows("list"),
    // A card can be dragged when its own class defines the grouping property, and dropped where
    // cardMoveChange finds a change. Groups by something other than a custom property of the class
    // thus leave the card in place.
    board: () => (
      <BoardLayout
        key={place}
        place={place}
        search={q}
        groups={shown}
        columns={columns}
        skip={group}
        draggable={canDragCard(group, properties)}
        canDrag={({ objectClassId }: ObjectRecord) =>
          customProperties(objectClassId).some(({ id }) => id === group)
        }
        canDrop={(object, key) => cardMoveChange(object, group, key, properties) !== null}
        onDrop={(object, key) => {
          // Worked out again at the drop, with the same function that canDrop uses. Null means
          // that there is nothing to write.
          const patch = cardMoveChange(object, group, key, properties)
          if (!patch) return
          // The steady rows must let go of this card before its properties change, or they could
          // hold it in the column that it left.
          pressed.delete(object.id)
          void updateObjectFields(object.id, { properties: patch })
        }}
        titleOf={titleOf}
        liveTag={liveTag}
        canCreate={canCreate}
        onCreate={create}
      />
    ),
    // The gallery can fold its groups, so it gets the collapsed keys and the toggle, which the
    // board does without.
    gallery: () => (
      <GalleryLayout
        groups={shown}
        columns={columns}
        skip={group}
        collapsed={collapsed}
        titleOf={titleOf}
        liveTag={liveTag}
        canCreate={canCreate}
        onCollapse={toggleGroup}
        onCreate={create}
      />
    ),
  }

  // The empty message needs every group to be empty, and is left out when a board has columns to
  // show. A board without a single group still gets the message, since every holds for an empty
  // list. The footer's count skips folded groups while the preview is cut.
  return (
    <div ref={root} data-object-view="" data-notes-database="" className="min-w-0">
      {header?.(count)}
      <div data-notes-toolbar="" className="flex min-h-8 flex-wrap items-center gap-1">
        <div className="me-auto min-w-0 max-md:basis-full">
          <ViewTabs views={views} current={view.id} onSelect={onViewId} edits={edits} />
        </div>
        <div className="flex flex-wrap items-center gap-1">
          <FieldPicker
            fields={fields}
            properties={properties}
            used={view.filters.map(({ field }) => field)}
            onPick={filterBy}
            trigger={
              <IconButton
                label={translate("notesDb.filter")}
                data-filter-button=""
                data-on={view.filters.every(isFilterGone) ? undefined : ""}
                className="data-on:text-primary"
              >
                <ListFilter aria-hidden />
              </IconButton>
            }
          />
          <Popover>
            <PopoverTrigger asChild>
              <IconButton
                label={translate("notesDb.sort")}
                data-sort-button=""
                data-on={view.sorts.length ? "" : undefined}
                className="data-on:text-primary"
              >
                <ArrowUpDown aria-hidden />
              </IconButton>
            </PopoverTrigger>
            <PopoverContent label={translate("notesDb.sortRules")} align="end" className="w-80">
              <SortEditor
                sorts={view.sorts}
                fields={sortable}
                properties={properties}
                onChange={sorts => change({ sorts })}
              />
            </PopoverContent>
          </Popover>
          {isSearching || q ? (
            <ViewSearchField value={q} onCommit={onQ} onLeave={() => setSearching(false)} />
          ) : (
            <IconButton label={translate("notesDb.search")} onClick={() => setSearching(true)}>
              <Search aria-hidden />
            </IconButton>
          )}
          <Popover>
            <PopoverTrigger asChild>
              <IconButton label={translate("notesDb.settings")} data-view-settings-button="">
                <SlidersHorizontal aria-hidden />
              </IconButton>
            </PopoverTrigger>
            <PopoverContent label={translate("notesDb.settings")} align="end" className="w-96">
              <ViewSettingsPanel
                view={view}
                scope={scope}
                properties={properties}
                group={group}
                groups={(groupsAreColumns ? boardGroupOptions : groupOptions)(scope, properties)}
                columns={columns}
                available={availableColumns(scope, properties)}
                onChange={change}
              />
              <BatchLayoutSection objects={objects} />
            </PopoverContent>
          </Popover>
          {actions}
        </div>
      </div>
      <FilterBar
        filters={view.filters}
        sorts={view.sorts}
        fields={fields}
        sortFields={sortable}
        properties={properties}
        onFilters={next => {
          // The editor of a new filter opens, since the filter has no value yet.
          setOpening(next.length > view.filters.length ? next.length - 1 : null)
          // A longer list means that a filter was added: from two filters to three, index 2 opens.
          // Changing or removing one doesn't lengthen the list, so no editor is asked to open.
          change({ filters: next })
        }}
        onSorts={sorts => change({ sorts })}
        opening={opening}
        onOpened={() => setOpening(null)}
        inNote={inNote}
      />
      <div className="mt-2">
        {isLoading && <SkeletonLines label={translate("common.loading")} lines={6} />}
        {!isLoading && shown.length > 0 && bodies[view.layout]()}
        {/* A board shows by its empty columns that there are no notes. */}
        {shown.every(({ objects: members }) => !members.length) &&
          !(groupsAreColumns && shown.length) && (
            <EmptyState icon={SearchX}>
              {translate("objects.noMatches", { type: translate("appSidebar.allObjects") })}
              {language === "en" ? "." : "。"}
            </EmptyState>
          )}
      </div>
      {isCut && count > preview.limit && (
        <PreviewFooter
          preview={preview}
          shown={preview.expanded ? count : shownCount(shown, collapsed)}
          total={count}
        />
      )}
      {batch.ui}
    </div>
  )
}

/** How many objects the user sees, without those in folded groups. */
const shownCount = (groups: readonly ViewGroup[], collapsed: readonly string[]): number =>
  distinctObjects(groups.filter(({ label, key }) => !label || !collapsed.includes(key))).length
