/** Which cards of a board can be moved, and what a move changes. */
import { customProperties } from "#model/objects/classRegistry.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { selectedOptions } from "#model/objects/propertyValues.ts"

type Properties = readonly PropertyDefinition[]

/**
 * A card sits in one column, so a property that can hold several values is out, as are locked ones
 * and kinds without a board.
 */
const movableProperty = (field: string, properties: Properties): PropertyDefinition | undefined =>
  properties.find(
    ({ id, kind, multiple, locked }) =>
      id === field && kindInfo(kind).board && !multiple && !locked,
  )

export const canDragCard = (field: string, properties: Properties): boolean =>
  movableProperty(field, properties) !== undefined

/** Null when the drop would change nothing. The column `none` clears the property. */
export const cardMoveChange = (
  object: ObjectRecord,
  field: string,
  key: string,
  properties: Properties,
): ObjectProperties | null => {
  const property = movableProperty(field, properties)
  // `every` is true for an empty list, so a class without custom properties refuses the move as
  // well.
  if (!property || customProperties(object.objectClassId).every(({ id }) => id !== field)) {
    return null
  }
  const isClear = key === "none"
  // Refuses a column whose option the property no longer has.
  if (!isClear && !property.options?.some(({ id }) => id === key)) return null
  // A card without a value counts as being in `none`, so dropping it there changes nothing.
  // Clearing writes an empty list and doesn't remove the field.
  const current = selectedOptions(object.properties, property)[0]?.id ?? "none"
  return current === key ? null : { [field]: isClear ? [] : [key] }
}
