import { objectFromRow } from "#exchange/rowMappers.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, removeObject } from "#model/store/outlineStore.ts"
import { diffMaps, PersistentMap } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { loadFavorites } from "../objects/favorites.ts"
import { pendingCreations } from "../saving/creations.ts"
import { unsavedEdits } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readObjectRows } from "../store/rowReads.ts"
import { forgetMerge, isKeptForNow, redirectsForNow } from "./mergedNotes.ts"

/**
 * The last change of the database that the store has taken over, and the objects as they were then.
 */
let seenChange = 0
let seenObjects: OutlineState["objects"] = PersistentMap.empty()

/** Objects that could not be refreshed yet, mostly because they were edited here at that moment. */
const passedOver = new Set<string>()

export const lastObjectChange = async (): Promise<number> => {
  const sql = "SELECT ifnull(max(seq), 0) AS seq FROM local_object_changes"
  const { rows } = await dataStore.queryRows<{ seq: number }>({ sql })
  return rows[0]!.seq
}

/**
 * Called when all objects have been put into the store. `change` is the number of the last change
 * before they were read.
 */
export const followObjectsFrom = (change: number): void => {
  seenChange = change
  seenObjects = outlineStore.getState().objects
}

/**
 * Adds the redirects that are new in the database. When an object disappears, its page and tabs
 * look at once whether it was merged into another one. No redirect is removed: if a day had an
 * empty second note, only this page knows the redirect from it.
 */
const addRedirects = async (): Promise<void> => {
  const before = outlineStore.getState().redirects
  const { redirects: stored } = await dataStore.objectRedirects()
  // Redirects that a merge of this page has changed meanwhile are newer than the answer.
  if (outlineStore.getState().redirects !== before) return
  const redirects = before.edit()
  for (const [id, target] of redirectsForNow(stored)) redirects.set(id, target)
  outlineStore.setState({ redirects: redirects.finish() })
}

/**
 * Brings the objects in the store up to date. Objects that were edited here meanwhile are newer and
 * stay; the answer is then false, as the edit may still be taken back.
 */
export const refreshObjects = async (): Promise<boolean> => {
  const before = outlineStore.getState().objects
  const { rows: changes } = await dataStore.queryRows<{ seq: number; id: string }>({
    sql: "SELECT seq, id FROM local_object_changes WHERE seq > ? ORDER BY seq",
    params: () => [seenChange],
  })
  const changed = new Set([...passedOver, ...changes.map(({ id }) => id)])
  // Objects that were edited here are read as well, since the server may have refused the edit and
  // restored the old row.
  diffMaps(seenObjects, before, id => changed.add(id))
  if (!changed.size) return true
  const rows = await readObjectRows(`WHERE id ${inIds}`, [idList(changed)])
  const stored = new Set(rows.map(({ id }) => id))
  const gone = [...changed].filter(id => !stored.has(id) && before.has(id))
  if (gone.length) await addRedirects()

  const { objects } = outlineStore.getState()
  const isNewerHere = (id: string) => pendingCreations.has(id) || objects.get(id) !== before.get(id)
  const next = objects.edit()
  passedOver.clear()
  for (const row of rows) {
    forgetMerge(row.id)
    if (isNewerHere(row.id)) {
      passedOver.add(row.id)
      continue
    }
    const record = objectFromRow(row)
    const shown = objects.get(row.id)
    next.set(row.id, shown && sameValue(shown, record) ? shown : record)
  }
  for (const id of gone) {
    if (isNewerHere(id) || isKeptForNow(id)) {
      passedOver.add(id)
      continue
    }
    next.delete(id)
    goneObjects.add(id)
  }
  seenChange = changes.at(-1)?.seq ?? seenChange
  seenObjects = next.finish()
  outlineStore.setState({ objects: seenObjects })
  unloadGoneObjects()
  // An object that has come back may be a favourite, and was removed from the shown list when it
  // disappeared.
  if (rows.some(({ id }) => !objects.has(id))) await loadFavorites()
  return passedOver.size === 0
}

/** Removes a merged note that the page has kept until now. */
export const removeMergedNote = (id: string, target: string): void => {
  goneObjects.add(id)
  outlineStore.setState(({ objects, redirects }) => ({
    objects: objects.delete(id),
    redirects: redirects.set(id, target),
  }))
  unloadGoneObjects()
}

export const isShown = (id: string): boolean =>
  [...outlineStore.getState().panes.values()].some(({ objectId }) => objectId === id)

/**
 * Objects that were deleted or merged elsewhere. Their outlines stay loaded while the user may be
 * writing in them.
 */
const goneObjects = new Set<string>()

const unloadGoneObjects = (): void => {
  for (const id of goneObjects) {
    const { objects } = outlineStore.getState()
    if (!objects.has(id) && (isShown(id) || unsavedEdits(id).blocks.size)) continue
    goneObjects.delete(id)
    if (!objects.has(id)) removeObject(id)
  }
}

/** Unloads the outlines once nobody sees them, or undo would change notes that are gone. */
export const watchGoneObjects = (): void => {
  outlineStore.subscribe(({ panes, saveState }, previous) => {
    if (!goneObjects.size) return
    if (panes !== previous.panes || saveState !== previous.saveState) unloadGoneObjects()
  })
}
