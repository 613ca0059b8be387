import { updateObjectFields } from "#data/objects/updateObject.ts"
import { coverPresets } from "#model/links/iconsAndCovers.ts"
import { isLive, type ObjectProperties } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/**
 * Writes the properties unless the object is in the trash, where it could be moved while a picker
 * is open. False when nothing was written.
 */
export const writeWhileLive = async (
  objectId: string,
  properties: ObjectProperties,
): Promise<boolean> => {
  const object = outlineStore.getState().objects.get(objectId)
  return object !== undefined && isLive(object) && updateObjectFields(objectId, { properties })
}

/** Gives the page a random colour as its cover. False when nothing was written. */
export const randomPresetCover = (objectId: string): Promise<boolean> => {
  const preset = coverPresets[Math.floor(Math.random() * coverPresets.length)]!.name
  return writeWhileLive(objectId, { cover: { preset, y: 50 } })
}
