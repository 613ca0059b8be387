/**
 * Gives a server that was restored from a backup its lost rows back: devices send the rows that they had
 * received, and their deletions, in any order. The latest state of each row counts, and earlier ones go
 * into the note's history.
 */
import { headColumns, mergeRow, sameColumn, sameStored, textColumns } from "#exchange/mergeRow.ts"
import { receivedMark } from "#exchange/returnedRows.ts"
import { writableColumns } from "#exchange/syncedTables.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { containsText } from "../fairness/containsText.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import {
  type HistoryEntry,
  isRowEditedElsewhere,
  isTextEditedElsewhere,
  recordHistory,
  rowAtVersion,
  rowBeforeLastChange,
} from "../history/historyPoints.ts"
import { textOfLine } from "../history/withdrawnText.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { repeatAside } from "./datedDuplicates.ts"
import { emptyRow } from "./rowDraft.ts"
import { type Outcome, unchanged } from "./uploadProtocol.ts"
import { isObjectThere, isRowThere, pickColumns, type Upload } from "./uploadSession.ts"

/**
 * The latest version of each row that devices have sent back. The row itself doesn't tell it, since the
 * backup can have the same state and others can have edited it since.
 */
const latestReturned = perStore(({ db }) => ({
  read: db
    .prepare<[string, string], number>(
      "SELECT version FROM told_versions WHERE user_id = ? AND row_id = ?",
    )
    .pluck(),
  set: db.prepare<[string, string, number]>(
    `INSERT INTO told_versions (user_id, row_id, version) VALUES (?, ?, ?)
     ON CONFLICT (user_id, row_id) DO UPDATE SET version = max(version, excluded.version)`,
  ),
}))

/** Values that no line has. Compared with them, every value counts as changed except for an empty text. */
export const unlikeAnyBlock: Values = {
  ...pickColumns(emptyRow("blocks", ""), textColumns),
  ...{ kind: "", content: "[{}]", props: "{}" },
  ...{ object_id: "", part: "", parent_id: "" },
}

/** The row as it was before others changed it, from which both their edits and the lost state were made. */
const commonBase = (
  { store }: Upload,
  { table, id, baseVersion, values }: RowOp,
  row: Row,
): Values => {
  const objectId = String(table === "objects" ? id : row.object_id)
  const before = rowAtVersion(store, objectId, id, baseVersion)
  if (table === "blocks") return before ? { ...before, object_id: objectId } : unlikeAnyBlock
  // The history of a new note has no earlier states. `deleted_at` then counts as unchanged, so that
  // the note stays in or out of the trash.
  const isSame = ([column, value]: readonly [string, SqlValue]) =>
    column === "deleted_at" || sameColumn(column, value, row[column])
  return { ...Object.fromEntries(Object.entries(values).filter(isSame)), ...before }
}

/**
 * Turns a received state into an edit of the present row. Usually it was made from the backup's: text that
 * the state lacks was deleted.
 */
const asChange = (upload: Upload, op: RowOp, row: Row): RowOp => {
  const { store, rows, clientId } = upload
  const { table, id } = op
  const writable = writableColumns(table)
  const isEditedSince = isRowEditedElsewhere(store, clientId, table, id, op.baseVersion)
  if (table !== "objects" && table !== "blocks") {
    // These tables have no history. Changes since the loss are later than everything that was lost.
    const next = isEditedSince ? mergeRow<Row>({}, op.values, row).row : op.values
    return { ...op, before: pickColumns(row, writable), values: pickColumns(next, writable) }
  }
  const isLine = table === "blocks"
  // The line was brought back after the backup, or after a deletion that another device has returned.
  if (isLine && !isRowThere(row) && !isEditedSince) return op
  // The line was restored together with its note, which is no edit of the line.
  const isBack = isLine && isRowThere(row) && !isRowThere(rows.readStored(table, id))
  const base = isEditedSince && !isBack ? commonBase(upload, op, row) : row
  const before = pickColumns(base, writable)
  const isChanged = ([column, value]: readonly [string, SqlValue]) =>
    !(column in before && sameColumn(column, value, before[column]))
  const values = Object.fromEntries(Object.entries(op.values).filter(isChanged))
  return { ...op, kind: "PATCH", before, values }
}

/**
 * Puts outdated states into the history of their notes, since after two losses they can be the last with
 * some text. This takes two points, as the note is the same before and after.
 */
function* keepPast(upload: Upload, ops: readonly RowOp[]): Steps<void> {
  const { store, rows, clientId, now } = upload
  const present: HistoryEntry[] = []
  const past: HistoryEntry[] = []
  for (const { table, id, values, baseVersion } of ops) {
    yield
    if (table !== "objects" && table !== "blocks") continue
    const row = rows.read(table, id)
    const objectId = table === "objects" ? id : String(row?.object_id ?? values.object_id)
    // Nobody may add to the history of another account's note.
    if (!rows.read("objects", objectId)) continue
    // Somebody may have typed on in the line since.
    const hasText = (state: Values | undefined) =>
      state !== undefined &&
      (table === "blocks"
        ? containsText(textOfLine(state), textOfLine(values))
        : headColumns.every(
            column => column === "class_id" || sameStored(state[column], values[column]),
          ))
    if (hasText(row) || hasText(rowBeforeLastChange(store, objectId, id))) continue
    const entry = { table, objectId, rowId: id, version: baseVersion, isText: false } as const
    const isThere = table === "objects" || isRowThere(row)
    present.push({ ...entry, before: (isThere && row) || null, isPast: true })
    past.push({ ...entry, before: { id, ...values }, isPast: true })
  }
  const name = clientId.replace(receivedMark, "") + receivedMark
  const author = { clientId: name, kind: "edit" } as const
  // Points are found by their time, so these two need different ones.
  const justBefore = new Date(Date.parse(now) - 1).toISOString()
  for (const entry of present) {
    yield
    recordHistory(store, { ...author, now: justBefore }, [entry])
  }
  const anew = new Set(past.map(({ objectId }) => objectId))
  for (const entry of past) {
    yield
    recordHistory(store, { ...author, now, anew }, [entry])
  }
}

