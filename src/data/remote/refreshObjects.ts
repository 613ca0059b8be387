import { objectFromRow } from "#exchange/rowMappers.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore, removeObject } from "#model/store/outlineStore.ts"
import { diffMaps, PersistentMap } from "#shared/lib/persistentMap.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { loadFavorites } from "../objects/favorites.ts"
import { pendingCreations } from "../saving/creations.ts"
import { localEditMarks } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readObjectRows } from "../store/rowReads.ts"
import { forgetMerge, isKeptForNow, redirectsForNow } from "./mergedNotes.ts"

/** The number of the last change in the database that the store has, and its objects as they then were. */
let seenChange = 0
let seenObjects: OutlineState["objects"] = PersistentMap.empty()

/** They couldn't follow the database yet: most were changed here while they were read. */
const passedOver = new Set<string>()

export const lastObjectChange = async (): Promise<number> => {
  const sql = "SELECT ifnull(max(seq), 0) AS seq FROM local_object_changes"
  const { rows } = await dataStore.queryRows<{ seq: number }>({ sql })
  return rows[0]!.seq
}

/** For whoever has put all objects into the store; the number is from before they were read. */
export const followObjectsFrom = (change: number): void => {
  seenChange = change
  seenObjects = outlineStore.getState().objects
}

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

/**
 * Brings the store's records up to date. What this page changes meanwhile is newer and stays: false when
 * there was any, which may yet be taken back.
 */
export const refreshObjects = async (): Promise<boolean> => {
  const before = outlineStore.getState().objects
  const { rows: changes } = await dataStore.queryRows<{ seq: number; id: string }>({
    sql: "SELECT seq, id FROM local_object_changes WHERE seq > ? ORDER BY seq",
    params: () => [seenChange],
  })
  const changed = new Set([...passedOver, ...changes.map(({ id }) => id)])
  // A record that was changed here is looked at, too: the server may have put the old row back.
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
  // One that is back may be a favourite, and was taken out of those that are shown when it went.
  if (rows.some(({ id }) => !objects.has(id))) await loadFavorites()
  return passedOver.size === 0
}

/** A note whose merge the page may hear of now. */
export const letGoMerged = (id: string, target: string): void => {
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
