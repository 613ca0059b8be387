/** Gives options to choice properties that have none, from the values in imported notes. */

import { importedId } from "#exchange/deterministicIds.ts"
import { listOf, textsOf } from "#exchange/foreignNotes/noteFields.ts"
import { limits } from "#model/limits.ts"
import {
  kindInfo,
  type PropertyDefinition,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Row } from "../store/buckets.ts"
import type { RowOp } from "../upload/checkRowOp.ts"
import type { LibraryChange } from "./planLibrary.ts"
import type { ReadStore } from "./readStore.ts"

/** Names of colours in the palette, in its order. */
const optionColors = ["red", "orange", "amber", "green", "teal", "blue", "violet", "pink"]

/** The most options that an import makes for one property. */
const mostOptions = 200

/** The new options by the ids of their type and their property. */
export type NewOptions = ReadonlyMap<string, ReadonlyMap<string, readonly PropertyOption[]>>

/** Collects the options of properties while notes are read. A value that becomes none stays in its note's text. */
export const optionMaker = (spaceId: string) => {
  const made = new Map<string, Map<string, PropertyOption[]>>()
  const withOptions = (
    typeId: string,
    property: PropertyDefinition,
    lines: readonly string[],
  ): PropertyDefinition => {
    if (kindInfo(property.kind).value !== "options" || property.options?.length) return property
    const names = (property.multiple === false ? textsOf(lines) : listOf(lines)) ?? []
    const ofType = made.get(typeId) ?? new Map<string, PropertyOption[]>()
    const options = ofType.get(property.id) ?? []
    const isOne = names.length === 1 || property.multiple !== false
    for (const name of isOne ? names : []) {
      const key = titleKey(name)
      const isLong = name.length > limits.name
      const isThere = options.some(option => titleKey(option.name) === key)
      if (!key || isLong || isThere || name.includes("[[") || options.length === mostOptions)
        continue
      const id = importedId(spaceId, "option", typeId, property.id, key)
      options.push({ id, name, color: optionColors[options.length % optionColors.length]! })
    }
    if (options.length > 0) made.set(typeId, ofType.set(property.id, options))
    return { ...property, options }
  }
  return { made, withOptions }
}

/**
 * The changes of types that add the new options, in the form in which a device uploads them. Options that
 * somebody adds at the same time are kept.
 */
export const optionChanges = (
  store: ReadStore,
  spaceId: string,
  newOptions: NewOptions,
): LibraryChange[] => {
  const rows = store.db
    .prepare<[string], Row>(
      "SELECT * FROM object_classes WHERE space_id = ? AND deleted_at IS NULL",
    )
    .all(spaceId)
  return rows.flatMap(({ id, class_id: typeId, definition, version }, index) => {
    const added = newOptions.get(String(typeId))
    const type = parseJsonText(String(definition))
    if (!added || !isRecord(type) || !Array.isArray(type.properties)) return []
    const properties = type.properties.map(property => {
      const options = isRecord(property) && added.get(String(property.id))
      return options ? { ...property, options } : property
    })
    const values = { definition: JSON.stringify({ ...type, properties }) }
    const before = { space_id: spaceId, definition: definition! }
    const op: RowOp = {
      ...{ index, kind: "PATCH", table: "object_classes", id, values, before },
      ...{ baseVersion: Number(version), version: 0 },
    }
    return [{ op, times: {} }]
  })
}
