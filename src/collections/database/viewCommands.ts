/** The properties of a new object in a view, and how the view sorts and filters by a column. */
import { createTitled, type TitleAnswer } from "#data/objects/byTitle.ts"
import { classIds, writingClasses } from "#model/objects/builtinClasses.ts"
import { customClassIds, labelProperties } from "#model/objects/classRegistry.ts"
import type { ObjectProperties } from "#model/objects/objectRecord.ts"
import { isLabelProperty, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { tagsOf } from "#model/objects/propertyValues.ts"
import type {
  DatabaseDefinition,
  ValueFilter,
  ViewFilter,
  ViewSort,
} from "#model/views/viewDefinitions.ts"
import {
  type CollectionScope,
  isDateFilter,
  namesClasses,
  propertyOfField,
} from "../views/scopeFields.ts"
import { fieldOfColumn } from "../views/viewColumns.ts"
import type { GroupPreset, ViewGroup } from "../views/viewGroups.ts"

// The properties with which a new object appears in the view, and in the group, in which it was made

const equalities = (filters: readonly ViewFilter[]): ValueFilter[] =>
  filters.filter((filter): filter is ValueFilter => !isDateFilter(filter) && filter.op === "is")

/** The ids of the objects in a filter. `@this` isn't one, but stands for the note that holds the view. */
const idsOf = ({ values }: ValueFilter): readonly string[] =>
  values.filter(value => value !== "@this")

const soleValue = (filter: ValueFilter): string | undefined =>
  filter.values.length === 1 ? idsOf(filter)[0] : undefined

export const presetForNewItem = (
  given: ObjectProperties,
  preset: GroupPreset | undefined,
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  properties: readonly PropertyDefinition[],
): ObjectProperties => {
  const patch: Record<string, unknown> = {}
  const wanted = equalities(filters)
  const before = tagsOf({ properties: given })
  const tags = new Set(before)
  if (preset && "tag" in preset) tags.add(preset.tag)
  if (scope.tag) tags.add(scope.tag)
  for (const filter of wanted) {
    const value = soleValue(filter)
    if (value === undefined) continue
    if (filter.field === "tag") tags.add(value)
    const property = propertyOfField(filter.field, properties)
    if (property && isLabelProperty(property)) patch[property.id] = [value]
  }
  if (tags.size > before.length) patch.tags = [...tags]
  if (preset && "property" in preset) patch[preset.property] = [preset.option]
  return patch
}

/** The properties of a new object that was made from outside the database, without a view. */
export const databaseNewItemPreset = (
  { filters }: DatabaseDefinition,
  classId: string,
): ObjectProperties => {
  const labels = labelProperties(classId)
  const wanted = equalities(filters)
  const tags = new Set(wanted.flatMap(filter => (filter.field === "tag" ? idsOf(filter) : [])))
  const properties: Record<string, unknown> = tags.size ? { tags: [...tags] } : {}
  for (const filter of wanted) {
    const value = soleValue(filter)
    const property = propertyOfField(filter.field, labels)
    if (!value || !property || property.multiple) continue
    if (property.options?.some(({ id }) => id === value)) properties[property.id] = [value]
  }
  return properties
}

/** The classes whose objects are made by typing a title. */
export const createdClasses = (): readonly string[] => [
  ...writingClasses,
  classIds.okr,
  ...customClassIds(),
]

const filteredClass = (filters: readonly ViewFilter[]): string | undefined =>
  filters.filter(namesClasses).find(({ values }) => values.length === 1)?.values[0]

export const newItemClass = (
  { preset }: Pick<ViewGroup, "preset">,
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  usual: string = classIds.concept,
): string =>
  (preset && "classId" in preset ? preset.classId : null) ??
  scope.classId ??
  filteredClass(filters) ??
  usual

export const createInGroup = (
  title: string,
  group: ViewGroup,
  scope: CollectionScope,
  filters: readonly ViewFilter[],
  properties: readonly PropertyDefinition[],
): Promise<TitleAnswer> =>
  createTitled(
    title,
    newItemClass(group, scope, filters),
    presetForNewItem({}, group.preset, scope, filters, properties),
  )

export const columnSort = (
  column: string,
  fields: readonly ViewSort["field"][],
): ViewSort["field"] | null => fields.find(field => field === fieldOfColumn(column)) ?? null

export const columnFilter = (
  column: string,
  fields: readonly ViewFilter["field"][],
): ViewFilter["field"] | null => fields.find(field => field === fieldOfColumn(column)) ?? null
