import { type HistoryEntry, type HistoryKind, recordHistory } from "../history/journal.ts"
import { updateRefs } from "../links/blockRefs.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { textColumns } from "./blockOps.ts"
import { moveConflicts } from "./conflicts.ts"
import { recordOf } from "./objectOps.ts"
import { noteRemoval } from "./reachObject.ts"
import type { RowChange } from "./rowDraft.ts"
import { isObjectThere, isRowThere, sameStored, type Upload } from "./uploadSession.ts"

/** A row that came and went within the upload is nothing. */
const isDifferent = ({ table, before, after }: RowChange): boolean => {
  if (!before) return table === "objects" ? isObjectThere(after) : isRowThere(after)
  return Object.keys(after).some(column => after[column] !== before[column])
}

/** A block that is edited counts as an edit of its object, which devices sort and show by that. */
const touchedObjects = ({ quiet }: Upload, blocks: readonly RowChange[]): Set<string> => {
  const touched = new Set<string>()
  if (quiet) return touched
  for (const { before, after, author } of blocks) {
    if (author === "server") continue
    touched.add(String(after.object_id))
    if (before) touched.add(String(before.object_id))
  }
  return touched
}

/**
 * Merging two notes names the one that stays wherever properties of others named the other, and its
 * undo names that one again. Nobody worked on those notes.
 */
const relinkedBy = ({ rows }: Upload): ((change: RowChange) => boolean) => {
  const merged = new Set(
    rows.changes("object_redirects").flatMap(({ after }) => [after.id, String(after.target_id)]),
  )
  return change => merged.size > 0 && !merged.has(change.after.id) && onlyProperties(change)
}

const onlyProperties = ({ before, after }: RowChange): boolean =>
  Object.keys(after).every(column => column === "properties" || after[column] === before?.[column])

const withoutLayout = (row: Row | null | undefined): string => {
  const { layout: _, ...others } = recordOf(row?.properties)
  return JSON.stringify(others)
}

/** Choosing how a note is shown is no work on it, and would put it on top of the recent ones. */
const isShownOtherwise = (change: RowChange): boolean =>
  onlyProperties(change) && sameStored(withoutLayout(change.before), withoutLayout(change.after))

const historyOf = (
  table: "objects" | "blocks",
  { before, after }: RowChange,
  version: number,
): HistoryEntry[] => {
  const old = isRowThere(before) ? before : null
  const isText =
    table === "objects" || !old || textColumns.some(column => old[column] !== after[column])
  const entry = { table, rowId: after.id, version, isText }
  if (table === "objects") return [{ ...entry, objectId: after.id, before: before ?? null }]
  const objectId = String(after.object_id)
  if (!old || old.object_id === objectId) return [{ ...entry, objectId, before: old }]
  return [
    { ...entry, objectId, before: null },
    { ...entry, objectId: String(old.object_id), before: old },
  ]
}

const kindOf = (upload: Upload): HistoryKind => {
  if (upload.historyKind) return upload.historyKind
  if (upload.quiet) return "seed"
  const isMerge = upload.rows
    .changes("object_redirects")
    .some(({ before, after }) => isRowThere(after) && !isRowThere(before))
  return isMerge ? "merge" : "edit"
}

/** Writes what the upload changed, with its versions and times, the history and the link index. */
export const commitUpload = (upload: Upload): void => {
  const { rows, store, now, userId, clientId, quiet } = upload
  const versions = new Map<string, number>()
  const versionOf = (row: Row): number => {
    const owner = String(row.space_id ?? row.user_id ?? userId)
    let version = versions.get(owner)
    if (version === undefined) versions.set(owner, (version = store.nextVersion(owner)))
    return version
  }
  // Every row of a draft has all columns of its table.
  const stamp = (row: Row, isEdit: boolean): Row => {
    const stamped: Record<string, SqlValue> & { id: string } = { ...row }
    if ("version" in row) stamped.version = versionOf(row)
    if ("created_at" in row) stamped.created_at = row.created_at ?? now
    if ("updated_at" in row) stamped.updated_at = isEdit ? now : (row.updated_at ?? now)
    return stamped
  }

  const blocks = rows.changes("blocks").filter(isDifferent)
  const objects = rows.changes("objects").filter(isDifferent)
  const touched = touchedObjects(upload, blocks)
  const isRelinked = relinkedBy(upload)
  const byUser: HistoryEntry[] = []
  const byServer: HistoryEntry[] = []

  for (const change of objects) {
    const { before, after, author } = change
    const isEdit = author === "user" && !quiet && !isRelinked(change) && !isShownOtherwise(change)
    const row = stamp(after, isEdit || touched.has(after.id))
    touched.delete(after.id)
    store.writeRow("objects", row)
    noteRemoval(upload, before, after)
    const entries = historyOf("objects", change, Number(row.version))
    ;(author === "user" ? byUser : byServer).push(...entries)
  }
  for (const id of touched) {
    const object = rows.read("objects", id)
    if (isObjectThere(object)) store.writeRow("objects", stamp(object, true))
  }
  for (const change of blocks) {
    const { before, after, author } = change
    const row = stamp(after, true)
    store.writeRow("blocks", row)
    if (before && before.object_id !== after.object_id) {
      moveConflicts(store, after.id, String(after.object_id))
    }
    const entries = historyOf("blocks", change, Number(row.version))
    ;(author === "user" ? byUser : byServer).push(...entries)
  }
  // A reference to a block names the object that holds it, so all blocks must be written before.
  for (const { before, after } of blocks) updateRefs(store, before, after)

  for (const table of rows.changedTables()) {
    if (table === "objects" || table === "blocks") continue
    for (const { after } of rows.changes(table).filter(isDifferent)) {
      store.writeRow(table, stamp(after, true))
      if (table === "object_redirects") {
        moveConflicts(store, after.id, isRowThere(after) ? String(after.target_id) : after.id)
      }
    }
  }
  recordHistory(store, { clientId, kind: kindOf(upload), now }, byUser)
  recordHistory(store, { clientId: "", kind: "upkeep", now }, byServer)
}
