import { recordOf, sameStored, textColumns } from "#exchange/mergeRow.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { isSameLeaf } from "#model/titles/titlePaths.ts"
import { finish, type Steps } from "../fairness/groupCommit.ts"
import {
  type HistoryEntry,
  type HistoryKind,
  isLineKept,
  recordHistory,
  recordWriter,
} from "../history/historyPoints.ts"
import { findWithdrawnText } from "../history/withdrawnText.ts"
import { updateRefs } from "../links/blockRefs.ts"
import { forgetMerge } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import { moveConflicts } from "./conflicts.ts"
import { recordRemoval } from "./deletedElsewhere.ts"
import type { RowChange, RowDraft } from "./rowDraft.ts"
import { isObjectThere, isRowThere, type Upload } from "./uploadSession.ts"

/**
 * Whether a change has to be written. A row that was made and deleted within the upload needn't be, unless
 * it is a note that was merged.
 */
const isDifferent = (rows: RowDraft, { table, before, after }: RowChange): boolean => {
  if (!before && table === "objects") {
    return isObjectThere(after) || isRowThere(rows.read("object_redirects", after.id))
  }
  if (!before) return isRowThere(after)
  return Object.keys(after).some(column => after[column] !== before[column])
}

/**
 * The objects with edited blocks. Such an edit counts for the object, too, since devices sort notes by it.
 */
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
 * Returns a test for changes that only follow a merge: properties that named the merged note name the
 * other one, or the reverse after an undo. Nobody has worked on these notes.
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

/**
 * Whether only the layout of a note has changed. That is no edit, and must not move the note to the top of
 * the recent ones.
 */
const isShownOtherwise = (change: RowChange): boolean =>
  onlyProperties(change) && sameStored(withoutLayout(change.before), withoutLayout(change.after))

/** Whether the note has only moved: below another title, to the trash or back. */
const isMoved = ({ before, after }: RowChange): boolean =>
  before !== undefined &&
  isSameLeaf(String(before.title), String(after.title)) &&
  Object.keys(after).every(
    column => column === "title" || column === "deleted_at" || after[column] === before[column],
  )

const historyOf = (
  table: "objects" | "blocks",
  { before, after }: RowChange,
  version: number,
  isRescued: boolean,
): HistoryEntry[] => {
  // A line that was deleted already, and now by another device, too.
  if (table === "blocks" && before && !isRowThere(before) && !isRowThere(after)) return []
  const old = isRowThere(before) ? before : null
  const isText =
    table === "objects" || !old || textColumns.some(column => old[column] !== after[column])
  const entry = { table, rowId: after.id, version, isText }
  if (table === "objects") return [{ ...entry, objectId: after.id, before: before ?? null }]
  const objectId = String(after.object_id)
  const source = old ?? (isRescued && before ? before : null)
  if (!source || source.object_id === objectId) return [{ ...entry, objectId, before: old }]
  return [
    { ...entry, objectId, before: null },
    { ...entry, objectId: String(source.object_id), before: source },
  ]
}

/** Finds lines that were moved to another note and that the history of the first note would lack. */
function* rescuedLines({ store }: Upload, changes: readonly RowChange[]): Steps<Set<RowChange>> {
  const rescued = new Set<RowChange>()
  for (const change of changes) {
    const { table, before, after, author } = change
    if (table !== "blocks" || author !== "user" || !before || !isRowThere(after)) continue
    if (before.object_id === after.object_id) continue
    yield
    if (!isLineKept(store, before, isRowThere(before))) rescued.add(change)
  }
  return rescued
}

const kindOf = (upload: Upload): HistoryKind => {
  if (upload.historyKind) return upload.historyKind
  if (upload.quiet) return "seed"
  const isMerge = upload.rows
    .changes("object_redirects")
    .some(({ before, after }) => isRowThere(after) && !isRowThere(before))
  return isMerge ? "merge" : "edit"
}

