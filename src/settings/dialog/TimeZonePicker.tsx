import { Check, ChevronDown } from "lucide-react"
import { useState } from "react"
import type { Language } from "#model/i18n/languages.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { setManualTimeZone } from "./manualTimeZone.ts"
import {
  filterTimeZoneOptions,
  listTimeZones,
  sortTimeZoneOptions,
  timeZoneOption,
} from "./timeZoneOptions.ts"

interface TimeZonePickerProps {
  readonly value: string
  readonly device: string
  /** Offsets are those of this moment. */
  readonly now: number
  readonly language: Language
}

/** Drawn only while the list is open: naming all zones takes a while. */
const Zones = ({
  value,
  device,
  now,
  language,
  onPick,
}: TimeZonePickerProps & { readonly onPick: (zone: string) => void }) => {
  const [query, setQuery] = useState("")
  const [all] = useState(() => sortTimeZoneOptions(listTimeZones([value, device]), now, language))
  const found = filterTimeZoneOptions(all, query)
  const label = translate("settings.timeZonePick")
  const item = (zone: string, text: string, itemValue: string) => (
    <CommandItem
      key={itemValue}
      value={itemValue}
      onSelect={() => onPick(zone)}
      note={zone === value && <Check aria-hidden />}
    >
      <span className="truncate">{text}</span>
    </CommandItem>
  )
  return (
    <CommandList label={label} shouldFilter={false}>
      <CommandInput
        autoFocus
        value={query}
        onValueChange={setQuery}
        placeholder={translate("settings.timeZoneSearch")}
      />
      <CommandResults className="max-h-72">
        <CommandEmpty>{translate("settings.timeZoneNoMatch")}</CommandEmpty>
        {!query.trim() && (
          <CommandGroup heading={translate("settings.timeZoneDevice")}>
            {item(device, timeZoneOption(device, now, language).label, `device:${device}`)}
          </CommandGroup>
        )}
        {found.length > 0 && (
          <CommandGroup>
            {found.map(option => item(option.zone, option.label, option.zone))}
          </CommandGroup>
        )}
      </CommandResults>
    </CommandList>
  )
}

export const TimeZonePicker = (props: TimeZonePickerProps) => {
  const [isOpen, setOpen] = useState(false)
  const { value, now, language } = props
  const label = translate("settings.timeZonePick")
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <button
          type="button"
          role="combobox"
          aria-controls={undefined}
          aria-expanded={isOpen}
          aria-label={label}
          data-time-zone-picker=""
          className="field flex max-w-96 items-center gap-2 text-start"
        >
          <span className="min-w-0 flex-1 truncate">
            {timeZoneOption(value, now, language).label}
          </span>
          <ChevronDown aria-hidden className="size-4 flex-none opacity-60" />
        </button>
      </PopoverTrigger>
      <PopoverContent label={label} className="w-(--radix-popover-trigger-width)! min-w-72 p-0!">
        <Zones
          {...props}
          onPick={zone => {
            setManualTimeZone(zone)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}
