/** Says by which fields a view can filter, sort and group, which depends on the objects that it shows. */

import { classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty, periodGranularityProperty } from "#model/objects/builtinProperties.ts"
import {
  customProperties,
  hasIteration,
  hasTagsProperty,
  labelProperties,
} from "#model/objects/classRegistry.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import {
  type DatabaseDefinition,
  type DatabaseView,
  type DateField,
  type DateFilter,
  dateFields,
  type FixedGroup,
  listedClassIds,
  type PropertyField,
  type ValueFilter,
  type ViewFilter,
  type ViewSort,
} from "#model/views/viewDefinitions.ts"

/** The objects that a view can show. Without a class, these are all notes that are listed. */
export interface CollectionScope {
  readonly classId: string | null
  readonly tag: string | null
  /** The ids of a tag and of the tags below it. */
  readonly tags?: readonly string[]
}

export const allNotesScope: CollectionScope = { classId: null, tag: null }

type Properties = readonly PropertyDefinition[]

export const isDateFilter = (filter: ViewFilter): filter is DateFilter => !("values" in filter)

export const isDateField = (field: string): field is DateField =>
  dateFields.some(known => known === field)

/** The property of a field whose name is `p:` and the property's id. */
export const propertyOfField = (
  field: string,
  properties: Properties,
): PropertyDefinition | undefined =>
  field.startsWith("p:") ? properties.find(({ id }) => id === field.slice(2)) : undefined

export const databaseScope = ({
  classIds: shown,
  filters,
}: DatabaseDefinition): { scope: CollectionScope; fixed: readonly ViewFilter[] } =>
  shown.length === 1
    ? { scope: { classId: shown[0]!, tag: null }, fixed: filters }
    : { scope: allNotesScope, fixed: [{ field: "class", op: "is", values: shown }, ...filters] }

/** Whether the filter lets only objects of certain classes through. */
export const namesClasses = (filter: ViewFilter): filter is ValueFilter =>
  !isDateFilter(filter) &&
  filter.field === "class" &&
  filter.op === "is" &&
  filter.values.length > 0

export const scopeProperties = (
  { classId }: CollectionScope,
  filters: readonly ViewFilter[] = [],
): Properties => {
  if (classId) return customProperties(classId)
  const found = new Map<string, PropertyDefinition>()
  for (const shown of filters.find(namesClasses)?.values ?? listedClassIds()) {
    for (const property of customProperties(shown)) {
      if (!found.has(property.id)) found.set(property.id, property)
    }
  }
  return [...found.values()]
}

// The fields that a view offers

type IsOffered = (scope: CollectionScope, inNote: boolean) => boolean

/**
 * The fields that views offer for one purpose, in this order: always, or if the function says so.
 * `properties` marks the place of the properties.
 */
export type OfferedFields<Field extends string> = Readonly<
  Record<Field, true | IsOffered> & { properties: true }
>

/** With `inNote`, the view stands in a note. */
export const offeredFields = <Field extends string, Property extends string>(
  table: OfferedFields<Field>,
  properties: readonly Property[],
  scope: CollectionScope,
  inNote = false,
): (Field | Property)[] =>
  Object.entries<true | IsOffered>(table).flatMap(([field, isOffered]): (Field | Property)[] => {
    if (field === "properties") return [...properties]
    return isOffered === true || isOffered(scope, inNote) ? [field as Field] : []
  })

export const mixesClasses = ({ classId }: CollectionScope): boolean => classId === null

// Without a class, some of the objects may have tags and iterations.
export const mayHaveTags = ({ classId }: CollectionScope): boolean =>
  !classId || hasTagsProperty(classId)
export const mayHaveIterations = ({ classId }: CollectionScope): boolean =>
  !classId || hasIteration(classId)

// Grouping

export const defaultGroupOf = (classId: string | null): string => {
  if (!classId) return "class"
  if (classId === classIds.period) return periodGranularityProperty.id
  const { id } = maturityProperty
  return labelProperties(classId).some(property => property.id === id) ? id : "none"
}

const offeredGroups: OfferedFields<FixedGroup> = {
  none: true,
  class: mixesClasses,
  properties: true,
  tag: mayHaveTags,
  day: true,
}

export const groupOptions = (scope: CollectionScope, properties: Properties): string[] => {
  const grouping = properties.filter(({ kind }) => kindInfo(kind).group)
  return offeredFields(
    offeredGroups,
    grouping.map(({ id }) => id),
    scope,
  )
}

