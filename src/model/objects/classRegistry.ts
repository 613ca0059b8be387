/** Every class by its id: the built-in ones and those that the user made. */
import {
  type BuiltinClassId,
  classCapsOf,
  classesOrderedBy,
  classIds,
  isBuiltinClassId,
  writingClasses,
} from "./builtinClasses.ts"
import { builtinClasses, type ClassDefinition } from "./classDefinitions.ts"
import { isLive, type ObjectRecord } from "./objectRecord.ts"
import {
  isLabelProperty,
  isSystemProperty,
  type LabelProperty,
  type PropertyDefinition,
} from "./propertyKinds.ts"
import { isPropertyEmpty } from "./propertyValues.ts"

let customClasses: ReadonlyMap<string, ClassDefinition> = new Map()
let customIds: readonly string[] = []

const byCreation = (a: ClassDefinition, b: ClassDefinition): number =>
  (a.createdAt ?? 0) - (b.createdAt ?? 0) || a.id.localeCompare(b.id)

/** Replaces all custom classes by those of the map. */
export const installCustomClasses = (classes: ReadonlyMap<string, ClassDefinition>): void => {
  customClasses = classes
  customIds = [...classes.values()]
    .filter(definition => !isBuiltinClassId(definition.id))
    .sort(byCreation)
    .map(definition => definition.id)
}

/** All custom classes. The map stays the same value until one of them changes. */
export const installedClasses = (): ReadonlyMap<string, ClassDefinition> => customClasses

/** In the order of their creation. */
export const customClassIds = (): readonly string[] => customIds

export const isCustomClass = (classId: string): boolean =>
  !isBuiltinClassId(classId) && customClasses.has(classId)

export const classDefinition = (classId: string): ClassDefinition | undefined =>
  builtinClasses.get(classId) ?? customClasses.get(classId)

export const classProperties = (classId: string): readonly PropertyDefinition[] =>
  classDefinition(classId)?.properties ?? []

/** The stored name; people are shown `classLabel`. */
export const className = (classId: string): string => classDefinition(classId)?.name ?? classId

export const labelProperties = (classId: string): LabelProperty[] =>
  classProperties(classId).filter(isLabelProperty)

export const customProperties = (classId: string): PropertyDefinition[] =>
  classProperties(classId).filter(property => !isSystemProperty(property))

const hasKind = (classId: string, kind: PropertyDefinition["kind"]): boolean =>
  classProperties(classId).some(property => property.kind === kind)

export const hasIteration = (classId: string): boolean => hasKind(classId, "iteration")
export const hasTagsProperty = (classId: string): boolean => hasKind(classId, "tags")

/** Whether objects of the class have an outline; an unknown class has none. */
export const hasNotes = (classId: string): boolean =>
  classCapsOf(classId)?.note ?? isCustomClass(classId)

export const hasParts = (classId: string): boolean =>
  classCapsOf(classId)?.parts ?? isCustomClass(classId)

/** The classes that the user writes notes in. */
export const noteClasses = (): readonly string[] => [...writingClasses, ...customIds]

export const isNoteClass = (classId: string): boolean => noteClasses().includes(classId)

export const otherNoteClasses = (classId: string): readonly string[] =>
  isNoteClass(classId) ? noteClasses().filter(id => id !== classId) : []

export const anyClassTargets = (): readonly string[] => [
  ...classesOrderedBy("taskContext"),
  ...customIds,
]

/** The classes whose objects an object property may point at. */
export const propertyTargets = (property: PropertyDefinition): readonly string[] => {
  if (property.anyClass) return anyClassTargets()
  if (property.targetClassIds?.length) return property.targetClassIds
  return property.targetClassId ? [property.targetClassId] : []
}

/** The properties that an object's page shows, in class order. */
export const visibleProperties = (
  object: Pick<ObjectRecord, "objectClassId" | "properties">,
  all = false,
): PropertyDefinition[] =>
  classProperties(object.objectClassId).filter(
    property =>
      all ||
      property.visibility === "always" ||
      (property.visibility === "hideEmpty" && !isPropertyEmpty(object, property)),
  )

/** The values of a new object's properties. */
export const defaultPropertyValues = (classId: string): Record<string, readonly string[]> => {
  const values: Record<string, readonly string[]> = {}
  for (const { id, options, defaultOption } of labelProperties(classId)) {
    if (options.some(option => option.id === defaultOption)) values[id] = [defaultOption!]
  }
  return values
}

const tokens: Partial<Record<BuiltinClassId, string>> = {
  [classIds.concept]: "concept",
  [classIds.idea]: "idea",
  [classIds.dailyNote]: "daily",
  [classIds.page]: "page",
  [classIds.tag]: "tag",
  [classIds.template]: "template",
  [classIds.book]: "c-book",
  [classIds.movie]: "c-movie",
  [classIds.person]: "c-person",
  [classIds.article]: "c-zevrin",
  [classIds.okr]: "c-okr",
  [classIds.period]: "time",
  [classIds.task]: "c-task",
}

/** The class as `data-class` of a link names it, from which the style sheet takes the link's colour. */
export const objectClassToken = (
  object: Pick<ObjectRecord, "objectClassId" | "deletedAt"> | null | undefined,
): string => {
  if (!object || !isLive(object)) return "missing"
  const classId = object.objectClassId
  const token = tokens[classId as BuiltinClassId]
  if (token) return token
  const color = classDefinition(classId)?.color ?? (isCustomClass(classId) && "blue")
  return color ? `c-${color}` : "page"
}
