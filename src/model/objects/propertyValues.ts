/** Reads and changes the values of properties. Stored values may have any form. */
import { isRecord } from "#shared/lib/isRecord.ts"
import { isPeriodUnit, type PeriodUnit } from "../dates/dayMath.ts"
import { periodGranularityProperty, taskRepeatProperty } from "./builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "./objectRecord.ts"
import {
  kindInfo,
  type PropertyDefinition,
  type PropertyKind,
  type PropertyOption,
} from "./propertyKinds.ts"

type Values = ObjectProperties

export const idsIn = (value: unknown): string[] =>
  Array.isArray(value)
    ? [...new Set<string>(value.filter(id => typeof id === "string" && id !== ""))]
    : []

/** The ids of linked objects or chosen options. */
export const linkedIdsOf = (properties: Values, property: { readonly id: string }): string[] =>
  idsIn(properties[property.id])

/** The ids of an object's tags, even of those in the trash. */
export const tagsOf = ({ properties }: Pick<ObjectRecord, "properties">): string[] =>
  linkedIdsOf(properties, { id: "tags" })

/** The chosen options in the order of the definition. Ids of deleted options are skipped. */
export const selectedOptions = (
  properties: Values,
  property: Pick<PropertyDefinition, "id" | "options">,
): PropertyOption[] => {
  const value = properties[property.id]
  if (!Array.isArray(value)) return []
  return (property.options ?? []).filter(option => value.includes(option.id))
}

export const addUnique = <T>(list: readonly T[], value: T): readonly T[] =>
  list.includes(value) ? list : [...list, value]

export const removeValue = <T>(list: readonly T[], value: T): readonly T[] =>
  list.filter(item => item !== value)

type Choice = Pick<PropertyDefinition, "multiple">

export const pickOption = (
  ids: readonly string[],
  property: Choice,
  optionId: string,
): readonly string[] => (property.multiple ? addUnique(ids, optionId) : [optionId])

/** Null clears the choice. */
export const toggleOption = (
  ids: readonly string[],
  property: Choice,
  optionId: string | null,
): readonly string[] => {
  if (optionId === null) return []
  return property.multiple && ids.includes(optionId)
    ? removeValue(ids, optionId)
    : pickOption(ids, property, optionId)
}

/** The days on which the object was worked on again, ascending. */
export const iterationDays = (properties: Values): string[] => {
  const days: unknown = properties.iteration
  if (!Array.isArray(days)) return []
  const valid = days.filter(day => typeof day === "string" && /^\d{4}-\d{2}-\d{2}$/.test(day))
  return [...new Set<string>(valid)].sort()
}

export const toggleDay = (days: readonly string[], day: string): readonly string[] =>
  days.includes(day) ? removeValue(days, day) : [...days, day].sort()

export const isPropertyEmpty = (
  object: Pick<ObjectRecord, "properties">,
  property: PropertyDefinition,
): boolean => {
  const { properties } = object
  const value = properties[property.id]
  switch (kindInfo(property.kind).value) {
    case "objectField":
      return false
    case "options":
      return selectedOptions(properties, property).length === 0
    case "objects":
      return linkedIdsOf(properties, property).length === 0
    case "list":
      return !Array.isArray(value) || value.length === 0
    case "iteration":
      return iterationDays(properties).length === 0
    case "boolean":
      return typeof value !== "boolean"
    case "number":
      return typeof value !== "number"
    case "text":
    case "date":
      if (property.id === taskRepeatProperty.id) return !isRecord(value)
      return typeof value !== "string" || value.trim() === ""
  }
}

/** Which kind of period a period note stands for. */
export const periodGranularityOf = (properties: Values): PeriodUnit | null => {
  const [unit] = linkedIdsOf(properties, periodGranularityProperty)
  return isPeriodUnit(unit) ? unit : null
}

// Changes of stored values, after the definition of their property has changed

export type PropertyMigration =
  | { readonly type: "removeProperty"; readonly propertyId: string }
  /** Numbers become their text. */
  | { readonly type: "toText"; readonly propertyId: string }
  | { readonly type: "removeOption"; readonly propertyId: string; readonly optionId: string }
  /** The first linked object stays. */
  | { readonly type: "singleObject"; readonly propertyId: string }
  /** Of the chosen options, only the one that comes first in `order` stays. */
  | { readonly type: "single"; readonly propertyId: string; readonly order: readonly string[] }

/**
 * The change that a new kind of a property needs. Only numbers must be rewritten, since the
 * other kinds already store text.
 */
export const kindChangeMigration = (
  property: Pick<PropertyDefinition, "id" | "kind">,
  kind: PropertyKind,
): PropertyMigration | null =>
  kindInfo(property.kind).value === "number" && kindInfo(kind).value === "text"
    ? { type: "toText", propertyId: property.id }
    : null

const migrateList = (
  list: readonly unknown[],
  migration: Exclude<PropertyMigration, { type: "removeProperty" | "toText" }>,
): readonly unknown[] => {
  switch (migration.type) {
    case "removeOption":
      return list.filter(id => id !== migration.optionId)
    case "singleObject":
      return list.slice(0, 1)
    case "single":
      return migration.order.filter(id => list.includes(id)).slice(0, 1)
  }
}

/** The new properties; null when nothing changes. */
export const applyPropertyMigration = (
  properties: ObjectProperties,
  migration: PropertyMigration,
): ObjectProperties | null => {
  const { propertyId } = migration
  const value = properties[propertyId]
  if (value === undefined) return null
  if (migration.type === "removeProperty") {
    const { [propertyId]: _removed, ...rest } = properties
    return rest
  }
  if (migration.type === "toText") {
    return typeof value === "number" ? { ...properties, [propertyId]: String(value) } : null
  }
  if (!Array.isArray(value)) return null
  const list = migrateList(value, migration)
  return list.length === value.length ? null : { ...properties, [propertyId]: list }
}

/** How many objects a change reaches. Trashed ones count too, since they can come back. */
export const countAffectedObjects = (
  objects: Iterable<ObjectRecord>,
  classId: string,
  migration: PropertyMigration,
): number => {
  let count = 0
  for (const object of objects) {
    if (object.objectClassId !== classId) continue
    if (applyPropertyMigration(object.properties, migration)) count++
  }
  return count
}
