import { type ReactNode, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import type { ViewFilter } from "#model/views/viewDefinitions.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { useHasFinePointer } from "#shared/lib/usePlatform.ts"
import { FieldIcon, fieldLabel } from "../views/viewLabels.tsx"

type FilterField = ViewFilter["field"]

interface FieldPickerProps {
  readonly fields: readonly FilterField[]
  readonly properties: readonly PropertyDefinition[]
  /** The fields by which the view is filtered already. */
  readonly used: readonly FilterField[]
  readonly onPick: (field: FilterField) => void
  readonly trigger: ReactNode
}

/**
 * Whether a list gets a field to search in. With a keyboard it always does, so that typed letters lead to
 * an entry. On touch screens the keyboard would cover a short list.
 */
export const useListSearch = (count: number): boolean => useHasFinePointer() || count > 8

export const FieldPicker = ({ fields, properties, used, onPick, trigger }: FieldPickerProps) => {
  const [isOpen, setOpen] = useState(false)
  const label = translate("notesDb.filterBy")
  const hasSearch = useListSearch(fields.length)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent label={label} className="w-60 p-0!">
        {/* Without that field, the list itself takes the arrow keys. */}
        <CommandList label={label} tabIndex={hasSearch ? -1 : 0}>
          {hasSearch && <CommandInput autoFocus placeholder={label} />}
          <CommandResults>
            <CommandEmpty>{translate("notesDb.noValues")}</CommandEmpty>
            <CommandGroup heading={label}>
              {fields.map(field => (
                <CommandItem
                  key={field}
                  value={`${fieldLabel(field, properties)} ${field}`}
                  onSelect={() => {
                    setOpen(false)
                    onPick(field)
                  }}
                  checked={used.includes(field)}
                >
                  <FieldIcon field={field} properties={properties} />
                  <span className="truncate">{fieldLabel(field, properties)}</span>
                </CommandItem>
              ))}
            </CommandGroup>
          </CommandResults>
        </CommandList>
      </PopoverContent>
    </Popover>
  )
}
