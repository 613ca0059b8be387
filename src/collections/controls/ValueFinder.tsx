/*
 * Shows filter values as rows that can be ticked, with a search field once there are more options
 * than `readableCount`. The typed query narrows the options by their text, the chosen ones go to
 * the front, and the first hundred rows are drawn. The ticks come from `chosen`, so a press on a
 * row only reports its value through `onToggle`, and the parent has to pass the new choice back.
 */
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { readableCount } from "./FieldPicker.tsx"
import type { FilterValueOption } from "./filterValues.tsx"

interface ValueFinderProps {
  readonly options: readonly FilterValueOption[]
  readonly chosen: readonly string[]
  readonly onToggle: (value: string) => void
}

const shownCount = 100

export const ValueFinder = ({ options, chosen, onToggle }: ValueFinderProps) => {
  const [query, setQuery] = useState("")
  // A blank query becomes the empty string, which every text includes, so nothing is filtered out.
  const wanted = query.trim().toLowerCase()
  const found = options.filter(({ text }) => text.toLowerCase().includes(wanted))
  const isChosen = ({ value }: FilterValueOption) => chosen.includes(value)
  // Chosen rows come first, so the cut at `shownCount` reaches them last. With options a, b, c and
  // c chosen, the order is c, a, b.
  const shown = [...found.filter(isChosen), ...found.filter(option => !isChosen(option))]
  const label = translate("notesDb.findValue")
  const hasSearch = options.length > readableCount
  return (
    <CommandList
      label={label}
      shouldFilter={false}
      // Without a field to type in, the list itself takes the arrow keys.
      tabIndex={hasSearch ? -1 : 0}
      className="-mx-1.5"
    >
      {hasSearch && (
        <CommandInput autoFocus value={query} onValueChange={setQuery} placeholder={label} />
      )}
      <CommandResults className="max-h-60">
        {!shown.length && <CommandEmpty>{translate("notesDb.noValues")}</CommandEmpty>}
        {shown.slice(0, shownCount).map(option => (
          <CommandItem
            key={option.value}
            value={option.value}
            onSelect={() => onToggle(option.value)}
          >
            <Checkbox
              aria-hidden
              // The row is what one chooses.
              inert
              tabIndex={-1}
              checked={isChosen(option)}
              className="pointer-events-none"
            />
            <span className="flex min-w-0 items-center gap-1.5 truncate">{option.node}</span>
          </CommandItem>
        ))}
      </CommandResults>
    </CommandList>
  )
}
