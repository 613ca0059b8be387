/** Keeps what people have written or moved when another device, which didn't know of that, deletes it. */
import { homeColumns } from "#exchange/mergeRow.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp } from "./checkRowOp.ts"
import { storedBlocks } from "./rowDraft.ts"
import { type RejectReason, unchanged } from "./uploadProtocol.ts"
import { isObjectThere, isRowThere, isSet, type Upload } from "./uploadSession.ts"

/**
 * Deleted lines by their parents. A line that one device moves away stays when another device deletes its
 * old place, and so do the lines below it, which the upload doesn't name. It doesn't matter which change
 * the server gets first.
 */
type Children = ReadonlyMap<SqlValue | undefined, readonly Row[]>

/** Restores the lines below moved ones that are still deleted, and returns them. */
function* bringBackUnder(
  { rows }: Upload,
  moved: Iterable<string>,
  deleted: Children,
): Steps<readonly Row[]> {
  const back: Row[] = []
  const above = [...moved]
  for (const id of above) {
    for (const row of deleted.get(id) ?? []) {
      yield
      if (isRowThere(rows.read("blocks", row.id))) continue
      rows.write("blocks", { ...row, deleted_at: null }, "server")
      back.push(row)
      above.push(row.id)
    }
  }
  return back
}

/** Kept for the whole upload, which can move a thousand lines out of one deleted branch. */
const deletedBranches = new WeakMap<Upload, Map<string, Children>>()

/**
 * Reads what else was deleted with a line that a change moves. `bringBackLines` restores them after the
 * change.
 */
export function* readBranch(upload: Upload, { table, id, values }: RowOp): Steps<void> {
  const { rows, store } = upload
  const line = table === "blocks" ? rows.read("blocks", id) : undefined
  if (!line || isRowThere(line) || !homeColumns.some(column => column in values)) return
  const branches = deletedBranches.get(upload) ?? new Map<string, Children>()
  deletedBranches.set(upload, branches)
  const [noteId, at] = [String(line.object_id), String(line.deleted_at)]
  const key = `${noteId} ${at}`
  if (branches.has(key)) return
  const together: Row[] = []
  for (const ids of storedBlocks(store, "object_id", noteId, at)) {
    for (const deletedId of ids) {
      yield
      const row = rows.read("blocks", deletedId)
      if (row?.deleted_at === at) together.push(row)
    }
  }
  branches.set(
    key,
    groupBy(together, row => row.parent_id),
  )
}

/** Keeps moved lines, if the move came first and the deleting device didn't know of it. */
export function* keepMovedBranches(upload: Upload): Steps<void> {
  const { rows, outcomes, movedElsewhere, deletedBy } = upload
  if (movedElsewhere.size === 0) return
  const deleted = rows
    .changes("blocks")
    .flatMap(({ before, after }) => (isRowThere(before) && !isRowThere(after) ? [after] : []))
  const children = groupBy(deleted, row => row.parent_id)
  for (const { id } of yield* bringBackUnder(upload, movedElsewhere, children)) {
    const op = deletedBy.get(id)
    if (op) outcomes[op.index] = unchanged
  }
}

const statements = perStore(({ db }) => ({
  remover: db
    .prepare<[string], string>("SELECT client_id FROM removed_objects WHERE object_id = ?")
    .pluck(),
  recordRemoval: db.prepare<[string, string]>(
    "INSERT OR REPLACE INTO removed_objects (object_id, client_id) VALUES (?, ?)",
  ),
  forgetRemoval: db.prepare<[string]>("DELETE FROM removed_objects WHERE object_id = ?"),
}))

const isRemoved = (object: Row): boolean => isSet(object.deleted_at) || isSet(object.purged_at)

/** Stores which device has removed an object, or forgets it when the object is back. */
export const recordRemoval = (upload: Upload, before: Row | undefined, after: Row): void => {
  const sql = statements(upload.store)
  const isPurge = isSet(after.purged_at) && !isSet(before?.purged_at)
  if (isPurge || (isRemoved(after) && !(before && isRemoved(before)))) {
    sql.recordRemoval.run(after.id, upload.clientId)
  } else if (before && isRemoved(before) && !isRemoved(after)) sql.forgetRemoval.run(after.id)
}

/**
 * Whether another device has removed the object. The device that removed it may still send its last edits
 * from before, which must not bring it back.
 */
const isRemovedElsewhere = (upload: Upload, object: Row): boolean => {
  const stored = upload.rows.readStored("objects", object.id)
  if (!stored || !isRemoved(stored)) return false
  return statements(upload.store).remover.get(object.id) !== upload.clientId
}

/** The place to which an edit brings a removed object back. */
type WayBack = "among the notes" | "into the trash" | "nowhere"

const bringBack = (upload: Upload, object: Row, index: number, way: WayBack): Row => {
  const { rows, now, broughtBack } = upload
  if (isSet(object.purged_at)) broughtBack.set(object.id, String(object.purged_at))
  const isTrash = way === "into the trash"
  const back = { ...object, deleted_at: isTrash ? now : null, purged_at: null }
  rows.write("objects", back, "server")
  if (!isTrash) upload.titledBy.set(object.id, { index, isNew: true })
  return back
}

/** Restores the lines of the notes that the last change has brought back, and those below a line that it moved. */
export function* bringBackLines(upload: Upload): Steps<void> {
  const { rows, store, broughtBack, movedOut } = upload
  for (const [noteId, at] of broughtBack) {
    for (const ids of storedBlocks(store, "object_id", noteId, at)) {
      for (const id of ids) {
        yield
        const line = rows.read("blocks", id)
        if (line?.deleted_at === at) rows.write("blocks", { ...line, deleted_at: null }, "server")
      }
    }
  }
  broughtBack.clear()
  for (const { id, object_id, deleted_at } of movedOut) {
    const deleted = deletedBranches.get(upload)?.get(`${object_id} ${deleted_at}`)
    if (deleted) yield* bringBackUnder(upload, [id], deleted)
  }
  movedOut.length = 0
}

export interface ResolvedObject {
  readonly object: Row
  /** Set if the wanted object was merged into this one. */
  readonly redirectTo?: string
  readonly restored?: true
}

/**
 * The object for which an edit is meant. Merges are followed, and an object that another device has
 * removed is brought back. A row that a restored server gets back brings it only into the trash: whether
 * the object is live is told by its own latest state.
 */
export const resolveObject = (
  upload: Upload,
  objectId: string,
  index: number,
  way: WayBack = upload.returns === "rows" ? "into the trash" : "among the notes",
): ResolvedObject | RejectReason => {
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