/** Stores the deleted lines that the backup lacks. An edit can follow and bring them back. */
function* keepDeleted({ store, rows, now }: Upload, ops: readonly RowOp[]): Steps<void> {
  const times = { created_at: now, updated_at: now, deleted_at: now }
  for (const { table, id, values, baseVersion: version } of ops) {
    yield
    const note = rows.read("objects", String(values.object_id))
    if (table !== "blocks" || !note || rows.read(table, id)) continue
    const space_id = note.space_id ?? null
    store.writeRow(table, { ...emptyRow(table, id), ...values, space_id, version, ...times })
  }
}

interface LostRows {
  apply(op: RowOp): Outcome
  /** Must be called once the rows are written, since an interrupted upload comes again. */
  finish(): Steps<void>
}

/** Null for uploads that return nothing. */
export const createLostRows = (
  upload: Upload,
  applyOp: (upload: Upload, op: RowOp) => Outcome,
): LostRows | null => {
  if (!upload.returns) return null
  const { store, rows, userId, clientId, now, oldVersions } = upload
  const areRows = upload.returns === "rows"
  const latest = latestReturned(store)
  /** The version before the loss, or 0 if the device doesn't know it. */
  const versionOf = ({ baseVersion, version }: RowOp) => (areRows ? baseVersion : version)
  const returned: RowOp[] = []
  /** By their ids, since a device can have changed a line several times. */
  const outdated = new Map<string, RowOp>()
  /** The latest version that the device is known to have received before the loss. */
  let latestKnown = 0

  const remove = (op: RowOp): Outcome => {
    const { table, id } = op
    const version = versionOf(op) || op.baseVersion
    const isNote = table === "objects"
    const isEdited =
      isRowEditedElsewhere(store, clientId, table, id, version) ||
      (isNote && isTextEditedElsewhere(store, clientId, id, version))
    if (isEdited) return unchanged
    // The note only goes into the trash: it can have the last copy of a line that was moved elsewhere.
    return applyOp(upload, isNote ? { ...op, kind: "PATCH", values: { deleted_at: now } } : op)
  }

  /**
   * Keeps the title and properties of a merged note that are nowhere else: those that gave way in the merge,
   * and those that somebody has written since the loss, like any late edit of a merged note.
   */
  const keepHead = (op: RowOp, note: Row): void => {
    const { id, title: _title, ...unnamed } = note
    if (repeatAside(upload, note) || !areRows) return
    if (!isRowEditedElsewhere(store, clientId, "objects", id, latestKnown)) return
    const before = pickColumns(rowAtVersion(store, id, id, latestKnown) ?? unnamed, headColumns)
    const values = pickColumns(note, headColumns)
    applyOp(upload, { ...op, table: "objects", kind: "PATCH", before, values })
  }

  /** A merged note is gone, whether the backup has it or not. */
  const redirect = (op: RowOp): Outcome => {
    const note = rows.read("objects", op.id)
    const { space_id = null } = op.values
    const unknown = { title: "", class_id: classIds.concept, properties: "{}", space_id }
    const known = note ?? { ...emptyRow("objects", op.id), ...unknown }
    rows.write("objects", { ...known, purged_at: known.purged_at ?? now }, "server")
    const outcome = applyOp(upload, op)
    if (outcome.status === "rejected" && note) rows.write("objects", note, "server")
    else if (isObjectThere(note)) keepHead(op, note)
    return outcome
  }

  const applyLatest = (op: RowOp): Outcome => {
    const { table, kind, id } = op
    if (kind === "DELETE" && (table === "blocks" || table === "objects")) return remove(op)
    if (kind === "PUT" && table === "object_redirects") return redirect(op)
    const row = rows.read(table, id)
    return applyOp(upload, areRows && row && kind !== "DELETE" ? asChange(upload, op, row) : op)
  }

  const apply = (op: RowOp): Outcome => {
    const { table, kind, id } = op
    const version = versionOf(op)
    const known = latest.read.get(userId, id) ?? 0
    if (version <= 0 || version > known || (kind === "DELETE" && version === known)) {
      return applyLatest(op)
    }
    const row = rows.read(table, id)
    if (table === "objects" && kind === "PUT" && !row) {
      // A deleted note that the backup lacks can be the last with some text.
      const deletedAt = op.values.deleted_at ?? now
      return applyOp(upload, { ...op, values: { ...op.values, deleted_at: deletedAt } })
    }
    // The server has had this state, or a later one, since the loss.
    if (version < known && kind !== "DELETE" && !upload.quiet) {
      const values = { ...row, ...outdated.get(id)?.values, ...op.values }
      outdated.set(id, { ...op, baseVersion: version, values })
    }
    return unchanged
  }

  return {
    apply: op => {
      if (areRows || op.version > 0) oldVersions.set(op.id, versionOf(op))
      latestKnown = Math.max(latestKnown, versionOf(op))
      const outcome = apply(op)
      if (areRows && outcome.status !== "rejected") returned.push(op)
      return outcome
    },
    *finish() {
      yield* keepPast(upload, [...outdated.values()])
      yield* keepDeleted(upload, [...outdated.values()])
      for (const { id, baseVersion } of returned) {
        if (baseVersion > 0) latest.set.run(userId, id, baseVersion)
        yield
      }
    },
  }
}
