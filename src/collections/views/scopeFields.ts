import { builtinClasses } from "#model/objects/classDefinitions.ts"
import {
  customProperties,
  hasIteration,
  hasTagsProperty,
  installedClasses,
} from "#model/objects/classRegistry.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import {
  type DatabaseDefinition,
  type DateFilter,
  listedClassIds,
  type ValueFilter,
  type ViewFilter,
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

/** The property of a field whose name is `p:` and the property's id. */
export const propertyOfField = (
  field: string,
  properties: Properties,
): PropertyDefinition | undefined =>
  field.startsWith("p:") ? properties.find(({ id }) => id === field.slice(2)) : undefined

/**
 * Whether a filter asks for a property that no type has any more. It then lets everything through, and
 * works again when the property comes back.
 */
export const isFilterGone = ({ field }: ViewFilter): boolean => {
  if (!field.startsWith("p:")) return false
  const classes = [...builtinClasses.values(), ...installedClasses().values()]
  return !classes.some(({ properties }) => propertyOfField(field, properties))
}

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

export type IsOffered = (scope: CollectionScope, inNote: boolean) => boolean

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
