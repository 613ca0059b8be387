/** The layout, the groups and the columns of a view. */

import { ChevronDown, GripVertical } from "lucide-react"
import type { ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { isLabelProperty, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import { viewLayouts } from "#model/views/viewLayouts.ts"
import { Button } from "#shared/controls/Button.tsx"
import {
  Menu,
  MenuContent,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Switch } from "#shared/controls/Switch.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import { type CollectionScope, propertyOfField } from "../views/scopeFields.ts"
import { isFixedColumn } from "../views/viewColumns.ts"
import { defaultGroupOf, groupLabel } from "../views/viewGroups.ts"
import { FieldIcon, fieldLabel, LayoutIcon, layoutLabel, layouts } from "../views/viewLabels.tsx"

interface ViewSettingsPanelProps {
  readonly view: DatabaseView
  readonly scope: CollectionScope
  readonly properties: readonly PropertyDefinition[]
  /**
   * The group in effect, not the stored one, which may be null. The menu needs a real key to mark
   * the current choice.
   */
  readonly group: string
  readonly groups: readonly string[]
  /**
   * The visible columns in their order, including those that the current layout doesn't offer
   * here.
   */
  readonly columns: readonly string[]
  /**
   * What the scope can show. The panel lists those that aren't in columns yet under the visible
   * ones.
   */
  readonly available: readonly string[]
  /**
   * Gets just the changed parts of the view, so a new layout leaves the filters, columns and
   * groups as they are.
   */
  readonly onChange: (patch: Partial<DatabaseView>) => void
}

const Heading = ({ children }: { readonly children: ReactNode }) => (
  <h3 className="text-xs font-medium text-muted-foreground">{children}</h3>
)

export const ViewSettingsPanel = ({
  view,
  scope,
  properties,
  group,
  groups,
  columns,
  available,
  onChange,
}: ViewSettingsPanelProps) => {
  // Taken from the layout of the view, so choosing another layout also changes the offered columns
  // and the wording of the headings.
  const { groupsAreColumns, hasCards } = viewLayouts[view.layout]
  const setColumns = (next: readonly string[]) => onChange({ columns: next })
  // Decides which columns have a row in the panel, and changes nothing in the view. A column that
  // a list doesn't offer stays in columns and has its row again once the layout is a table.
  const isOffered = (column: string) => {
    // Cards show neither the type, which their icon says, nor times.
    if (hasCards) return column === "tags" || !isFixedColumn(column)
    // A table has room for each column, and a list keeps the two times besides labels.
    if (view.layout === "table" || column === "created" || column === "updated") return true
    // A row of a list has room only for labels.
    const property = propertyOfField(column, properties)
    // A field without a property definition gives undefined and isn't offered in a list.
    return property !== undefined && isLabelProperty(property)
  }
  // Reorders the full list of columns and not just the offered rows. Columns without a row in this
  // layout are therefore kept when others are dragged.
  const drag = useDragReorder<HTMLUListElement>((dragged, target, after) =>
    setColumns(reorderIds(columns, column => column, dragged, target, after)),
  )
  // Stores null when the default group is picked outside a board, so the view goes on following
  // the default of its class. On a board the key is stored as it is, even if it equals that
  // default.
  const setGroup = (key: string) => {
    const isDefault = !groupsAreColumns && key === defaultGroupOf(scope.classId)
    // The folded groups are forgotten, since other groups have other keys.
    onChange({ group: isDefault ? null : key, collapsed: [] })
  }
  // Draws one row for both lists. Just a visible column gets the drag id and the handle, since a
  // hidden one has no place in the order. An empty span of the handle's width keeps the icons
  // aligned. Switching a column on appends it: with "tags" and "created" visible, "updated" comes
  // third. Switching it off removes it from the full list.
  const columnRow = (column: string, isShown: boolean) => {
    // The marker belongs to one column at a time, so the other rows get no drop line.
    const marker = drag.marker?.id === column ? drag.marker : null
    const label = fieldLabel(column, properties)
    return (
      <li
        key={column}
        data-drag-id={isShown ? column : undefined}
        data-drop={marker ? (marker.after ? "after" : "before") : undefined}
        className="drop-row flex h-7.5 items-center gap-2 touch:h-11"
      >
        {isShown ? (
          <button
            type="button"
            aria-label={translate("notesDb.dragToReorder")}
            className="touch-area relative -ms-1 cursor-grab text-muted-foreground opacity-60 hover:opacity-100"
            {...drag.handle(column)}
          >
            <GripVertical aria-hidden className="size-3.5" />
          </button>
        ) : (
          <span className="-ms-1 w-3.5" />
        )}
        <FieldIcon field={column} properties={properties} className="size-3.5 opacity-70" />
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <Switch
          aria-label={label}
          checked={isShown}
          onCheckedChange={() =>
            setColumns(isShown ? columns.filter(key => key !== column) : [...columns, column])
          }
        />
      </li>
    )
  }
  // The title has a fixed row whose switch is on and disabled, since it isn't part of columns and
  // can't be hidden. Of the two lists below it, the first holds the visible columns and carries
  // the drag ref, so rows can't be dragged into the second. The switch moves a column between
  // them.
  return (
    <div data-view-settings="" className="grid grid-cols-1 gap-3">
      <section className="grid grid-cols-1 gap-1.5">
        <Heading>{translate("notesDb.layout")}</Heading>
        <SegmentedControl
          label={translate("notesDb.layout")}
          value={view.layout}
          options={layouts.map(layout => ({
            value: layout,
            label: (
              <>
                <LayoutIcon layout={layout} className="size-3.5" />
                {layoutLabel(layout)}
              </>
            ),
          }))}
          onChange={layout => onChange({ layout })}
        />
      </section>
      <div className="flex items-center justify-between gap-2">
        <Heading>{translate(groupsAreColumns ? "notesDb.boardGroup" : "notesDb.group")}</Heading>
        <Menu>
          <MenuTrigger asChild>
            <Button size="sm">
              {groupLabel(group, properties)}
              <ChevronDown aria-hidden className="size-3.5 opacity-60" />
            </Button>
          </MenuTrigger>
          <MenuContent align="end">
            <MenuRadioGroup value={group} onValueChange={setGroup}>
              {groups.map(key => (
                <MenuRadioItem key={key} value={key}>
                  {groupLabel(key, properties)}
                </MenuRadioItem>
              ))}
            </MenuRadioGroup>
          </MenuContent>
        </Menu>
      </div>
      <section className="grid grid-cols-1 gap-1">
        <Heading>{translate(hasCards ? "notesDb.cardColumns" : "notesDb.columns")}</Heading>
        <div className="flex h-7.5 items-center gap-2 touch:h-11">
          <span className="-ms-1 w-3.5" />
          <FieldIcon field="title" properties={properties} className="size-3.5 opacity-70" />
          <span className="flex-1">{translate("notesDb.titleField")}</span>
          <Switch checked disabled aria-label={translate("notesDb.titleField")} />
        </div>
        <ul ref={drag.list}>{columns.filter(isOffered).map(column => columnRow(column, true))}</ul>
        <ul>
          {available
            .filter(column => !columns.includes(column) && isOffered(column))
            .map(column => columnRow(column, false))}
        </ul>
      </section>
      <p className="text-xs text-muted-foreground">{translate("notesDb.openHint")}</p>
    </div>
  )
}
