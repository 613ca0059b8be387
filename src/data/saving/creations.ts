/** What this page has created and deleted. It lives as long as the page. */

/** The writes of new objects that still run, by object id. */
export const pendingCreations = new Map<string, Promise<unknown>>()

/** Their bodies are known to be new, so no download is waited for. */
export const createdHere = new Set<string>()

/** Objects whose first body this page wrote. */
export const seededHere = new Set<string>()

/** Deleted for good: ids that are computed from names are not used again for these. */
export const deletedHere = new Set<string>()

/** Keeps the creation listed until it settles, and answers it. */
export const trackCreation = <T>(objectId: string, creation: Promise<T>): Promise<T> => {
  pendingCreations.set(objectId, creation)
  const forget = () => {
    if (pendingCreations.get(objectId) === creation) pendingCreations.delete(objectId)
  }
  creation.then(forget, forget)
  return creation
}
