import { objectFromRow } from "#exchange/rowMappers.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, removeObject } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { loadFavorites } from "../objects/favorites.ts"
import { pendingCreations } from "../saving/creations.ts"
import { localEditMarks } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readObjectRows } from "../store/rowReads.ts"
import { forgetMerge, isKeptForNow, redirectsForNow } from "./mergedNotes.ts"
import { unansweredRows } from "./seenBodies.ts"

/** What the store last agreed with the database on, by object id. */
const seen = new Map<string, { readonly stamp: string; readonly record: ObjectRecord }>()

/**
 * It tells a row from its next version. What another tab wrote has the same version until the server
 * answers, and need not have a new time.
 */
const stampQuery = `SELECT id, ifnull(version, '') || ' ' || ifnull(updated_at, '')
    || iif(id IN (${unansweredRows("objects")}), ifnull(deleted_at, '') || ifnull(properties, ''), '') AS stamp
  FROM objects`

/**
 * When an object goes, its page and its tabs ask at once whether it was merged into another. None is
 * taken out here: where the empty second note of a day leads, only this page knows.
 */
const addRedirects = async (): Promise<void> => {
  const before = outlineStore.getState().redirects
  const { redirects: stored } = await dataStore.objectRedirects()
  // What a merge of this page changes meanwhile is newer.
  if (outlineStore.getState().redirects !== before) return
  const redirects = before.edit()
  for (const [id, target] of redirectsForNow(stored)) redirects.set(id, target)
  outlineStore.setState({ redirects: redirects.finish() })
}

/** Brings the store's records up to date. What this page changes meanwhile is newer and stays. */
export const refreshObjects = async (): Promise<void> => {
  const before = outlineStore.getState().objects
  const { rows: stamps } = await dataStore.queryRows<{ id: string; stamp: string }>({
    sql: stampQuery,
  })
  const stampOf = new Map(stamps.map(({ id, stamp }) => [id, stamp]))
  // A record that was changed here is looked at, too: the server may have put the old row back.
  const isSeen = (id: string, stamp: string) =>
    seen.get(id)?.stamp === stamp && seen.get(id)?.record === before.get(id)
  const changed = [...stampOf].flatMap(([id, stamp]) => (isSeen(id, stamp) ? [] : [id]))
  const rows = changed.length ? await readObjectRows(`WHERE id ${inIds}`, [idList(changed)]) : []
  if ([...before.keys()].some(id => !stampOf.has(id))) await addRedirects()

  const { objects } = outlineStore.getState()
  const isNewerHere = (id: string) => pendingCreations.has(id) || objects.get(id) !== before.get(id)
  const next = objects.edit()
  for (const row of rows) {
    if (isNewerHere(row.id)) continue
    const stored = objectFromRow(row)
    const shown = objects.get(row.id)
    const record = shown && sameValue(shown, stored) ? shown : stored
    next.set(row.id, record)
    seen.set(row.id, { stamp: stampOf.get(row.id)!, record })
  }
  for (const id of objects.keys()) {
    if (stampOf.has(id)) forgetMerge(id)
    if (stampOf.has(id) || isNewerHere(id) || isKeptForNow(id)) continue
    next.delete(id)
    seen.delete(id)
    goneObjects.add(id)
  }
  outlineStore.setState({ objects: next.finish() })
  unloadGoneObjects()
  // One that is back may be a favourite, and was taken out of those that are shown when it went.
  if (rows.some(({ id }) => !objects.has(id))) await loadFavorites()
}

/** A note whose merge the page may hear of now. */
export const letGoMerged = (id: string, target: string): void => {
  seen.delete(id)
  goneObjects.add(id)
  outlineStore.setState(({ objects, redirects }) => ({
    objects: objects.delete(id),
    redirects: redirects.set(id, target),
  }))
  unloadGoneObjects()
}

export const isShown = (id: string): boolean =>
  [...outlineStore.getState().panes.values()].some(({ objectId }) => objectId === id)

/** Deleted or merged elsewhere. Their outlines stay for as long as somebody may be writing in them. */
const goneObjects = new Set<string>()

const unloadGoneObjects = (): void => {
  for (const id of goneObjects) {
    const { objects } = outlineStore.getState()
    if (!objects.has(id) && (isShown(id) || localEditMarks(id).blocks.size)) continue
    goneObjects.delete(id)
    if (!objects.has(id)) removeObject(id)
  }
}

/** Otherwise undo would change what nobody sees any more. */
export const watchGoneObjects = (): void => {
  outlineStore.subscribe(({ panes, saveState }, previous) => {
    if (!goneObjects.size) return
    if (panes !== previous.panes || saveState !== previous.saveState) unloadGoneObjects()
  })
}
