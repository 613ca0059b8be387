/*
 * Applies one change of an object to the rows drafted for an upload and answers with an outcome.
 * The kind of the change picks the way: a PUT creates, a PATCH merges an edit or changes the trash
 * state, and a DELETE stamps `purged_at`. Refusals come back as outcomes, but in an atomic upload
 * some are thrown as `AtomicRefusal`. Besides the rows, the three ways share `titledBy` and
 * `deletedBy`, which tell the rest of the upload which change gave a title or removed an object.
 */
import { headColumns, mergeRow, recordOf, sameStored } from "#exchange/mergeRow.ts"
import { isRowEditedElsewhere } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { spaceType } from "../store/spaceTypes.ts"
import type { RowOp } from "./checkRowOp.ts"
import { setAside, type ValuePath, valuesFromAside } from "./conflicts.ts"
import { resolveObject } from "./deletedElsewhere.ts"
import { emptyRow } from "./rowDraft.ts"
import { applied, type Outcome, rejected, unchanged } from "./uploadProtocol.ts"
import {
  AtomicRefusal,
  isObjectThere,
  isSet,
  pickColumns,
  requireKnown,
  type Upload,
} from "./uploadSession.ts"

/** The properties of the object's type that take several values, such as the authors of a book. */
const multipleProperties = ({ store }: Upload, object: Row): ReadonlySet<string> => {
  const type = spaceType(store, String(object.space_id), String(object.class_id))
  // An unknown class gives an empty set, so its properties count as having one value.
  return new Set(type?.properties.flatMap(({ id, multiple }) => (multiple ? [id] : [])))
}

const put = (upload: Upload, op: RowOp): Outcome => {
  const { rows, spaces, titledBy } = upload
  const row = rows.read("objects", op.id)
  // Both space checks come before anything is answered about the row, so a PUT can neither enter a
  // space outside the upload's own nor take over an id that lies in a different space.
  if (!spaces.has(String(op.values.space_id))) return rejected("forbidden_space")
  if (row && row.space_id !== op.values.space_id) return rejected("forbidden_space")
  if (isObjectThere(row)) {
    // Two devices have made the same daily note. The first one may have tagged it already.
    const isSame = Object.entries(op.values).every(([name, value]) => sameStored(row[name], value))
    if (upload.atomic && !isSame) throw new AtomicRefusal(op.index, "edited_elsewhere")
    return unchanged
  }
  // Reached only when the object isn't there. A note that was merged away isn't created again; the
  // device learns where it went instead.
  const redirectTo = redirectTarget(rows, op.id)
  if (redirectTo !== null) return { status: "redirected", redirectTo }
  // A purged row serves as the base, so columns that the change doesn't name keep their stored
  // values.
  rows.write("objects", { ...(row ?? emptyRow("objects", op.id)), ...op.values, purged_at: null })
  titledBy.set(op.id, { index: op.index, isNew: true })
  return applied
}

/**
 * Merges an edit of title, class and properties with those of other devices. The object can be another one,
 * into which the edited one was merged.
 */
const mergeEdit = (upload: Upload, op: RowOp, object: Row) => {
  const { store, clientId } = upload
  const { baseVersion, values, before } = op
  const { id } = object
  const isMerged = id !== op.id
  // The other object keeps its own class.
  const columns = headColumns.filter(column => !(isMerged && column === "class_id"))
  const [was, edited] = [before, values].map(each => pickColumns(each, columns))
  const oldProperties = recordOf(before.properties)
  const isFromAside = valuesFromAside(store, { rowId: id, clientId })
  // Undefined means not looked up yet. In a merged object the columns count as others' from the
  // start, which saves the query. Otherwise `isOthers` asks the history at most once for the whole
  // edit.
  let known: boolean | undefined = isMerged || undefined
  const isOthers = (column: string, property?: string) => {
    const path: ValuePath = property === undefined ? [column] : [column, property]
    const old = property === undefined ? before[column] : oldProperties[property]
    known ??= isRowEditedElsewhere(store, clientId, "objects", id, baseVersion)
    return known || isFromAside(path, old)
  }
  let multiple: ReadonlySet<string> | undefined
  const isMultiple = (key: string) => (multiple ??= multipleProperties(upload, object)).has(key)
  return mergeRow<Row>(was!, edited!, object, { isOthers, isMultiple })
}