export const boardGroupOptions = (scope: CollectionScope, properties: Properties): string[] => {
  const options = [
    ...(mixesClasses(scope) ? ["class"] : []),
    ...properties
      .filter(({ kind, multiple }) => kindInfo(kind).board && !multiple)
      .map(({ id }) => id),
  ]
  return options.length ? options : ["class"]
}

export const boardGroupOf = (
  requested: string | null,
  scope: CollectionScope,
  properties: Properties,
): string => {
  const options = boardGroupOptions(scope, properties)
  const wanted = [requested, maturityProperty.id, "class"]
  return wanted.find(key => key !== null && options.includes(key)) ?? options[0]!
}

export const effectiveGroup = (
  { layout, group }: Pick<DatabaseView, "layout" | "group">,
  scope: CollectionScope,
  properties: Properties,
): string =>
  layout === "board"
    ? boardGroupOf(group, scope, properties)
    : (group ?? defaultGroupOf(scope.classId))

// Filters and sorts

const fieldsOf = (properties: Properties, use: "filter" | "sort"): PropertyField[] =>
  properties.filter(({ kind }) => kindInfo(kind)[use]).map(({ id }) => `p:${id}` as const)

const mayHaveTasks: IsOffered = ({ classId }, inNote) =>
  classId === classIds.task || (inNote && !classId)

const offeredFilters: OfferedFields<Exclude<ViewFilter["field"], PropertyField>> = {
  class: mixesClasses,
  tag: scope => mayHaveTags(scope) && !scope.tag,
  properties: true,
  updated: true,
  created: true,
  iterated: mayHaveIterations,
  taskDate: mayHaveTasks,
  taskDeadline: mayHaveTasks,
  journal: ({ classId }, inNote) => inNote && (!classId || classId === classIds.dailyNote),
  title: (_, inNote) => inNote,
  links: (_, inNote) => inNote,
}

/** With `inNote`, the view stands in a note, and can filter by that note's day and links. */
export const filterFields = (
  scope: CollectionScope,
  properties: Properties,
  inNote: boolean,
): ViewFilter["field"][] =>
  offeredFields(offeredFilters, fieldsOf(properties, "filter"), scope, inNote)

const offeredSorts: OfferedFields<Exclude<ViewSort["field"], PropertyField>> = {
  updated: true,
  created: true,
  title: true,
  iterated: mayHaveIterations,
  properties: true,
}

export const sortFields = (scope: CollectionScope, properties: Properties): ViewSort["field"][] =>
  offeredFields(offeredSorts, fieldsOf(properties, "sort"), scope)

export const defaultSortDesc = (field: ViewSort["field"], properties: Properties): boolean => {
  if (field === "title") return false
  const property = propertyOfField(field, properties)
  return property ? kindInfo(property.kind).sortDesc : true
}

export const isFilteredByWords = (field: string, properties: Properties): boolean => {
  const property = propertyOfField(field, properties)
  return property !== undefined && kindInfo(property.kind).filter === "words"
}

const isTaskField = (field: string): boolean => field === "taskDate" || field === "taskDeadline"

export const defaultNewFilter = (
  field: ViewFilter["field"],
  properties: Properties,
): ViewFilter => {
  if (isDateField(field)) {
    return isTaskField(field) ? { field, op: "on", day: "today" } : { field, op: "within", days: 7 }
  }
  const isByWords = field === "title" || isFilteredByWords(field, properties)
  return { field, op: isByWords ? "contains" : "is", values: [] }
}

type DatePreset = Omit<DateFilter, "field"> & { readonly days?: number; readonly day?: string }

const taskPresets: readonly DatePreset[] = [
  { op: "on", day: "today" },
  { op: "upTo" },
  { op: "week" },
  { op: "next", days: 7 },
  { op: "next", days: 30 },
  { op: "within", days: 7 },
  { op: "on", day: "yesterday" },
]

const timePresets: readonly DatePreset[] = [
  ...[0, 3, 7, 30, 90].map(days => ({ op: "within", days }) as const),
  { op: "on", day: "yesterday" },
]

export const dateFilterPresets = (field: DateField, inNote: boolean): DateFilter[] => {
  const presets = isTaskField(field) ? taskPresets : timePresets
  const offered: readonly DatePreset[] = inNote ? [...presets, { op: "on", day: "this" }] : presets
  return offered.map(preset => ({ field, ...preset }) as DateFilter)
}

/** Whether two date filters have the same time span, whatever their fields. */
export const sameDatePreset = (a: DatePreset, b: DatePreset): boolean =>
  a.op === b.op && a.days === b.days && a.day === b.day
