/** The filters and the order of a view, below its tabs. */
import { ArrowDown, ArrowUp, Plus } from "lucide-react"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { defaultNewFilter } from "../views/fieldChoices.ts"
import { isFilterGone } from "../views/scopeFields.ts"
import { fieldLabel, sortDirectionLabel } from "../views/viewLabels.tsx"
import { FieldPicker } from "./FieldPicker.tsx"
import { chipClass, FilterChip } from "./FilterChip.tsx"
import { SortEditor } from "./SortEditor.tsx"

interface FilterBarProps {
  /**
   * Filters whose field is gone stay in this list and are only left out of the display, so an
   * index here counts them too.
   */
  readonly filters: readonly ViewFilter[]
  readonly sorts: readonly ViewSort[]
  readonly fields: readonly ViewFilter["field"][]
  readonly sortFields: readonly ViewSort["field"][]
  readonly properties: readonly PropertyDefinition[]
  /**
   * Gets the whole new list, not just the filter that changed. The lists are built with `with`,
   * `toSpliced` and spreads, so the current prop is never altered.
   */
  readonly onFilters: (filters: readonly ViewFilter[]) => void
  readonly onSorts: (sorts: readonly ViewSort[]) => void
  /** The index of the filter whose editor opens by itself. */
  readonly opening: number | null
  /**
   * Called when the editor of a chip closes, also on the way to removing its filter. The owner can
   * reset `opening` then.
   */
  readonly onOpened: () => void
  readonly inNote?: boolean
}

/**
 * Chips are keyed by index and field, so a changed value keeps the chip mounted and its editor
 * open, while removing a filter remounts those after it. Each chip edits by its index in the full
 * list: of three filters with the second one gone, the third still has index 2, and removing it
 * leaves the first two. Picking a field appends a filter even if that field is used already.
 * Clearing passes an empty list, which drops the gone filters as well.
 */
export const FilterBar = ({
  filters,
  sorts,
  fields,
  sortFields,
  properties,
  onFilters,
  onSorts,
  opening,
  onOpened,
  inNote = false,
}: FilterBarProps) => {
  const [sort] = sorts
  // For an empty list `every` answers true, so no filters and only gone filters both count as
  // having none.
  const hasFilters = !filters.every(isFilterGone)
  // The button that adds a filter goes away too, so a first filter or sort has to come from
  // outside this bar.
  if (!sort && !hasFilters) return null
  const Arrow = sort?.desc ? ArrowDown : ArrowUp
  // The button names just the first sort and counts the others: three sorts give 2. Without sorts
  // this is -1, but then the button isn't drawn.
  const rest = sorts.length - 1
  return (
    <div data-filter-bar="" className="flex flex-wrap items-center gap-1.5 py-1.5">
      {sort && (
        <Popover>
          <PopoverTrigger asChild>
            <button
              type="button"
              className={`${chipClass} text-muted-foreground hover:bg-accent aria-expanded:bg-accent`}
            >
              <Arrow aria-hidden className="size-3.5 flex-none" />
              <span className="truncate">
                {labelled(
                  fieldLabel(sort.field, properties),
                  sortDirectionLabel(sort.field, sort.desc, properties),
                )}
                {rest > 0 && ` ${translate("notesDb.moreSorts", { count: rest })}`}
              </span>
            </button>
          </PopoverTrigger>
          <PopoverContent label={translate("notesDb.sortRules")} className="w-80">
            <SortEditor
              sorts={sorts}
              fields={sortFields}
              properties={properties}
              onChange={onSorts}
            />
          </PopoverContent>
        </Popover>
      )}
      {sort && hasFilters && <span aria-hidden className="h-4 w-px bg-border" />}
      {filters.map((rule, index) =>
        isFilterGone(rule) ? null : (
          <FilterChip
            key={`${index}:${rule.field}`}
            rule={rule}
            properties={properties}
            defaultOpen={index === opening}
            onOpened={onOpened}
            onChange={next => onFilters(filters.with(index, next))}
            onRemove={() => onFilters(filters.toSpliced(index, 1))}
            inNote={inNote}
          />
        ),
      )}
      <FieldPicker
        fields={fields}
        properties={properties}
        used={filters.map(({ field }) => field)}
        onPick={field => onFilters([...filters, defaultNewFilter(field, properties)])}
        trigger={
          <button
            type="button"
            className={`${chipClass} border border-dashed border-control/60 text-muted-foreground hover:bg-accent`}
          >
            <Plus aria-hidden className="size-3.5" />
            {translate("notesDb.addFilter")}
          </button>
        }
      />
      {hasFilters && (
        <button
          type="button"
          className={`${chipClass} text-muted-foreground hover:bg-accent`}
          onClick={() => onFilters([])}
        >
          {translate("notesDb.clearFilters")}
        </button>
      )}
    </div>
  )
}