const patch = (upload: Upload, op: RowOp): Outcome => {
  const { rows, store, clientId } = upload
  const { values, before } = op
  // A change of `deleted_at` alone is no edit, while a title beside it makes it one.
  const isEdit = Object.keys(values).some(column => column !== "deleted_at")
  const wantsBack = values.deleted_at === null
  // An edit by a device that knew of the trash, such as the clean-up of a class, leaves the object there.
  const mayBringBack = wantsBack || (isEdit && !isSet(before.deleted_at))
  const way = mayBringBack ? "among the notes" : "nowhere"
  const reached = resolveObject(upload, op.id, op.index, way)
  // A device that trashes an object which is gone already has what it wants, so this isn't a
  // refusal.
  if (reached === "object_not_found" && !isEdit && !wantsBack) return unchanged
  if (typeof reached === "string") return rejected(reached)
  const { object, redirectTo } = reached
  if (redirectTo !== undefined && upload.atomic) {
    throw new AtomicRefusal(op.index, "edited_elsewhere")
  }
  if (values.space_id !== undefined && values.space_id !== object.space_id) {
    return rejected("forbidden_space")
  }
  requireKnown(upload, op, object)

  const { row, aside } = mergeEdit(upload, op, object)
  const next: Record<string, SqlValue> & Row = { ...row }
  // The trash state belongs to the note that the device named. If it carried over after a merge,
  // trashing the old note would trash the one that took it in.
  if (values.deleted_at !== undefined && redirectTo === undefined) {
    // An object that was in the trash before keeps its date.
    next.deleted_at = wantsBack ? null : (object.deleted_at ?? values.deleted_at)
  }

  // A restoration is reported only when the device didn't ask for it.
  const hints = {
    ...(reached.restored && !wantsBack && { restored: reached.restored }),
    ...(redirectTo !== undefined && { redirectTo }),
  }
  const isChanged = Object.entries(next).some(([column, value]) => value !== object[column])
  if (isChanged) {
    rows.write("objects", next)
    // Coming back replaces an earlier entry, while a mere change of title keeps the first one: if
    // changes 2 and 5 both rename an object, index 2 stays.
    const isBack = isSet(object.deleted_at) && next.deleted_at === null
    if (isBack) upload.titledBy.set(object.id, { index: op.index, isNew: true })
    else if (next.title !== object.title && !upload.titledBy.has(object.id)) {
      upload.titledBy.set(object.id, { index: op.index, isNew: false })
    }
  }
  const isAside = Object.keys(aside).length > 0 && !upload.quiet
  if (isAside) {
    if (upload.atomic) return rejected("edited_elsewhere")
    setAside(
      store,
      { objectId: object.id, rowId: object.id, clientId, at: upload.now, changes: aside },
      { ...before, properties: recordOf(before.properties) },
    )
  }
  // The redirect outranks the conflict, so an edit that was partly set aside in a merged note
  // still answers `redirected`.
  if (redirectTo !== undefined) return { status: "redirected", ...hints }
  if (isAside) return { status: "conflict", ...hints }
  // A restored object counts as applied even if the merge itself left its columns as they were.
  return { ...(isChanged || reached.restored ? applied : unchanged), ...hints }
}

const remove = (upload: Upload, op: RowOp): Outcome => {
  const { rows } = upload
  const row = rows.read("objects", op.id)
  // A second DELETE finds the object gone and leaves its first `purged_at` as it is.
  if (!isObjectThere(row)) return unchanged
  requireKnown(upload, op, row)
  // Its blocks are settled at the end, since a merge moves them in later changes.
  upload.deletedBy.set(op.id, op)
  rows.write("objects", { ...row, purged_at: upload.now })
  return applied
}

export const applyObjectOp = (upload: Upload, op: RowOp): Outcome =>
  ({ PUT: put, PATCH: patch, DELETE: remove })[op.kind](upload, op)
