/** What a view offers for its filters and its order. */

import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import {
  type DateField,
  type DateFilter,
  dateFields,
  type PropertyField,
  type ValueFilter,
  type ViewFilter,
  type ViewSort,
} from "#model/views/viewDefinitions.ts"
import { type CollectionScope, offeredFields, propertyOfField } from "./scopeFields.ts"
import { filterOps, fixedFieldOf, offeredFilters, offeredSorts, viewFields } from "./viewFields.ts"

type Properties = readonly PropertyDefinition[]

const fieldsOf = (properties: Properties, use: "filter" | "sort"): PropertyField[] =>
  properties.filter(({ kind }) => kindInfo(kind)[use]).map(({ id }) => `p:${id}` as const)

/** With `inNote`, the view stands in a note, and can filter by that note's day and links. */
export const filterFields = (
  scope: CollectionScope,
  properties: Properties,
  inNote: boolean,
): ViewFilter["field"][] =>
  offeredFields(offeredFilters, fieldsOf(properties, "filter"), scope, inNote)

export const sortFields = (scope: CollectionScope, properties: Properties): ViewSort["field"][] =>
  offeredFields(offeredSorts, fieldsOf(properties, "sort"), scope)

/** What is compared when a view is sorted by the field. Undefined for a property that is gone. */
export const sortOrderOf = (field: ViewSort["field"], properties: Properties) => {
  const property = propertyOfField(field, properties)
  return property ? kindInfo(property.kind) : fixedFieldOf(field)?.sort
}

export const defaultSortDesc = (field: ViewSort["field"], properties: Properties): boolean =>
  sortOrderOf(field, properties)?.sortDesc ?? true

/** What a filter can ask about the values of the field. A new filter asks the first. */
export const fieldOps = (
  field: ValueFilter["field"],
  properties: Properties,
): readonly ValueFilter["op"][] => {
  const property = propertyOfField(field, properties)
  const isByWords = property && kindInfo(property.kind).filter === "words"
  return fixedFieldOf(field)?.ops ?? filterOps[isByWords ? "words" : "values"]
}

const isDateField = (field: string): field is DateField => dateFields.some(known => known === field)

export const defaultNewFilter = (
  field: ViewFilter["field"],
  properties: Properties,
): ViewFilter => {
  if (!isDateField(field)) return { field, op: fieldOps(field, properties)[0]!, values: [] }
  return viewFields[field].isPlanned
    ? { field, op: "on", day: "today" }
    : { field, op: "within", days: 7 }
}

type DatePreset = Omit<DateFilter, "field"> & { readonly days?: number; readonly day?: string }

const plannedPresets: readonly DatePreset[] = [
  { op: "on", day: "today" },
  { op: "upTo" },
  { op: "week" },
  { op: "next", days: 7 },
  { op: "next", days: 30 },
  { op: "within", days: 7 },
  { op: "on", day: "yesterday" },
]

const pastPresets: readonly DatePreset[] = [
  ...[0, 3, 7, 30, 90].map(days => ({ op: "within", days }) as const),
  { op: "on", day: "yesterday" },
]

export const dateFilterPresets = (field: DateField, inNote: boolean): DateFilter[] => {
  const presets = viewFields[field].isPlanned ? plannedPresets : pastPresets
  const offered: readonly DatePreset[] = inNote ? [...presets, { op: "on", day: "this" }] : presets
  return offered.map(preset => ({ field, ...preset }) as DateFilter)
}

/** Whether two date filters have the same time span, whatever their fields. */
export const sameDatePreset = (a: DatePreset, b: DatePreset): boolean =>
  a.op === b.op && a.days === b.days && a.day === b.day
