/** The head of a column: sorts, filters and hides it, and changes its width. */
import { ArrowDown, ArrowUp, EyeOff, ListFilter } from "lucide-react"
import { type PointerEvent, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { clamp } from "#shared/lib/clamp.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { FieldIcon, fieldLabel } from "../views/viewLabels.tsx"

export interface ColumnActions {
  /** The field that the column stands for, when the view can be sorted or filtered by it. */
  readonly sortOf: (column: string) => ViewSort["field"] | null
  /**
   * Null leaves the filter entry out of the menu. It is asked apart from sortOf, so a column may
   * offer one entry without the other.
   */
  readonly filterOf: (column: string) => ViewFilter["field"] | null
  /**
   * Gets the field that sortOf returned, not the name of the column; desc is false for the upper
   * menu entry and true for the lower one.
   */
  readonly onSort: (field: ViewSort["field"], desc: boolean) => void
  readonly onFilter: (field: ViewFilter["field"]) => void
  readonly onHide: (column: string) => void
  /**
   * Gets a whole number of pixels within widthRange. It is called from the end of a drag, not
   * while the pointer moves, and not if the width ends where it began.
   */
  readonly onWidth: (column: string, width: number) => void
}

interface ColumnHeaderProps extends ColumnActions {
  readonly column: string
  /** Absent for the title, which takes what is left. */
  readonly width?: number
  /**
   * Needed to find the label and the icon that belong to the column.
   */
  readonly properties: readonly PropertyDefinition[]
}

/**
 * Limits in pixels for a dragged width. They apply to the pointer's moves here, not to a width
 * that comes in as a prop.
 */
const widthRange = { min: 60, max: 600 }

export const ColumnHeader = ({
  column,
  width,
  properties,
  sortOf,
  filterOf,
  onSort,
  onFilter,
  onHide,
  onWidth,
}: ColumnHeaderProps) => {
  /** While it is dragged; the view learns of it at the end. */
  const [liveWidth, setLiveWidth] = useState<number | null>(null)
  const label = fieldLabel(column, properties)
  // Null hides both sort entries. Together with filter it also decides whether a separator stands
  // above the entry that hides the column.
  const sort = sortOf(column)
  const filter = filterOf(column)

  // Measures the head, follows the pointer in local state and reports one final width. The handle
  // that calls this is drawn only when the column has a width, so the title can't be resized.
  const startResize = (event: PointerEvent<HTMLElement>) => {
    // The handle is a direct child of the th, so its parent is the element to measure. This must
    // be read here, because React clears currentTarget once the handler is done.
    const start = event.currentTarget.parentElement!.offsetWidth
    // A head that takes up no space measures 0, which is no base for a drag.
    if (!start) return
    // A plain variable, because both callbacks come from the render in which the drag began and
    // would see the old liveWidth of that render.
    let next = start
    startPointerDrag(event, {
      move: (_, dx) => {
        // The distance is added to the width at the start, not to the last one, so rounding
        // doesn't add up. From 120, a dx of -80 gives 40, which becomes 60.
        next = clamp(Math.round(start + dx), widthRange.min, widthRange.max)
        setLiveWidth(next)
      },
      end: release => {
        // Without this the local width would go on hiding the one from the view.
        setLiveWidth(null)
        // A drag that ends without a release is dropped, and the column falls back to the width
        // from its props.
        if (release && next !== start) onWidth(column, next)
      },
    })
  }

  return (
    <th scope="col" style={{ width: liveWidth ?? width }} className="relative">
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
