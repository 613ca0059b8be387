/** The rules by which a view is sorted. Earlier ones count more. */
import { ChevronDown, GripVertical, Plus, X } from "lucide-react"
import type { ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { ViewSort } from "#model/views/viewDefinitions.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { reorderIds } from "#shared/lib/reorderIds.ts"
import { defaultSortDesc } from "../views/fieldChoices.ts"
import { FieldIcon, fieldLabel, sortDirectionLabel } from "../views/viewLabels.tsx"

type SortField = ViewSort["field"]

interface SortEditorProps {
  /**
   * Each field may occur once at most, since the field serves as the React key and as the id for
   * dragging.
   */
  readonly sorts: readonly ViewSort[]
  /**
   * All fields that can be sorted by, including those in use; the editor takes out the used ones
   * itself.
   */
  readonly fields: readonly SortField[]
  readonly properties: readonly PropertyDefinition[]
  readonly onChange: (sorts: readonly ViewSort[]) => void
}

/**
 * Keeps no copy of the rules: each edit builds a new list, hands it to `onChange` and shows when
 * it comes back as `sorts`. The menus offer only unused fields, besides a row's own, which keeps
 * the fields distinct.
 */
export const SortEditor = ({ sorts, fields, properties, onChange }: SortEditorProps) => {
  // The ids of the dragged row and its target are fields, so the second argument tells
  // `reorderIds` how to read the id of a rule. `after` says on which side of the target the row
  // lands. A new position changes the rank of the rule.
  const drag = useDragReorder<HTMLUListElement>((dragged, target, after) =>
    onChange(reorderIds(sorts, ({ field }) => field, dragged, target, after)),
  )
  // With the fields a, b and c and one rule for b, this gives a and c. Without rules it gives all
  // fields, and once it is empty the button for adding a rule disappears.
  const unused = fields.filter(field => sorts.every(sort => sort.field !== field))
  // Serves both a new rule and a row that gets another field. The direction chosen before is
  // dropped then, even if the same field is picked again, because the default depends on the
  // field.
  const ruleFor = (field: SortField): ViewSort => ({
    field,
    desc: defaultSortDesc(field, properties),
  })
  // A plain function that is called, not a component. A component defined in here would be a new
  // type on each render, so React would mount its menu anew and lose the open state.
  const fieldMenu = (
    trigger: ReactNode,
    offered: readonly SortField[],
    onPick: (f: SortField) => void,
  ) => (
    <Menu>
      <MenuTrigger asChild>{trigger}</MenuTrigger>
      <MenuContent>
        {offered.map(field => (
          <MenuItem key={field} onSelect={() => onPick(field)}>
            <FieldIcon field={field} properties={properties} />
            {fieldLabel(field, properties)}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  )
  return (
    <div className="grid gap-1.5">
      <h3 className="text-xs font-medium text-muted-foreground">
        {translate("notesDb.sortRules")}
      </h3>
      {!sorts.length && (
        <p className="py-1 text-muted-foreground">{translate("notesDb.noSorts")}</p>
      )}
      <ul ref={drag.list} className="grid gap-1">
        {sorts.map((sort, index) => {
          // Replaces the rule in its place, so changing the field or direction keeps its rank.
          // `with` copies the list and leaves the prop as it is.
          const change = (next: ViewSort) => onChange(sorts.with(index, next))
          // The marker belongs to the row that a drag would drop next to. The other rows get null
          // and thus no `data-drop` attribute.
          const marker = drag.marker?.id === sort.field ? drag.marker : null
          return (
            <li
              key={sort.field}
              data-drag-id={sort.field}
              data-drop={marker ? (marker.after ? "after" : "before") : undefined}
              className="drop-row flex items-center gap-1"
            >
              <IconButton
                size="sm"
                label={translate("notesDb.dragToReorder")}
                className="cursor-grab"
                {...drag.handle(sort.field)}
              >
                <GripVertical aria-hidden className="size-3.5" />
              </IconButton>
              {fieldMenu(
                <Button size="sm" className="min-w-0 flex-1 justify-start!">
                  <FieldIcon field={sort.field} properties={properties} />
                  <span className="truncate">{fieldLabel(sort.field, properties)}</span>
                  <ChevronDown aria-hidden className="ms-auto size-3.5 opacity-60" />
                </Button>,
                [sort.field, ...unused],
                field => change(ruleFor(field)),
              )}
              <Button size="sm" onClick={() => change({ ...sort, desc: !sort.desc })}>
                {sortDirectionLabel(sort.field, sort.desc, properties)}
              </Button>
              <IconButton
                size="sm"
                label={translate("notesDb.removeSort")}
                onClick={() => onChange(sorts.toSpliced(index, 1))}
              >
                <X aria-hidden className="size-3.5" />
              </IconButton>
            </li>
          )
        })}
      </ul>
      {unused.length > 0 && (
        <div className="border-t border-border pt-1.5">
          {fieldMenu(
            <Button look="quiet" size="sm" className="-ms-2.5">
              <Plus aria-hidden className="size-3.5" />
              {translate("notesDb.addSort")}
            </Button>,
            unused,
            field => onChange([...sorts, ruleFor(field)]),
          )}
        </div>
      )}
    </div>
  )
}
