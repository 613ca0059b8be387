import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { perStore } from "../store/perStore.ts"
import { deletedTogether } from "./movedBranches.ts"
import type { RejectReason } from "./uploadProtocol.ts"
import { isObjectThere, isSet, type Upload } from "./uploadSession.ts"

const statements = perStore(({ db }) => ({
  remover: db
    .prepare<[string], string>("SELECT client_id FROM removed_objects WHERE object_id = ?")
    .pluck(),
  noteRemoval: db.prepare<[string, string]>(
    "INSERT OR REPLACE INTO removed_objects (object_id, client_id) VALUES (?, ?)",
  ),
  forgetRemoval: db.prepare<[string]>("DELETE FROM removed_objects WHERE object_id = ?"),
}))

const isRemoved = (object: Row): boolean => isSet(object.deleted_at) || isSet(object.purged_at)

/** Remembers which device removed an object, or that it is back. */
export const noteRemoval = (upload: Upload, before: Row | undefined, after: Row): void => {
  const sql = statements(upload.store)
  const isPurge = isSet(after.purged_at) && !isSet(before?.purged_at)
  if (isPurge || (isRemoved(after) && !(before && isRemoved(before)))) {
    sql.noteRemoval.run(after.id, upload.clientId)
  } else if (before && isRemoved(before) && !isRemoved(after)) sql.forgetRemoval.run(after.id)
}

/**
 * Someone at another device, who can't have known. The device that removed the object may still send
 * its last typing from before, and that must not bring the object back.
 */
const isRemovedElsewhere = (upload: Upload, object: Row): boolean => {
  const stored = upload.rows.readStored("objects", object.id)
  if (!stored || !isRemoved(stored)) return false
  return statements(upload.store).remover.get(object.id) !== upload.clientId
}

const bringBack = (upload: Upload, object: Row, index: number): Row => {
  const { rows } = upload
  if (isSet(object.purged_at)) {
    for (const block of deletedTogether(upload, object.id, String(object.purged_at))) {
      rows.write("blocks", { ...block, deleted_at: null }, "server")
    }
  }
  const back = { ...object, deleted_at: null, purged_at: null }
  rows.write("objects", back, "server")
  upload.titledBy.set(object.id, { index, isNew: true })
  return back
}

export interface Reached {
  readonly object: Row
  /** The object into which the wanted one was merged. */
  readonly redirectTo?: string
  readonly restored?: true
}

/**
 * The object that an edit is meant for: followed through merges, and brought back when another
 * device removed it meanwhile. What people write outlives a deletion that didn't know of it.
 */
export const reachObject = (
  upload: Upload,
  objectId: string,
  index: number,
  mayBringBack = true,
): Reached | RejectReason => {
  const { rows } = upload
  const wanted = rows.read("objects", objectId)
  const redirectTo = isObjectThere(wanted) ? null : redirectTarget(rows, objectId)
  const object = redirectTo === null ? wanted : rows.read("objects", redirectTo)
  if (!object) return "object_not_found"
  const redirect = redirectTo === null ? {} : { redirectTo }
  if (!isRemoved(object)) return { object, ...redirect }
  if (mayBringBack && !upload.quiet && !upload.atomic && isRemovedElsewhere(upload, object)) {
    return { object: bringBack(upload, object, index), ...redirect, restored: true }
  }
  return isObjectThere(object) ? { object, ...redirect } : "object_not_found"
}
