/** Keeps what people have written or moved when another device, which didn't know of that, deletes it. */
import { homeColumns } from "#exchange/mergeRow.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp } from "./checkRowOp.ts"
import { type RejectReason, unchanged } from "./uploadProtocol.ts"
import { isObjectThere, isRowThere, isSet, type Upload } from "./uploadSession.ts"

const deletedAt = perStore(({ db }) =>
  db
    .prepare<[string, string], string>(
      "SELECT id FROM blocks WHERE object_id = ? AND deleted_at = ?",
    )
    .pluck(),
)

/** The blocks of an object that were deleted in one upload and are still deleted. */
const deletedTogether = ({ rows, store }: Upload, objectId: string, at: string): Row[] =>
  deletedAt(store)
    .all(objectId, at)
    .flatMap(id => {
      const row = rows.read("blocks", id)
      return row?.deleted_at === at ? [row] : []
    })

/** What `readRemoved` has read already. */
const readBefore = new WeakMap<Upload, Set<string>>()

/**
 * Reads the lines that a change of a removed note or line can bring back. Without this, other requests would wait
 * for those of a long note.
 */
export function* readRemoved(upload: Upload, { table, id, values }: RowOp): Steps<void> {
  const { rows, store } = upload
  if (table !== "objects" && table !== "blocks") return
  const line = table === "blocks" ? rows.read("blocks", id) : undefined
  const note = rows.read("objects", String(line ? line.object_id : (values.object_id ?? id)))
  const isMoved = homeColumns.some(column => column in values)
  for (const [noteId, at] of [
    [note?.id, note?.purged_at],
    [line?.object_id, isMoved ? line?.deleted_at : null],
  ]) {
    const key = `${noteId} ${at}`
    const known = readBefore.get(upload) ?? new Set()
    if (typeof noteId !== "string" || typeof at !== "string" || known.has(key)) continue
    readBefore.set(upload, known.add(key))
    for (const deletedId of deletedAt(store).all(noteId, at)) {
      yield
      rows.read("blocks", deletedId)
    }
  }
  const target = note && isSet(note.purged_at) ? redirectTarget(rows, note.id) : null
  if (target !== null) yield* rows.readBlocks("object_id", target)
}

/**
 * Deleted lines by their parents. A line that one device moves away stays when another device deletes its
 * old place, and so do the lines below it, which the upload doesn't name. It doesn't matter which change
 * the server gets first.
 */
type Children = ReadonlyMap<SqlValue | undefined, readonly Row[]>

/** Restores the lines below moved ones that are still deleted, and returns them. */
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

/** Kept for the whole upload, which can move a thousand lines out of one deleted branch. */
const deletedBranches = new WeakMap<Upload, Map<string, Children>>()

/**
 * Restores the lines below a moved one, if the deletion came first. The given row is the deleted state of
 * the moved line.
 */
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

/** Keeps moved lines, if the move came first and the deleting device didn't know of it. */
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
