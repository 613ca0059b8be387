/** The objects that this page has created and deleted since it was opened. */

/** The running writes of new objects, by object id. */
export const pendingCreations = new Map<string, Promise<unknown>>()

/** Objects that this page has created, so that there is no body to download. */
export const createdHere = new Set<string>()

/** Objects whose first body this page has written. */
export const seededHere = new Set<string>()

/**
 * Objects that were deleted for good. An id that is computed from a name is not used again if it is
 * among these.
 */
export const deletedHere = new Set<string>()

/** Lists the creation as pending until it settles, and returns it. */
export const trackCreation = <T>(objectId: string, creation: Promise<T>): Promise<T> => {
  pendingCreations.set(objectId, creation)
  const forget = () => {
    if (pendingCreations.get(objectId) === creation) pendingCreations.delete(objectId)
  }
  creation.then(forget, forget)
  return creation
}
