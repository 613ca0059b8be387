/** The values that a filter offers, and the words that describe a filter. */

import { type ReactNode, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { textFinder } from "#model/find/searchTerms.ts"
import { joinItems, labelled } from "#model/i18n/punctuation.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel, optionWords } from "#model/objects/classLabels.ts"
import { propertyTargets } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { listedClassIds, type ValueFilter, type ViewFilter } from "#model/views/viewDefinitions.ts"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { isDateFilter, propertyOfField } from "../views/scopeFields.ts"
import { collatorOf } from "../views/sortObjects.ts"
import type { FixedValueFilter } from "../views/viewFields.ts"
import { dateFilterLabel, fieldLabel } from "../views/viewLabels.tsx"
import { useListSearch } from "./FieldPicker.tsx"

/**
 * One row of the list. `value` is what a filter keeps in its `values`, so it must stay the same
 * when a title or the language changes.
 */
interface FilterValueOption {
  readonly value: string
  /** The text by which the value is found, and which names it in labels. */
  readonly text: string
  /**
   * What the row shows. It may hold icons or chips that can't be searched, which is why `text`
   * stands beside it.
   */
  readonly node: ReactNode
}

/**
 * Any iterable will do, so a whole collection can be passed as well as a short array of the chosen
 * objects.
 */
type Objects = Iterable<ObjectRecord>

const thisNote = (): FilterValueOption => {
  const text = translate("query.thisNote")
  return { value: "@this", text, node: <strong className="font-medium">{text}</strong> }
}

/**
 * Lists the objects that pass a test. `offeredValues` makes this function for each call, so that
 * the entries of `fixedOptions` can say which objects they want without knowing the objects, the
 * trash rule or the sorting.
 */
type OfferObjects = (
  isOffered: (object: ObjectRecord) => boolean,
  nodeOf?: (title: string) => ReactNode,
) => FilterValueOption[]

/**
 * Objects of these classes are left out when the links of a note are filtered.
 */
const neverLinked: readonly string[] = [classIds.tag, classIds.template]

/** The values of the fields that aren't properties. */
const fixedOptions: Readonly<
  Record<FixedValueFilter, (offerObjects: OfferObjects) => FilterValueOption[]>
> = {
  links: offerObjects => offerObjects(({ objectClassId }) => !neverLinked.includes(objectClassId)),
  // Classes aren't objects, so `offerObjects` isn't used and they keep the order of
  // `listedClassIds`.
  class: () =>
    listedClassIds().map(id => ({
      value: id,
      text: classLabel(id),
      node: (
        <>
          <ClassIcon classId={id} className={classIconColor(id)} />
          {classLabel(id)}
        </>
      ),
    })),
  // The number sign is only drawn. A tag titled "work" shows as "#work" but is searched and named
  // in labels as "work".
  tag: offerObjects =>
    offerObjects(
      ({ objectClassId }) => objectClassId === classIds.tag,
      title => `#${title}`,
    ),
  // Its words are typed.
  title: () => [],
}

/**
 * `hasOwn` looks at the table's own keys only, so a field called "toString" would not pass as a
 * fixed one.
 */
const isFixedField = (field: ValueFilter["field"]): field is FixedValueFilter =>
  Object.hasOwn(fixedOptions, field)

/** With `inNote`, the view stands in a note, which is one of the objects to choose. */
const offeredValues = (
  { field, values }: ValueFilter,
  properties: readonly PropertyDefinition[],
  objects: Objects,
  inNote: boolean,
): FilterValueOption[] => {
  // An object in the trash is offered only while it is chosen.
  const offerObjects: OfferObjects = (isOffered, nodeOf = title => title) => {
    // The language is read at each call, so the order follows a change of language.
    const { compare } = collatorOf(currentLanguage())
    // The objects are copied into a new array, so sorting leaves the caller's collection as it
    // was.
    const offered = [...objects]
      .filter(object => (isLive(object) || values.includes(object.id)) && isOffered(object))
      .sort((a, b) => compare(a.title, b.title))
      .map(({ id, title }) => ({ value: id, text: title, node: nodeOf(title) }))
    // The note itself stays in front of the sorted titles.
    return inNote ? [thisNote(), ...offered] : offered
  }
  // The fixed fields have to be handled first, because what remains is looked up among the
  // properties.
  if (isFixedField(field)) return fixedOptions[field](offerObjects)
  const property = propertyOfField(field, properties)
  // A filter can name a property that isn't in the list. It then has nothing to offer.
  if (!property) return []
  switch (kindInfo(property.kind).value) {
    case "options":
      return (property.options ?? []).map(option => ({
        value: option.id,
        text: optionWords(option),
        node: <LabelChip option={option} />,
      }))
    case "boolean":
      // The filter keeps "yes" or "no" in any language, and only the text is translated.
      return (["yes", "no"] as const).map(value => {
        const text = translate(`notesDb.${value}`)
        return { value, text, node: text }
      })
    case "objects": {
      // Looked up once here and not again for each object.
      const targets = propertyTargets(property)
      return offerObjects(({ objectClassId }) => targets.includes(objectClassId))
    }
    // Values of these kinds aren't ticked in a list, so there is nothing to offer.
    case "text":
    case "date":
    case "number":
    case "list":
    case "iteration":
    case "objectField":
      return []
  }
}

/** The values that can be chosen, and those that were deleted while a filter had them chosen. */
export const filterValueOptions = (
  rule: ValueFilter,
  properties: readonly PropertyDefinition[],
  objects: Objects,
  inNote: boolean,
): FilterValueOption[] => {
  const offered = offeredValues(rule, properties, objects, inNote)
  // Only these two operators hold values picked from the list. With others, `values` can hold
  // typed words, which would wrongly appear as deleted options.
  const isChosenFrom = rule.op === "is" || rule.op === "not"
  const deleted = isChosenFrom
    ? rule.values.filter(value => offered.every(option => option.value !== value))
    : []
  // All deleted values share this text, but each keeps its own `value`, so it can still be
  // unticked. With a and b offered and a and x chosen, the rows are a, b and one deleted option
  // for x.
  const text = translate("notesDb.deletedOption")
  const node = <span className="text-muted-foreground">{text}</span>
  return [...offered, ...deleted.map(value => ({ value, text, node }))]
}

/**
 * Puts a filter into words. Date filters and the two tests for emptiness return early because they
 * don't list values, and the rest join the texts of their values behind the field's name.
 */
export const filterLabel = (
  rule: ViewFilter,
  properties: readonly PropertyDefinition[],
  objects: ReadonlyMap<string, ObjectRecord>,
): string => {
  const field = fieldLabel(rule.field, properties)
  if (isDateFilter(rule)) return labelled(field, dateFilterLabel(rule))
  if (rule.op === "empty") return `${field} ${translate("notesDb.opEmpty")}`
  if (rule.op === "notEmpty") return `${field} ${translate("notesDb.opNotEmpty")}`
  // Only chosen objects are looked up. Sorting all of them would take long
  // after every change of a note.
  const chosen = rule.values.flatMap(id => objects.get(id) ?? [])
  const options = filterValueOptions(rule, properties, chosen, true)
  // The texts follow the order in which the values were chosen, not the sorted one. A typed word
  // has no option and stands for itself.
  const texts = rule.values.map(
    value => options.find(option => option.value === value)?.text ?? value,
  )
  // A filter without values gives an empty string here and reads as "any value".
  const value = joinItems(texts) || translate("notesDb.anyValue")
  if (rule.op === "is") return labelled(field, value)
  return `${field} ${translate(rule.op === "not" ? "notesDb.opNot" : "notesDb.opContains")} ${value}`
}

/**
 * The choice belongs to the parent. `onToggle` gets a value whether it is to be added or taken
 * out.
 */
interface ValueFinderProps {
  readonly options: readonly FilterValueOption[]
  readonly chosen: readonly string[]
  readonly onToggle: (value: string) => void
}

/**
 * Limits the rows that are drawn, not the search. An option further down appears once the query
 * leaves fewer than this before it.
 */
const shownCount = 100

export const ValueFinder = ({ options, chosen, onToggle }: ValueFinderProps) => {
  const [query, setQuery] = useState("")
  /** What was chosen before the list appeared. A row that is ticked in it stays in its place. */
  const [first, setFirst] = useState(chosen)
  const isFound = textFinder(query)
  // The options keep their given order, so sorting is up to whoever builds them.
  const found = options.filter(({ text }) => isFound(text))
  const isChosen = ({ value }: FilterValueOption) => chosen.includes(value)
  const isFirst = ({ value }: FilterValueOption) => first.includes(value)
  // The order depends on `first`, the ticks on `chosen`. With a, b, c and c chosen at the start,
  // the rows are c, a, b, and ticking b leaves them so.
  const shown = [...found.filter(isFirst), ...found.filter(option => !isFirst(option))]
  const label = translate("notesDb.findValue")
  const hasSearch = useListSearch(options.length)
  return (
    <CommandList
      label={label}
      shouldFilter={false}
      // Without a field to search in, the list itself takes the arrow keys.
      tabIndex={hasSearch ? -1 : 0}
      className="-mx-1.5"
    >
      {hasSearch && (
        <CommandInput
          autoFocus
          value={query}
          onValueChange={text => {
            // Typing rearranges the rows anyway, so this is the moment to bring everything chosen
            // by now to the front.
            setQuery(text)
            setFirst(chosen)
          }}
          placeholder={label}
        />
      )}
      <CommandResults className="max-h-60!">
        {!shown.length && <CommandEmpty>{translate("notesDb.noValues")}</CommandEmpty>}
        {shown.slice(0, shownCount).map(option => (
          <CommandItem
            key={option.value}
            value={option.value}
            onSelect={() => onToggle(option.value)}
            checked={isChosen(option)}
            hint={null}
          >
            <Checkbox
              aria-hidden
              // A press anywhere on the row chooses it, so the checkbox itself takes none.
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
