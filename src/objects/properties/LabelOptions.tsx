/** The options of a `LabelOptionsPicker`, which can also create a new one. */

import { Plus } from "lucide-react"
import { useRef, useState } from "react"
import { nextOptionColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { editClass } from "#data/undo/classSteps.ts"
import { plainKey, plainTextRank } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { addOption, optionNameTaken } from "#model/objects/classEditing.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { LabelProperty, PropertyOption } from "#model/objects/propertyKinds.ts"
import { linkedIdsOf, pickOption, toggleOption } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"

/** Called with a function that changes the ids of the chosen options. */
export type SaveChoice = (change: (ids: readonly string[]) => readonly string[]) => void

export interface LabelOptionsProps {
  readonly object: ObjectRecord
  readonly property: LabelProperty
  readonly name: string
  /**
   * Ids of the options chosen when the view was drawn. They set the check marks, while changes go
   * through `save`.
   */
  readonly selected: readonly string[]
  readonly save: SaveChoice
  readonly onDone: () => void
}

/** The options with the typed text. Enter takes the first, so "read" finds "Read" before "To read". */
export const optionsFor = (
  options: readonly PropertyOption[],
  query: string,
): readonly PropertyOption[] => {
  // Query and names both go through plainKey, so capitals make no difference: "read" finds "Read".
  const typed = plainKey(query)
  const rank = plainTextRank(query)
  // Mapping and filtering give a new array, so sorting leaves the property's own options in their
  // order. For "read", "Read" ranks before "Reading" and "To read". Options of equal rank keep the
  // order they had, as the sort is stable.
  return options
    .map(option => ({ option, name: plainKey(option.name) }))
    .filter(({ name }) => name.includes(typed))
    .sort((a, b) => rank(a.name) - rank(b.name))
    .map(({ option }) => option)
}

export const LabelOptions = ({
  object,
  property,
  name,
  selected,
  save,
  onDone,
}: LabelOptionsProps) => {
  const [query, setQuery] = useState("")
  const field = useRef<HTMLInputElement>(null)
  // Spaces alone count as nothing typed: the whole list shows and no option can be created.
  const wanted = query.trim()
  const listed = optionsFor(property.options, wanted)
  const canCreate = wanted !== "" && !optionNameTaken(property, wanted)

  // Runs with each choice. Where several options are allowed the picker stays open, and the
  // emptied field gets the focus back for the next name; otherwise the picker is told to close.
  const settle = () => {
    setQuery("")
    if (property.multiple) field.current?.focus()
    else onDone()
  }
  /** The new option and its choice are one step of undo. */
  const create = () => {
    settle()
    // `wanted` still holds the typed name here: settle only schedules the emptied query for the
    // next render.
    const option = { id: crypto.randomUUID(), name: wanted, color: nextOptionColor(property) }
    // Taken from the store, since the object of this render may be out of date; an outdated
    // `before` would write old properties back over newer ones.
    const before = outlineStore.getState().objects.get(object.id) ?? object
    // The id is made here and not by the class edit, so the object can refer to the option in the
    // same step that adds it.
    const ids = pickOption(linkedIdsOf(before.properties, property), property, option.id)
    const properties = { ...before.properties, [property.id]: ids }
    void editClass(object.objectClassId, now => addOption(now, property.id, option), {
      changes: [{ before, after: { ...before, properties, lastUpdated: Date.now() } }],
    })
  }

  // The list must not filter by itself, since the options are already filtered and sorted, and the
  // values of its rows are ids, not names.
  return (
    <CommandList label={name} shouldFilter={false}>
      <CommandInput
        ref={field}
        autoFocus
        value={query}
        onValueChange={setQuery}
        placeholder={translate("objectTypes.searchOption")}
      />
      <CommandResults>
        {!listed.length && !canCreate && (
          <CommandEmpty>{translate("objectTypes.noMatchingOption")}</CommandEmpty>
        )}
        <CommandGroup>
          {listed.map(option => (
            <CommandItem
              key={option.id}
              value={option.id}
              onSelect={() => {
                save(ids => toggleOption(ids, property, option.id))
                settle()
              }}
              checked={selected.includes(option.id)}
            >
              <LabelChip option={option} />
            </CommandItem>
          ))}
        </CommandGroup>
        {canCreate && (
          <CommandItem value="create" data-create="" onSelect={create}>
            <Plus aria-hidden />
            {translate("objectTypes.createOption", { name: wanted })}
          </CommandItem>
        )}
        {!wanted && selected.length > 0 && (
          <CommandItem
            value="clear"
            onSelect={() => {
              // Ignores the ids it is given, so options chosen since the last render are cleared
              // too.
              save(() => [])
              settle()
            }}
            className="text-muted-foreground"
          >
            {translate("propertyList.clear")}
          </CommandItem>
        )}
      </CommandResults>
    </CommandList>
  )
}