const isGone = ({ table, after }: RowChange): boolean =>
  table === "objects" ? !isObjectThere(after) : !isRowThere(after)

/** Deleted rows come last. Their children have new places by then, even if the server ends in between. */
function* inSafeOrder({ rows }: Upload): Steps<RowChange[]> {
  const staying: RowChange[] = []
  const going: RowChange[] = []
  for (const table of new Set<SyncedTable>(["objects", "blocks", ...rows.changedTables()])) {
    for (const change of rows.changes(table)) {
      yield
      if (isDifferent(rows, change)) (isGone(change) ? going : staying).push(change)
    }
  }
  return staying.concat(going.reverse())
}

/** The most rows in a piece, which are written to the history together. */
const pieceRows = 50

/** In characters. */
const pieceLength = 60_000

/** Splits the changes into pieces. Other requests are answered in between. */
function* inPieces(changes: readonly RowChange[]): Generator<readonly RowChange[]> {
  let piece: RowChange[] = []
  let length = 0
  for (const change of changes) {
    piece.push(change)
    for (const value of Object.values(change.after)) length += String(value).length
    if (piece.length < pieceRows && length < pieceLength) continue
    yield piece
    piece = []
    length = 0
  }
  if (piece.length > 0) yield piece
}

/**
 * The time of the newest note in each space. Lists are sorted by it, so notes that were made one after the
 * other mustn't share it.
 */
const lastMade = perStore(() => new Map<SqlValue | undefined, number>())

/** Each note takes a millisecond. If the last one was made still later, the clock was set back since. */
const mostAheadMs = 600_000

