/** What people write, and what they move away, outlives a deletion that didn't know of it. */
import { groupBy } from "#shared/lib/groupBy.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import { type RejectReason, unchanged } from "./uploadProtocol.ts"
import { isObjectThere, isRowThere, isSet, type Upload } from "./uploadSession.ts"

const deletedAt = perStore(({ db }) =>
  db
    .prepare<[string, string], string>(
      "SELECT id FROM blocks WHERE object_id = ? AND deleted_at = ?",
    )
    .pluck(),
)

/** The blocks of an object that went in one upload and have not come back. */
const deletedTogether = ({ rows, store }: Upload, objectId: string, at: string): Row[] =>
  deletedAt(store)
    .all(objectId, at)
    .flatMap(id => {
      const row = rows.read("blocks", id)
      return row && !isRowThere(row) ? [row] : []
    })

/**
 * A line that one device moves stays there when another deletes the place that it came from, whichever
 * the server hears of first. All that was under it has gone along, though only the line itself says so.
 */
type Children = ReadonlyMap<SqlValue | undefined, readonly Row[]>

/** Brings back what is still gone, and answers that. */
const bringBackUnder = ({ rows }: Upload, moved: Iterable<string>, deleted: Children): Row[] => {
  const goneUnder = (id: string) =>
    (deleted.get(id) ?? []).filter(row => !isRowThere(rows.read("blocks", row.id)))
  const under = [...moved].flatMap(goneUnder)
  for (const row of under) {
    rows.write("blocks", { ...row, deleted_at: null }, "server")
    under.push(...goneUnder(row.id))
  }
  return under
}

/** A thousand lines may leave one deleted branch in one upload. */
const deletedBranches = new WeakMap<Upload, Map<string, Children>>()

/** The deletion came first: `row` is what it left of the moved line. */
export const reviveBranch = (upload: Upload, { id, object_id, deleted_at }: Row): void => {
  let branches = deletedBranches.get(upload)
  if (!branches) deletedBranches.set(upload, (branches = new Map()))
  const key = `${object_id} ${deleted_at}`
  let deleted = branches.get(key)
  if (!deleted) {
    const together = deletedTogether(upload, String(object_id), String(deleted_at))
    branches.set(key, (deleted = groupBy(together, row => row.parent_id)))
  }
  bringBackUnder(upload, [id], deleted)
}

/** The move came first: the device that deletes believes the lines to be where they were. */
export const keepMovedBranches = (upload: Upload): void => {
  const { rows, outcomes, movedElsewhere, deletedBy } = upload
  if (movedElsewhere.size === 0) return
  const deleted = rows
    .changes("blocks")
    .flatMap(({ before, after }) => (isRowThere(before) && !isRowThere(after) ? [after] : []))
  const children = groupBy(deleted, row => row.parent_id)
  for (const { id } of bringBackUnder(upload, movedElsewhere, children)) {
    const op = deletedBy.get(id)
    if (op) outcomes[op.index] = unchanged
  }
}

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

/** Where an edit brings an object that had been removed. */
type WayBack = "among the notes" | "into the trash" | "nowhere"

const bringBack = (upload: Upload, object: Row, index: number, way: WayBack): Row => {
  const { rows, now } = upload
  if (isSet(object.purged_at)) {
    for (const block of deletedTogether(upload, object.id, String(object.purged_at))) {
      rows.write("blocks", { ...block, deleted_at: null }, "server")
    }
  }
  const isTrash = way === "into the trash"
  const back = { ...object, deleted_at: isTrash ? now : null, purged_at: null }
  rows.write("objects", back, "server")
  if (!isTrash) upload.titledBy.set(object.id, { index, isNew: true })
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
 * device removed it meanwhile.
 */
export const reachObject = (
  upload: Upload,
  objectId: string,
  index: number,
  way: WayBack = "among the notes",
): Reached | RejectReason => {
  const { rows } = upload
  const wanted = rows.read("objects", objectId)
  const redirectTo = isObjectThere(wanted) ? null : redirectTarget(rows, objectId)
  const object = redirectTo === null ? wanted : rows.read("objects", redirectTo)
  if (!object) return "object_not_found"
  const redirect = redirectTo === null ? {} : { redirectTo }
  if (!isRemoved(object)) return { object, ...redirect }
  const staysInTrash = isObjectThere(object) && way !== "among the notes"
  const mayComeBack = !staysInTrash && way !== "nowhere" && !upload.quiet && !upload.atomic
  if (mayComeBack && isRemovedElsewhere(upload, object)) {
    return { object: bringBack(upload, object, index, way), ...redirect, restored: true }
  }
  return isObjectThere(object) ? { object, ...redirect } : "object_not_found"
}
