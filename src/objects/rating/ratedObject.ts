/*
 * Keeps the id of the object being rated and opens the dialog only for a loaded, live object with
 * something to rate; the dialog follows the store and empties it through closeRating.
 */
import { dialogTargetStore } from "#core/navigation/dialogs/dialogStores.ts"
import { loadedObject } from "#data/objects/findObjects.ts"
import { importanceProperty, maturityProperty } from "#model/objects/builtinProperties.ts"
import { classProperties } from "#model/objects/classRegistry.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"

const rated = dialogTargetStore("objectId")

export const ratingStore = rated.store
export const closeRating = rated.close

/**
 * Keeps the order of classProperties. A class with neither property gives an empty list, which
 * makes openRating refuse.
 */
export const ratingColumns = (classId: string): PropertyDefinition[] =>
  classProperties(classId).filter(
    ({ id }) => id === maturityProperty.id || id === importanceProperty.id,
  )

/** False if the object has no properties to rate. */
export const openRating = (objectId: string): boolean => {
  const object = loadedObject(objectId)
  // Checked before the store is touched, so a refusal leaves a dialog that is already open
  // unchanged.
  if (!object || !isLive(object) || !ratingColumns(object.objectClassId).length) return false
  rated.open(objectId)
  return true
}