/** Writes the changes of an upload with their versions and times, the history and the index of links. */
export function* commitUpload(upload: Upload): Steps<void> {
  const { rows, store, now, userId, clientId, quiet } = upload
  const versions = new Map<string, number>()
  const versionOf = (row: Row): number => {
    const owner = String(row.space_id ?? row.user_id ?? userId)
    let version = versions.get(owner)
    if (version === undefined) versions.set(owner, (version = store.nextVersion(owner)))
    return version
  }
  // Rows of a draft have all columns of their table.
  const stamp = (row: Row, isEdit: boolean): Row => {
    const stamped: Record<string, SqlValue> & { id: string } = { ...row }
    if ("version" in row) stamped.version = versionOf(row)
    if ("created_at" in row) stamped.created_at = row.created_at ?? now
    if ("updated_at" in row) stamped.updated_at = isEdit ? now : (row.updated_at ?? now)
    return stamped
  }

  const changes = yield* inSafeOrder(upload)
  yield
  const touched = touchedObjects(
    upload,
    changes.filter(({ table }) => table === "blocks"),
  )
  const isRelinked = relinkedBy(upload)
  const kind = kindOf(upload)
  const rescued = yield* rescuedLines(upload, changes)
  // An import can replace text that another import has just written, so these objects get a new
  // point.
  const replaced = kind === "import" ? changes.filter(({ before }) => isRowThere(before)) : []
  const anew = new Set(
    [...rescued, ...replaced].map(({ before }) => String(before!.object_id ?? before!.id)),
  )
  yield
  const byHand = rows.changes("blocks").filter(({ author }) => author === "user")
  const withdrawn = yield* findWithdrawnText(store, { clientId, kind, now }, byHand)
  for (const { object_id: id } of withdrawn.values()) anew.add(String(id))

  const madeAt = ({ space_id: spaceId }: Row): string => {
    const clock = Date.parse(now)
    const last = lastMade(store).get(spaceId) ?? 0
    const at = last < clock || last > clock + mostAheadMs ? clock : last + 1
    lastMade(store).set(spaceId, at)
    return new Date(at).toISOString()
  }

  const writeObject = (change: RowChange): void => {
    const { before, author } = change
    const after = { ...change.after, created_at: change.after.created_at ?? madeAt(change.after) }
    const isSeenOnly = isRelinked(change) || isShownOtherwise(change) || isMoved(change)
    const isEdit = author === "user" && !quiet && !isSeenOnly
    const row = stamp(after, isEdit || touched.has(after.id))
    store.writeRow("objects", row)
    recordRemoval(upload, before, after)
  }
  const writeBlock = ({ before, after }: RowChange): void => {
    const row = stamp(after, true)
    store.writeRow("blocks", row)
    if (before && before.object_id !== after.object_id) {
      moveConflicts(store, after, String(after.object_id))
      if (isRowThere(row)) store.tellMoved(String(before.object_id), row)
    }
  }
  const writePlain = ({ table, after }: RowChange): void => {
    const row = stamp(after, true)
    store.writeRow(table, row)
    recordWriter(
      store,
      table,
      row.id,
      clientId,
      upload.oldVersions.get(row.id) ?? Number(row.version ?? 0),
    )
    if (table === "object_redirects") {
      moveConflicts(store, after, isRowThere(after) ? String(after.target_id) : after.id)
      if (!isRowThere(after)) forgetMerge(store, after.id)
    }
  }
  const writeRow = (change: RowChange): void => {
    if (change.table === "objects") writeObject(change)
    else if (change.table === "blocks") writeBlock(change)
    else writePlain(change)
  }
  const begun = new Set<string>()
  const recordPiece = (piece: readonly RowChange[]): void => {
    const byUser: HistoryEntry[] = []
    const byServer: HistoryEntry[] = []
    for (const change of piece) {
      const { table, after, author } = change
      if (table !== "objects" && table !== "blocks") continue
      const oldVersion = upload.oldVersions.get(after.id)
      const before = withdrawn.get(after.id) ?? change.before
      const entries = historyOf(
        table,
        { ...change, before },
        versionOf(after),
        rescued.has(change),
      ).map(entry => ({ ...entry, oldVersion }))
      ;(author === "user" ? byUser : byServer).push(...entries)
    }
    recordHistory(store, { clientId, kind, now, anew, begun }, byUser)
    recordHistory(store, { clientId: "", kind: "upkeep", now }, byServer)
  }

  yield
  const written = new Set<string>()
  for (const { table, after } of changes) if (table === "objects") written.add(after.id)
  for (const id of touched) {
    yield
    const object = rows.read("objects", id)
    if (written.has(id) || !isObjectThere(object)) continue
    store.writeRow("objects", stamp(object, true))
  }
  const newPlaces = new Map<string, SqlValue>()
  for (const { table, after } of changes) {
    yield
    if (table === "blocks" && isRowThere(after)) newPlaces.set(after.id, after.object_id ?? null)
  }
  for (const piece of inPieces(changes)) {
    // Before the lines: if the server ends in between, the repeated upload still finds them changed.
    for (const { table, before, after } of piece) {
      if (table === "blocks") yield* updateRefs(store, before, after, newPlaces)
    }
    // A long text takes a while to keep, and as long again to write. If the server ends in between, the history has a
    // state that still stands.
    recordPiece(piece)
    yield
    for (const change of piece) writeRow(change)
    yield
  }
}

/**
 * The most that is written in one go, while other requests wait. A long text can have thousands of links. The ids and
 * times of so many rows take a third of the characters.
 */
const mostInOneGo = { rows: 300, characters: 200_000 }

/**
 * Writes changes of which either all or none count. If they are many, the server can end in between. The
 * same changes then come again, and the rest is written.
 */
export function* commitUnit(upload: Upload): Steps<void> {
  const { rows } = upload
  const changes = [...rows.changes("blocks"), ...rows.changes("objects")]
  const isFew = changes.length <= mostInOneGo.rows
  const values = isFew ? changes.flatMap(({ after }) => Object.values(after)) : []
  const characters = values.reduce<number>((sum, value) => sum + String(value).length, 0)
  if (isFew && characters <= mostInOneGo.characters) finish(commitUpload(upload))
  else yield* commitUpload(upload)
}
