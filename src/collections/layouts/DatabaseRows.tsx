/** The table and the list. Both are virtualised lists of groups, objects and fields for new objects. */

import { ArrowDown, ArrowUp, EyeOff, ListFilter } from "lucide-react"
import { type PointerEvent, type ReactNode, useCallback, useMemo, useRef, useState } from "react"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { DatabaseView, ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { clamp } from "#shared/lib/clamp.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { rangePick, triState } from "../lists/rowSelection.ts"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"
import { columnWidth } from "../views/viewColumns.ts"
import type { ViewGroup } from "../views/viewGroups.ts"
import { FieldIcon, fieldLabel } from "../views/viewLabels.tsx"
import { GroupHeader, NewItemField } from "./GroupHeader.tsx"
import { ListRow, TableRow } from "./ObjectRows.tsx"
import { type DatabaseRow, databaseRows } from "./rowModel.ts"
import { PickBox, type RowPick, type RowPicks } from "./rowPicks.tsx"
import { TableScroller } from "./TableScroller.tsx"
import "./layouts.css"

// The head of a column. It sorts, filters and hides the column, and changes its width

interface ColumnActions {
  /** The field behind the column. Null if the view can't be sorted or filtered by it. */
  readonly sortOf: (column: string) => ViewSort["field"] | null
  /** The rules by which the view is sorted now. Earlier ones count more. */
  readonly sorts: readonly ViewSort[]
  /**
   * Null means that the menu of this column has no filter entry.
   */
  readonly filterOf: (column: string) => ViewFilter["field"] | null
  /**
   * Called with the result of sortOf, so it is reached only for columns where that isn't null.
   */
  readonly onSort: (field: ViewSort["field"], desc: boolean) => void
  readonly onFilter: (field: ViewFilter["field"]) => void
  /**
   * Not reached for the title, whose menu has no entry to hide it.
   */
  readonly onHide: (column: string) => void
  /**
   * Gets the final width of a drag in whole pixels, between the limits of widthRange.
   */
  readonly onWidth: (column: string, width: number) => void
}

interface ColumnHeaderProps extends ColumnActions {
  readonly column: string
  /** Absent for the title, which gets the remaining width. */
  readonly width?: number
  readonly properties: readonly PropertyDefinition[]
}

/**
 * Pixels. A column whose width in the view lies outside these limits keeps it until it is dragged.
 */
const widthRange = { min: 60, max: 600 }

/**
 * Takes just the first of the sort rules. A column whose field comes second in the list is sorted
 * too, but gets no aria-sort, which names the leading column for screen readers. With no rules
 * sorted is undefined, and the attribute is left out.
 */
const ColumnHeader = ({
  column,
  width,
  properties,
  sortOf,
  sorts: [sorted],
  filterOf,
  onSort,
  onFilter,
  onHide,
  onWidth,
}: ColumnHeaderProps) => {
  /** The width while the user drags. The view is changed only at the end. */
  const [liveWidth, setLiveWidth] = useState<number | null>(null)
  const label = fieldLabel(column, properties)
  const sort = sortOf(column)
  const filter = filterOf(column)

  // The drag lives in local state until it ends. Moving the pointer therefore redraws this head
  // alone and doesn't send each step to the view.
  const startResize = (event: PointerEvent<HTMLElement>) => {
    // The width as drawn, which may differ from the width prop when the table is stretched.
    // Starting from it keeps the edge from jumping at the first move.
    const start = event.currentTarget.parentElement!.offsetWidth
    if (!start) return
    // Shared by move and end. State wouldn't do, since end keeps the liveWidth of the render in
    // which the drag started.
    let next = start
    startPointerDrag(event, {
      move: (_, dx) => {
        // Clamped on each move, so the width shown is the width saved. From 580, a dx of 50 gives
        // 630, which becomes 600.
        next = clamp(Math.round(start + dx), widthRange.min, widthRange.max)
        setLiveWidth(next)
      },
      end: release => {
        setLiveWidth(null)
        // No call after a press without movement, nor after a drag back to the start, so neither
        // writes a width to the view.
        if (release && next !== start) onWidth(column, next)
      },
    })
  }

  // The head of the title is told apart by its missing width: it gets the class title-cell and no
  // handle.
  return (
    <th
      scope="col"
      aria-sort={
        sort && sort === sorted?.field ? (sorted.desc ? "descending" : "ascending") : undefined
      }
      style={{ width: liveWidth ?? width }}
      className={width === undefined ? "title-cell" : "relative"}
    >
      <Menu>
        <MenuTrigger asChild>
          <button
            type="button"
            data-column-header={column}
            className="inline-flex h-7 max-w-full items-center gap-1.5 rounded-sm px-1.5 hover:bg-accent aria-expanded:bg-accent touch:h-9"
          >
            <FieldIcon field={column} properties={properties} className="size-3.5 opacity-70" />
            <span className="truncate">{label}</span>
          </button>
        </MenuTrigger>
        <MenuContent>
          {sort && (
            <>
              <MenuItem onSelect={() => onSort(sort, false)}>
                <ArrowUp aria-hidden />
                {translate("notesDb.sortAsc")}
              </MenuItem>
              <MenuItem onSelect={() => onSort(sort, true)}>
                <ArrowDown aria-hidden />
                {translate("notesDb.sortDesc")}
              </MenuItem>
            </>
          )}
          {filter && (
            <MenuItem onSelect={() => onFilter(filter)}>
              <ListFilter aria-hidden />
              {translate("notesDb.filterThis")}
            </MenuItem>
          )}
          {column !== "title" && (
            <>
              {(sort || filter) && <MenuSeparator />}
              <MenuItem onSelect={() => onHide(column)}>
                <EyeOff aria-hidden />
                {translate("notesDb.hideColumn")}
              </MenuItem>
            </>
          )}
        </MenuContent>
      </Menu>
      {width !== undefined && (
        <div
          role="separator"
          aria-orientation="vertical"
          aria-label={translate("notesDb.resizeColumn", { name: label })}
          className="column-resize"
          onPointerDown={startResize}
        />
      )}
    </th>
  )
}

interface DatabaseRowsProps extends ColumnActions {
  readonly groups: readonly ViewGroup[]
  readonly layout: "table" | "list"
  /**
   * Property columns in the order they are shown. The title isn't expected among them, since the
   * table adds it in front by itself.
   */
  readonly columns: readonly string[]
  /** What the view is grouped by. Rows of a list don't repeat it. */
  readonly group: string
  readonly properties: readonly PropertyDefinition[]
  readonly widths: DatabaseView["widths"]
  /**
   * Keys of the groups that are folded, compared with the key of each ViewGroup.
   */
  readonly collapsed: readonly string[]
  readonly titleOf: (id: string) => string
  readonly liveTag: (id: string) => boolean
  readonly canCreate: (group: ViewGroup) => boolean
  readonly onCollapse: (key: string) => void
  readonly onCreate: (group: ViewGroup, title: string) => Promise<TitleAnswer>
  /**
   * Without it rows can't be selected: the table then has neither the column of checkboxes at the
   * start nor the one for buttons at the end.
   */
  readonly pick?: RowPicks | undefined
}

/**
 * Pixels for each kind of row. The virtual window computes its spacers from these numbers, so they
 * have to agree with the drawn heights or the scroll position drifts. Cards have an entry for the
 * sake of the row type, but neither layout here draws them.
 */
const rowHeights = { group: 36, object: 40, add: 40, cards: 0 } as const

/** The space for checkboxes and buttons of rows that can be selected. */
const pickWidths = { box: 28, actions: 36 }
/** The least width of the names. On a phone they leave room for the column beside them. */
const titleWidths = { phone: 160, wide: 240 }

/**
 * The state of each row's checkbox. A record stays the same value until it changes, so that
 * other rows aren't drawn again.
 */
const useRowPicks = (rows: readonly DatabaseRow[], pick: RowPicks | undefined) => {
  // Key of the row picked last, from which a pick with shift extends. It holds a row key, not an
  // object id, because a range is a stretch of rows.
  const anchor = useRef<string | null>(null)
  // Lets the callbacks below keep their identity for good and still read the rows and the
  // selection of the latest render.
  const latest = useRef({ rows, pick })
  latest.current = { rows, pick }
  // The record last handed out for each row key, kept to compare the next one with.
  const known = useRef(new Map<string, RowPick>())

  // A function instead of a boolean. A boolean would change in every record as soon as the first
  // object is selected, and all rows would be drawn again.
  const isPicking = useCallback(() => Boolean(latest.current.pick?.selected.size), [])
  // Sets one row, or with shift the stretch between the anchor and this row. The whole stretch
  // takes the new state of the row that was clicked: if row 5 is unselected and the anchor is row
  // 2, the ids that rangePick returns all become selected.
  const onPick = useCallback((key: string, shift: boolean) => {
    const { rows: now, pick: picks } = latest.current
    // Only object rows have an id. Heads of groups and fields for new objects give undefined when
    // rangePick asks for theirs.
    const objects = new Map(
      now.flatMap(row => (row.kind === "object" ? [[row.key, row.object.id] as const] : [])),
    )
    const id = objects.get(key)
    // The key may belong to a row that has gone since it was drawn, or selecting may have been
    // turned off. Then the anchor stays as it was too.
    if (!picks || id === undefined) return
    const ids = shift
      ? rangePick(
          now.map(row => row.key),
          each => objects.get(each),
          anchor.current,
          key,
        )
      : [id]
    picks.set(ids, !picks.selected.has(id))
    // Moved only after the range was computed, which still needs the previous anchor.
    anchor.current = key
  }, [])

  // Called for each drawn row while rendering. It reads pick from this render, whereas the
  // callbacks read it through latest.
  return (rowKey: string, { id }: ObjectRecord): RowPick | undefined => {
    if (!pick) return undefined
    const next: RowPick = {
      rowKey,
      checked: pick.selected.has(id),
      isPicking,
      onPick,
      onMenu: pick.onMenu,
      actionsOf: pick.actionsOf,
    }
    const before = known.current.get(rowKey)
    // Compares field by field. After one checkbox changes, just the rows of that object get a new
    // record, provided that onMenu and actionsOf are the same functions as before. If the caller
    // made those anew at each render, every record would be replaced.
    const isSame =
      before && (Object.keys(next) as (keyof RowPick)[]).every(name => next[name] === before[name])
    if (isSame) return before
    known.current.set(rowKey, next)
    return next
  }
}

export const DatabaseRows = (props: DatabaseRowsProps) => {
  const { groups, layout, columns, properties, widths, collapsed, canCreate, pick } = props
  // Key of the group whose field for a new object is open. It is one value for the whole view, so
  // opening one closes another, and it outlasts a row that is scrolled out of the window.
  const [adding, setAdding] = useState<string | null>(null)
  // Keeps the list of rows while its inputs are the same. That only helps if the caller passes a
  // canCreate that doesn't change with each render.
  const rows = useMemo(
    () => databaseRows(groups, collapsed, canCreate),
    [groups, collapsed, canCreate],
  )
  const rowPick = useRowPicks(rows, pick)
  const isPhone = useIsPhoneWidth()
  // Gives the rows to draw and the heights that stand in for those above and below them. The ref
  // goes on the element that holds the rows: the div of the list or the tbody of the table.
  const { ref, items, before, after } = useVirtualWindow({
    count: rows.length,
    sizeOf: index => rowHeights[rows[index]!.kind],
    keyOf: index => rows[index]!.key,
  })

  // Shared by both layouts; the table wraps the result in a cell that spans all columns.
  const groupRow = (group: ViewGroup) => (
    <GroupHeader
      group={group}
      isCollapsed={collapsed.includes(group.key)}
      onCollapse={props.onCollapse}
      pick={pick}
    />
  )
  const addRow = (group: ViewGroup) => (
    // The plus sign stands in line with the arrows that fold the groups.
    <div
      className={`flex h-10 items-center ${pick ? "ps-3 [&>input]:ms-3.5" : "[&>button]:-ms-2.5"}`}
    >
      <NewItemField
        group={group}
        active={adding === group.key}
        onStart={() => setAdding(group.key)}
        onDone={() => setAdding(null)}
        onCreate={props.onCreate}
      />
    </div>
  )
  // An empty string puts the bare attribute data-picking on the list, and undefined leaves it out.
  // The table turns the same value into a boolean.
  const picking = pick?.selected.size ? "" : undefined
  // An index without a row falls away here, so the code below needs no check for it.
  const shown = items.flatMap(({ index }) => rows[index] ?? [])

  if (layout === "list") {
    return (
      <div ref={ref} data-list-view="" data-picking={picking} className="text-sm">
        <div aria-hidden style={{ height: before }} />
        {shown.map(row => {
          if (row.kind === "group") return <div key={row.key}>{groupRow(row.group)}</div>
          if (row.kind === "add") return <div key={row.key}>{addRow(row.group)}</div>
          if (row.kind !== "object") return null
          return (
            <ListRow
              key={row.key}
              object={row.object}
              columns={columns}
              skip={props.group}
              pick={rowPick(row.key, row.object)}
            />
          )
        })}
        <div aria-hidden style={{ height: after }} />
      </div>
    )
  }

  const widthOf = (column: string) => columnWidth(column, widths, properties)
  const titleWidth = titleWidths[isPhone ? "phone" : "wide"]
  // Below this width the table doesn't shrink further. With two columns of 100 each, checkboxes
  // and a wide screen it is 240 + 200 + 28 + 36 = 504.
  const minWidth =
    titleWidth +
    columns.reduce((sum, column) => sum + widthOf(column), 0) +
    (pick ? pickWidths.box + pickWidths.actions : 0)
  // The title counts as one, the checkbox and the buttons as two more. Two columns make 3, or 5
  // when rows can be selected. It must match the cells of the head, or full-width rows end too
  // early.
  const span = columns.length + (pick ? 3 : 1)
  // A table body takes only rows, so the empty space is a row as well. Padding and border are zero
  // to keep them from adding to the computed height.
  const spacer = (height: number) => (
    <tr aria-hidden>
      <td colSpan={span} style={{ height, padding: 0, border: 0 }} />
    </tr>
  )
  const wide = (key: string, content: ReactNode) => (
    <tr key={key}>
      <td colSpan={span}>{content}</td>
    </tr>
  )
  // Taken from all rows, not just the drawn ones, so that the box in the head also covers what is
  // scrolled out of sight. The Set counts an object once even if it stands in several groups.
  const ids = [...new Set(rows.flatMap(row => (row.kind === "object" ? row.object.id : [])))]
  // The box in the head selects all ids unless this is exactly true, so a partial selection is
  // completed first and a second click clears it.
  const state = pick ? triState(pick.selected, ids) : false
  return (
    <TableScroller width={minWidth} titleWidth={titleWidth} isPicking={picking !== undefined}>
      <table className="database-table" style={{ minWidth }}>
        <thead className="pick-host">
          <tr>
            {pick && (
              <th style={{ width: pickWidths.box }}>
                <PickBox
                  label={translate("batchTrash.selectAll")}
                  checked={state}
                  disabled={!ids.length}
                  onPick={() => pick.set(ids, state !== true, true)}
                />
              </th>
            )}
            <ColumnHeader {...props} column="title" />
            {columns.map(column => (
              <ColumnHeader key={column} {...props} column={column} width={widthOf(column)} />
            ))}
            {pick && <th aria-hidden style={{ width: pickWidths.actions }} />}
          </tr>
        </thead>
        <tbody ref={ref}>
          {spacer(before)}
          {shown.map(row => {
            if (row.kind === "group") return wide(row.key, groupRow(row.group))
            if (row.kind === "add") return wide(row.key, addRow(row.group))
            if (row.kind !== "object") return null
            return (
              <TableRow
                key={row.key}
                object={row.object}
                columns={columns}
                properties={properties}
                titleOf={props.titleOf}
                liveTag={props.liveTag}
                pick={rowPick(row.key, row.object)}
              />
            )
          })}
          {spacer(after)}
        </tbody>
      </table>
    </TableScroller>
  )
}
