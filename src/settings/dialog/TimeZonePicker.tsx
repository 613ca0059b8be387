/*
 * Shows the current time zone on a button and, once that is pressed, a searchable list of zones in
 * a popover. Each zone id becomes an option with a label, an offset for sorting and a lowercase
 * text for searching; ids come from the browser's list plus the current and the device zone.
 * Options are built once per opening, and typing only filters them. A pick is stored through
 * setManualTimeZone, then the popover closes. What the button shows comes from the props alone.
 */
import { ChevronDown } from "lucide-react"
import { useState } from "react"
import { intlLocale, type Language } from "#model/i18n/languages.ts"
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

// Time zones that can be searched by offset, name or city

interface TimeZoneOption {
  readonly zone: string
  readonly label: string
  /** In minutes east of Greenwich. */
  readonly offset: number
  /**
   * Label and zone id in lower case; filterTimeZoneOptions lowercases only the query, so this has
   * to be lowercase already.
   */
  readonly search: string
}

/** Empty if the browser doesn't know the zone. */
const zoneName = (
  zone: string,
  time: number,
  locale: string,
  style: "shortOffset" | "longGeneric",
): string => {
  try {
    const format = new Intl.DateTimeFormat(locale, { timeZone: zone, timeZoneName: style })
    return format.formatToParts(time).find(({ type }) => type === "timeZoneName")?.value ?? ""
  } catch {
    // Intl.DateTimeFormat throws a RangeError for a zone it doesn't know. The empty text lets
    // timeZoneOption fall back to "GMT" and the city.
    return ""
  }
}

/**
 * Reads the short offset: "GMT-3:30" gives -(3 * 60 + 30) = -210, and "GMT+8" gives 480 with the
 * minutes defaulting to "0". Plain "GMT" has no sign, doesn't match, and counts as 0.
 */
const offsetMinutes = (text: string): number => {
  const [, sign, hours = "0", minutes = "0"] = /^GMT([+-])(\d{1,2})(?::(\d{2}))?$/.exec(text) ?? []
  return sign ? (sign === "-" ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) : 0
}

export const timeZoneOption = (zone: string, time: number, language: Language): TimeZoneOption => {
  // In English whatever the user's language, since offsetMinutes parses this text and only knows
  // the "GMT+8" form.
  const offsetText = zoneName(zone, time, "en-US", "shortOffset") || "GMT"
  const generic = zoneName(zone, time, language, "longGeneric")
  // "America/New_York" becomes "New York". Without a slash lastIndexOf gives -1, so the slice
  // starts at 0 and "UTC" stays whole.
  const city = zone.slice(zone.lastIndexOf("/") + 1).replaceAll("_", " ")
  // A generic name that starts with GMT or UTC would repeat the offset, and one equal to the city
  // would appear twice.
  const isNamed = generic && !/^(?:GMT|UTC)/.test(generic) && generic !== city
  const label = `(${offsetText}) ${isNamed ? `${generic} · ${city}` : city}`
  return {
    zone,
    label,
    offset: offsetMinutes(offsetText),
    search: `${label} ${zone}`.toLowerCase(),
  }
}

const listTimeZones = (extra: readonly string[]): string[] => {
  let known: readonly string[] = []
  try {
    known = Intl.supportedValuesOf("timeZone")
  } catch {
    // If the browser has no list, at least the zones in use are offered.
  }
  // The set drops zones that are in both lists, so a zone has one row and one key.
  return [...new Set([...known, ...extra])]
}

export const sortTimeZoneOptions = (
  zones: readonly string[],
  time: number,
  language: Language,
): TimeZoneOption[] => {
  const { compare } = new Intl.Collator(intlLocale(language))
  // Sorted from west to east, then by label among equal offsets. The sort works on the new array
  // from map, so the caller's list keeps its order.
  return zones
    .map(zone => timeZoneOption(zone, time, language))
    .sort((a, b) => a.offset - b.offset || compare(a.label, b.label))
}

export const filterTimeZoneOptions = (
  options: readonly TimeZoneOption[],
  query: string,
): readonly TimeZoneOption[] => {
  // Spaces at either end would leave empty words, which are dropped. An empty query has no words,
  // so every option passes.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return options.filter(({ search }) => words.every(word => search.includes(word)))
}

interface TimeZonePickerProps {
  readonly value: string
  readonly device: string
  /** The time for which the offsets are computed. */
  readonly now: number
  readonly language: Language
}

/** Only mounted while the list is open, since naming all zones takes a while. */
const Zones = ({
  value,
  device,
  now,
  language,
  onPick,
}: TimeZonePickerProps & { readonly onPick: (zone: string) => void }) => {
  const [query, setQuery] = useState("")
  // The initializer runs once per mount, so typing doesn't name all zones again. A later change of
  // now or language reaches these options only when the list is reopened.
  const [all] = useState(() => sortTimeZoneOptions(listTimeZones([value, device]), now, language))
  const found = filterTimeZoneOptions(all, query)
  const label = translate("settings.timeZonePick")
  // The device's zone can appear twice, so the item value is separate from the zone: "device:UTC"
  // in the upper group and "UTC" below. Both call onPick with the same zone.
  const item = (zone: string, text: string, itemValue: string) => (
    <CommandItem
      key={itemValue}
      value={itemValue}
      onSelect={() => onPick(zone)}
      checked={zone === value}
    >
      <span className="truncate">{text}</span>
    </CommandItem>
  )
  // The list's own filtering is off because found is already filtered.
  return (
    <CommandList label={label} shouldFilter={false}>
      <CommandInput
        autoFocus
        value={query}
        onValueChange={setQuery}
        placeholder={translate("settings.timeZoneSearch")}
      />
      <CommandResults className="max-h-64!">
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
