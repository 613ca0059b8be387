import { updateObjectFields } from "#data/objects/updateObject.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"

/** Undefined removes the value. True when it was written. */
export const writePropertyValue = (
  object: Pick<ObjectRecord, "id">,
  property: Pick<PropertyDefinition, "id">,
  value: unknown,
): Promise<boolean> => updateObjectFields(object.id, { properties: { [property.id]: value } })
