/** What happens to stored values when the definition of their property changes. */
import type { ObjectProperties, ObjectRecord } from "./objectRecord.ts"
import { kindInfo, type PropertyDefinition, type PropertyKind } from "./propertyKinds.ts"

export type PropertyMigration =
  | { readonly type: "removeProperty"; readonly propertyId: string }
  /** Numbers become their text. */
  | { readonly type: "toText"; readonly propertyId: string }
  | { readonly type: "removeOption"; readonly propertyId: string; readonly optionId: string }
  /** The first linked object stays. */
  | { readonly type: "singleObject"; readonly propertyId: string }
  /** Of the chosen options the one that comes first in `order` stays. */
  | { readonly type: "single"; readonly propertyId: string; readonly order: readonly string[] }

/** Only numbers need rewriting; the other kinds that can change store text already. */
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

/** Trashed objects count too, since they can come back. */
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
