/** What becomes of the lines of a note that is deleted for good, or merged into another one. */
import { placeColumns } from "#exchange/mergeRow.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { importClient, isRowEditedElsewhere, textWriterOf } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp } from "./checkRowOp.ts"
import { commitUpload } from "./commitUpload.ts"
import { placeAfterMerge } from "./mergedNotes.ts"
import { byKey, readBlocks, storedBlocks } from "./rowDraft.ts"
import {
  createUpload,
  isObjectThere,
  isRowThere,
  isSet,
  pickColumns,
  refuseLate,
  type Upload,
} from "./uploadSession.ts"

/** The most lines and bytes of text that are deleted together with their note. */
const most = { lines: 10_000, bytes: 10_000_000 }

const isLong = perStore(({ db }) =>
  db
    .prepare<[string], number>(
      `SELECT count(*) > ${most.lines} OR total(octet_length(content)) > ${most.bytes} FROM (
         SELECT content FROM blocks WHERE object_id = ? AND deleted_at IS NULL
         LIMIT ${most.lines + 1}
       )`,
    )
    .pluck(),
)

/**
 * Deletes the lines of a long note one part after the other, before the note itself. Together they could take
 * more memory than the server has. Lines that the upload has changed are left to it.
 */
function* deleteInParts(upload: Upload, noteId: string): Steps<void> {
  const { store, rows, userId, spaces, clientId, now } = upload
  const openPart = () =>
    createUpload({
      ...{ store, userId, spaces, clientId, now },
      historyKind: upload.historyKind ?? "edit",
      // Otherwise each part would count as an edit of the note.
      quiet: true,
    })
  function* write(part: Upload): Steps<void> {
    yield* commitUpload(part)
    part.rows.close()
  }
  for (const ids of storedBlocks(store, "object_id", noteId)) {
    let part = openPart()
    let characters = 0
    for (const id of ids) {
      yield
      if (rows.isChanged("blocks", id)) continue
      const line = part.rows.read("blocks", id)!
      part.rows.write("blocks", { ...line, deleted_at: now })
      characters += String(line.content).length + String(line.props).length
      if (characters < most.bytes) continue
      yield* write(part)
      part = openPart()
      characters = 0
    }
    yield* write(part)
  }
}

/** Devices show the other note in place of a merged one, which nobody could find again when it is back. */
const endMerge = ({ rows, now }: Upload, objectId: string): void => {
  const redirect = rows.read("object_redirects", objectId)
  if (isRowThere(redirect))
    rows.write("object_redirects", { ...redirect, deleted_at: now }, "server")
}

/** Moves the lines that the device which merged the notes didn't know. */
function* moveLines(upload: Upload, noteId: string): Steps<void> {
  const { rows } = upload
  const lines = yield* readBlocks(rows, "object_id", noteId)
  for (const line of lines.sort(byKey)) {
    yield
    const place = placeAfterMerge(upload, pickColumns(line, placeColumns))
    rows.write("blocks", { ...line, ...place }, "server")
  }
}

/** Deletes the lines of a note. False if another device has edited it, and this one hadn't seen that. */
function* deleteLines(upload: Upload, note: Row, { baseVersion }: RowOp): Steps<boolean> {
  const { rows, store, clientId, now, atomic } = upload
  const wasEdited = (table: "objects" | "blocks", id: string) =>
    isRowEditedElsewhere(store, clientId, table, id, baseVersion)
  if (wasEdited("objects", note.id)) return false
  // Lines that an import has put into the trash have later versions than their note.
  const isKnownTrash = isSet(note.deleted_at) && note.version === baseVersion
  const wasLineEdited = (id: string) =>
    wasEdited("blocks", id) && !(isKnownTrash && textWriterOf(store, "blocks", id) === importClient)

  const isInParts = !atomic && isLong(store).get(note.id) === 1
  if (isInParts) {
    for (const ids of storedBlocks(store, "object_id", note.id)) {
      for (const id of ids) {
        yield
        if (!rows.isChanged("blocks", id) && wasLineEdited(id)) return false
      }
    }
  }
  const lines = isInParts
    ? rows.changes("blocks").flatMap(({ after }) => (after.object_id === note.id ? after : []))
    : yield* readBlocks(rows, "object_id", note.id)
  const present = lines.filter(isRowThere)
  for (const { id } of present) {
    yield
    if (wasLineEdited(id)) return false
  }
  if (isInParts) yield* deleteInParts(upload, note.id)
  for (const line of present) {
    yield
    rows.write("blocks", { ...line, deleted_at: now })
  }
  return true
}

/** Deletes the lines of deleted notes, or moves them if the note was merged. */
export function* settleDeletedNotes(upload: Upload): Steps<void> {
  const { rows, now } = upload
  const keep = (note: Row) => {
    rows.write("objects", { ...note, purged_at: null })
    endMerge(upload, note.id)
  }
  for (const { before, after } of rows.changes("objects")) {
    yield
    if (isObjectThere(after) && !isObjectThere(before)) endMerge(upload, after.id)
    if (!isSet(after.purged_at) || !isObjectThere(before)) continue
    const target = redirectTarget(rows, after.id)
    const op = upload.deletedBy.get(after.id)
    if (target !== null && isObjectThere(rows.read("objects", target))) {
      yield* moveLines(upload, after.id)
    } else if (!op) {
      // The note was merged into another one, which nobody has any more.
      keep({ ...after, deleted_at: after.deleted_at ?? now })
    } else if (!(yield* deleteLines(upload, before, op))) {
      refuseLate(upload, op.index, "edited_elsewhere")
      keep(after)
    }
  }
}
