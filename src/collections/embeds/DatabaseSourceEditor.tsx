/** Chooses what a database collects: types of notes, and filters that hold in all of its views. */
import { useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { setDatabaseDefinition } from "#data/objects/updateObject.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  type DatabaseDefinition,
  databaseOf,
  defaultDatabaseViews,
  listedClassIds,
  parseDatabaseDefinition,
  type ViewFilter,
} from "#model/views/viewDefinitions.ts"
import { PropertyRow } from "#objects/properties/PropertyGrid.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { isRecord } from "#shared/lib/isRecord.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { FieldPicker } from "../controls/FieldPicker.tsx"
import { FilterBar } from "../controls/FilterBar.tsx"
import { FilterSummaryChips } from "../controls/FilterChip.tsx"
import { defaultNewFilter, filterFields } from "../views/fieldChoices.ts"
import { databaseScope, isFilterGone, scopeProperties } from "../views/scopeFields.ts"

/** The definition of a database whose types have been deleted, as far as it can still be used. */
const salvaged = ({ properties: { database } }: ObjectRecord): DatabaseDefinition => {
  // The parser gives nothing for a definition without types, so the first listed type is lent to
  // it. That way the filters and views that are still valid come through the same checks as usual.
  const kept =
    isRecord(database) &&
    parseDatabaseDefinition({ ...database, classIds: listedClassIds().slice(0, 1) })
  // The order of the spreads matters. Defaults come first, then whatever was kept, and the empty
  // classIds last, which takes the lent type out again. With kept filters [f] and views [v] the
  // result is [f], [v] and no types; if nothing could be kept, it is no filters and the default
  // views.
  return { filters: [], views: defaultDatabaseViews, ...(kept || {}), classIds: [] }
}

const ClassName = ({ classId }: { readonly classId: string }) => (
  <span className="inline-flex items-center gap-1.5">
    <ClassIcon classId={classId} className={classIconColor(classId)} />
    {classLabel(classId)}
  </span>
)

/**
 * Everything shown comes from the stored object, and each tick or filter change goes through
 * write, which stores a whole new definition. There is no draft, so a refused change leaves the
 * checkboxes as they were.
 */
export const DatabaseSourceEditor = ({ object }: { readonly object: ObjectRecord }) => {
  const definition = databaseOf(object)
  // Edits start from the salvaged definition too, so ticking one type is enough to make such a
  // database work again with its old filters and views.
  const current = definition ?? salvaged(object)
  const { classIds, filters } = current
  const { scope, fixed } = databaseScope(current)
  // The properties on offer depend on the types and the fixed filters, so they are worked out
  // again after each change of the source.
  const properties = scopeProperties(scope, fixed)
  const fields = filterFields(scope, properties, true)
  // The index of the filter that FilterBar should open, or null for none. It is set when a filter
  // is added and cleared once the bar has opened it.
  const [opening, setOpening] = useState<number | null>(null)
  // This disables the button that opens the popover and also each checkbox, so a popover that is
  // already open stops taking ticks when the object is no longer live.
  const isEditable = isLive(object)
  // Filters that are gone count as none, and so does an empty list. The popover then offers the
  // picker for a first filter instead of the bar.
  const hasFilters = !filters.every(isFilterGone)
  // The merged definition is parsed before it is stored. Unticking the last type gives an empty
  // list, which the parser refuses: nothing is written and a toast says that at least one is
  // needed.
  const write = (change: Partial<DatabaseDefinition>) => {
    const next = parseDatabaseDefinition({ ...current, ...change })
    if (next) setDatabaseDefinition(object.id, next).catch(toastFailure)
    else showToast(translate("database.atLeastOne"))
  }
  const setFilters = (next: readonly ViewFilter[]) => write({ filters: next })
  return (
    <PropertyRow name={translate("database.source")} property="database">
      <Popover>
        <PopoverTrigger asChild>
          <button
            type="button"
            disabled={!isEditable}
            aria-label={translate("database.source")}
            className="-ms-1.5 flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1 rounded-md px-1.5 text-start transition-colors hover:bg-accent"
          >
            {classIds.map(id => (
              <ClassName key={id} classId={id} />
            ))}
            {!definition && translate("database.missingSource")}
            {hasFilters && (
              <>
                <span className="text-muted-foreground">{translate("database.filter")}</span>
                <FilterSummaryChips filters={filters} properties={properties} />
              </>
            )}
          </button>
        </PopoverTrigger>
        <PopoverContent
          label={translate("database.source")}
          className="w-96 max-w-[calc(100vw-32px)]"
        >
          <div className="grid max-h-64 overflow-y-auto">
            {listedClassIds().map(id => (
              // biome-ignore lint/a11y/noLabelWithoutControl: The checkbox is a button that it labels.
              <label key={id} className="menu-row hover:bg-accent">
                <Checkbox
                  checked={classIds.includes(id)}
                  disabled={!isEditable}
                  onCheckedChange={isOn =>
                    write({
                      classIds:
                        isOn === true ? [...classIds, id] : classIds.filter(other => other !== id),
                    })
                  }
                />
                <ClassName classId={id} />
              </label>
            ))}
          </div>
          <div className="mt-2 grid justify-items-start gap-1.5 border-t border-border pt-2.5">
            <span className="text-xs text-muted-foreground">{translate("database.filter")}</span>
            {hasFilters ? (
              <FilterBar
                filters={filters}
                sorts={[]}
                fields={fields}
                sortFields={[]}
                properties={properties}
                inNote
                opening={opening}
                onOpened={() => setOpening(null)}
                onFilters={next => {
                  // Only a longer list means that a filter was added, and it is the last one:
                  // going from 2 to 3 filters opens index 2. Changing or removing a filter opens
                  // nothing.
                  if (next.length > filters.length) setOpening(next.length - 1)
                  setFilters(next)
                }}
                onSorts={() => {}}
              />
            ) : (
              <FieldPicker
                fields={fields}
                properties={properties}
                used={[]}
                onPick={field => {
                  // The new filter is appended, so its index is the present length. Filters that
                  // are gone stay in the list and count: with two of them, the new one has index
                  // 2.
                  setOpening(filters.length)
                  setFilters([...filters, defaultNewFilter(field, properties)])
                }}
                trigger={<Button size="sm">{translate("notesDb.addFilter")}</Button>}
              />
            )}
          </div>
        </PopoverContent>
      </Popover>
    </PropertyRow>
  )
}
