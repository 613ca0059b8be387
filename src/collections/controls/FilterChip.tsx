/** A filter of a view, with the editor that it opens. */
import { Check, ChevronDown } from "lucide-react"
import { useEffect, useMemo, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { DateFilter, ValueFilter, ViewFilter } from "#model/views/viewDefinitions.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { dateFilterPresets, fieldOps, sameDatePreset } from "../views/fieldChoices.ts"
import { isDateFilter, isFilterGone } from "../views/scopeFields.ts"
import { dateFilterLabel, FieldIcon, fieldLabel } from "../views/viewLabels.tsx"
import { filterLabel, filterValueOptions, ValueFinder } from "./filterValues.tsx"

interface FilterChipProps {
  readonly rule: ViewFilter
  /**
   * Needed to turn a field into its label and icon, and to find the operators it offers.
   */
  readonly properties: readonly PropertyDefinition[]
  /** The filter was just added. Its editor opens at once, since it has no value yet. */
  readonly defaultOpen: boolean
  /**
   * Called on closing, not on opening. `defaultOpen` has to become false before it can open this
   * chip a second time.
   */
  readonly onOpened: () => void
  readonly onChange: (rule: ViewFilter) => void
  readonly onRemove: () => void
  readonly inNote?: boolean
}

/**
 * `ValueEditor` looks up each operator that `fieldOps` answers, so a new operator needs an entry
 * here. `as const` keeps the keys of the texts as literal types for `translate`.
 */
const opLabels = {
  contains: "notesDb.opContains",
  is: "notesDb.opIs",
  not: "notesDb.opNot",
  empty: "notesDb.opEmpty",
  notEmpty: "notesDb.opNotEmpty",
} as const

interface DateEditorProps {
  readonly rule: DateFilter
  readonly inNote: boolean
  readonly onChange: (rule: ViewFilter) => void
}

/**
 * A click replaces the whole rule with the preset and merges nothing from the old one. The editor
 * stays open, and the new rule comes back as a prop to move the check mark. `sameDatePreset`
 * decides both the mark and the pressed state, so the two agree.
 */
const DateEditor = ({ rule, inNote, onChange }: DateEditorProps) => (
  <div className="-mx-2.25 grid">
    {dateFilterPresets(rule.field, inNote).map(preset => {
      // Just this preset gets a hint as its title; the others have none.
      const isThisDay = preset.op === "on" && preset.day === "this"
      return (
        <button
          key={JSON.stringify(preset)}
          type="button"
          aria-pressed={sameDatePreset(preset, rule)}
          title={isThisDay ? translate("query.thisDayHint") : undefined}
          onClick={() => onChange(preset)}
          className="menu-row hover:bg-accent"
        >
          {dateFilterLabel(preset)}
          {sameDatePreset(preset, rule) && <Check aria-hidden className="ms-auto" />}
        </button>
      )
    })}
  </div>
)

interface ValueEditorProps {
  readonly rule: ValueFilter
  readonly properties: readonly PropertyDefinition[]
  readonly inNote: boolean
  readonly onChange: (rule: ViewFilter) => void
}

/**
 * Changes go out through `onChange` and come back in `rule`. The text field is the exception: it
 * reads `rule.values[0]` on mount and then keeps its own text, so a later change of the rule from
 * elsewhere doesn't show in it. `FilterChip` keys this editor by the operator, which gives a fresh
 * field after a switch. For "empty" and "notEmpty" neither the field nor the finder is drawn.
 */
const ValueEditor = ({ rule, properties, inNote, onChange }: ValueEditorProps) => {
  const objects = useOutlineStore(state => state.objects)
  // An iterator from `values()` can be read just once, so a new one is taken inside the callback.
  // The options are worked out again after each toggle too, because `rule` is then a new object.
  const options = useMemo(
    () => filterValueOptions(rule, properties, objects.values(), inNote),
    [rule, properties, objects, inNote],
  )
  const label = fieldLabel(rule.field, properties)
  const ops = fieldOps(rule.field, properties)
  // Keeps the field and the operator. Switching the operator does the reverse and keeps the
  // values, so chosen values survive it. An emptied text field passes no values instead of one
  // empty string.
  const setValues = (values: readonly string[]) => onChange({ ...rule, values })
  // With "a" and "b" chosen, toggling "a" leaves "b", and toggling "c" appends it after "b". Both
  // paths build a new array.
  const toggle = (value: string) =>
    setValues(
      rule.values.includes(value)
        ? rule.values.filter(chosen => chosen !== value)
        : [...rule.values, value],
    )
  return (
    <div className="flex min-h-0 flex-col gap-2 *:not-last:flex-none">
      {/* With one operator there is nothing to choose, and the menu would take the focus from the field. */}
      {ops.length > 1 && (
        <SegmentedControl
          label={label}
          value={rule.op}
          options={ops.map(op => ({ value: op, label: translate(opLabels[op]) }))}
          onChange={op => onChange({ ...rule, op })}
        />
      )}
      {rule.op === "contains" && (
        <input
          type="text"
          aria-label={label}
          defaultValue={rule.values[0] ?? ""}
          onChange={({ target: { value } }) => setValues(value ? [value] : [])}
          className="field"
        />
      )}
      {(rule.op === "is" || rule.op === "not") && (
        <ValueFinder options={options} chosen={rule.values} onToggle={toggle} />
      )}
    </div>
  )
}

/**
 * Shared with the buttons of `FilterBar`, so that everything in the row has the same height and
 * shape.
 */
export const chipClass =
  "inline-flex h-6.5 max-w-72 items-center gap-1.5 rounded-sm px-2 text-compact transition-colors touch:h-11"

export const FilterChip = ({
  rule,
  properties,
  defaultOpen,
  onOpened,
  onChange,
  onRemove,
  inNote = false,
}: FilterChipProps) => {
  // The label is built from the objects, so the chip has to render again when they change.
  const objects = useOutlineStore(state => state.objects)
  const [isOpen, setOpen] = useState(defaultOpen)
  // Opens the editor when it is asked for. The first change resets `defaultOpen`, which
  // must not close the editor.
  useEffect(() => {
    // Runs on mount and when `defaultOpen` changes. If it stays true after the editor was closed,
    // nothing opens the editor again.
    if (defaultOpen) setOpen(true)
  }, [defaultOpen])
  const label = filterLabel(rule, properties, objects)
  // Each way of closing goes through here, so the owner hears of it whether the popover closes
  // itself or the filter is removed.
  const close = () => {
    setOpen(false)
    onOpened()
  }
  return (
    <Popover open={isOpen} onOpenChange={open => (open ? setOpen(true) : close())}>
      <PopoverTrigger asChild>
        <button
          type="button"
          data-filter-chip={rule.field}
          className={`${chipClass} bg-secondary hover:bg-foreground/9`}
        >
          <FieldIcon field={rule.field} properties={properties} />
          <span className="truncate">{label}</span>
          <ChevronDown aria-hidden className="size-3 flex-none opacity-60" />
        </button>
      </PopoverTrigger>
      <PopoverContent label={label} className="flex w-64 flex-col">
        <h3 className="mb-2 flex items-center gap-1.5 text-xs font-medium text-muted-foreground">
          <FieldIcon field={rule.field} properties={properties} />
          {fieldLabel(rule.field, properties)}
        </h3>
        {isDateFilter(rule) ? (
          <DateEditor rule={rule} inNote={inNote} onChange={onChange} />
        ) : (
          <ValueEditor
            key={rule.op}
            rule={rule}
            properties={properties}
            inNote={inNote}
            onChange={onChange}
          />
        )}
        <div className="mt-2 border-t border-border pt-2">
          <Button
            look="quiet"
            size="sm"
            className="-ms-2.5"
            onClick={() => {
              // Comes with the removal because the next filter moves to this index. If `opening`
              // were still 0 after filter 0 is removed, the editor of the following filter would
              // open.
              close()
              onRemove()
            }}
          >
            {translate("notesDb.removeFilter")}
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  )
}

interface FilterSummaryChipsProps {
  readonly filters: readonly ViewFilter[]
  readonly properties: readonly PropertyDefinition[]
}

/** The filters of a view to read, without editors. */
export const FilterSummaryChips = ({ filters, properties }: FilterSummaryChipsProps) => {
  const objects = useOutlineStore(state => state.objects)
  return filters
    .filter(rule => !isFilterGone(rule))
    .map((rule, index) => (
      <span key={index} className={`${chipClass} bg-secondary`}>
        {filterLabel(rule, properties, objects)}
      </span>
    ))
}
