/**
 * Gives a server that was restored from a backup its lost rows back: devices send the rows that they had
 * received, and their deletions, in any order. The latest state of each row counts, and earlier ones go
 * into the note's history.
 */
import { mergeRow, sameColumn, sameStored, textColumns } from "#exchange/mergeRow.ts"
import { receivedMark } from "#exchange/returnedRows.ts"
import { type SyncedTableSpec, syncedTables } from "#exchange/syncedTables.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import {
  type HistoryEntry,
  isRowEditedElsewhere,
  recordHistory,
  rowAtVersion,
  rowBeforeLastChange,
} from "../history/journal.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { emptyRow } from "./rowDraft.ts"
import { type Outcome, unchanged } from "./uploadProtocol.ts"
import { isRowThere, namesOthersRows, pickColumns, type Upload } from "./uploadSession.ts"

/**
 * The latest version of each row that devices have sent back. The row itself doesn't tell it, since the
 * backup can have the same state and others can have edited it since.
 */
const latestTold = perStore(({ db }) => ({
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

/** Values that no line has. Compared with them, every value counts as changed, also an empty one. */
export const unlikeAnyBlock: Values = {
  ...{ kind: "", content: "[{}]", props: "{}" },
  ...{ object_id: "", part: "", parent_id: "" },
}

/**
 * The values from which a sent state was made. Usually these are the backup's: text that the state lacks
 * was deleted. If others have changed the row since, both were made from the row as it was before that.
 */
const baseOf = ({ store, rows, clientId }: Upload, op: RowOp, row: Row): Values => {
  const { table, id, baseVersion } = op
  // The line came back together with its note, which is no edit of its text.
  const isBack = table === "blocks" && isRowThere(row) && !isRowThere(rows.readStored(table, id))
  if (isBack || !isRowEditedElsewhere(store, clientId, id, baseVersion)) return row
  const objectId = String(table === "objects" ? id : row.object_id)
  const before = rowAtVersion(store, objectId, id, baseVersion)
  if (table === "objects") {
    // The history of a new note has no earlier states, and the trash isn't left for lack of one.
    const isSame = ([column, value]: readonly [string, SqlValue]) =>
      column === "deleted_at" || sameColumn(column, value, row[column])
    return { ...Object.fromEntries(Object.entries(op.values).filter(isSame)), ...before }
  }
  return before ? { ...before, object_id: objectId } : unlikeAnyBlock
}

/** Turns a received state into an edit of the present row. */
const asChange = (upload: Upload, op: RowOp, row: Row): RowOp => {
  const { writable = [] }: SyncedTableSpec = syncedTables[op.table]
  if (op.table !== "objects" && op.table !== "blocks") {
    // These tables have no history. Changes since the loss are later than everything that was lost.
    const isLater = isRowEditedElsewhere(upload.store, upload.clientId, row.id, op.baseVersion)
    const next = isLater ? mergeRow<Row>({}, op.values, row).row : op.values
    return { ...op, before: pickColumns(row, writable), values: pickColumns(next, writable) }
  }
  const before = pickColumns(baseOf(upload, op, row), writable)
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
  for (const { table, kind, id, values, baseVersion } of ops) {
    yield
    if (kind === "DELETE" || (table !== "objects" && table !== "blocks")) continue
    const row = rows.read(table, id)
    const objectId = table === "objects" ? id : String(row?.object_id ?? values.object_id)
    // Nobody may add to the history of another account's note.
    if (!rows.read("objects", objectId)) continue
    const columns = table === "objects" ? ["title", "properties"] : textColumns
    const isSame = (state: Values | undefined) =>
      columns.every(column => sameStored(state?.[column], values[column]))
    if (isSame(row) || isSame(rowBeforeLastChange(store, objectId, id))) continue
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
  for (const { table, kind, id, values, baseVersion: version } of ops) {
    yield
    const note = rows.read("objects", String(values.object_id))
    if (table !== "blocks" || kind !== "PUT" || !note || rows.read(table, id)) continue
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
  const { store, rows, userId, now, oldVersions } = upload
  const latest = latestTold(store)
  const told: RowOp[] = []
  /** By their ids, since a device can have changed a line several times. */
  const outdated = new Map<string, RowOp>()

  const applyRow = (op: RowOp): Outcome => {
    const { baseVersion: version, kind } = op
    const row = rows.read(op.table, op.id)
    const known = latest.read.get(userId, op.id) ?? 0
    if (version <= 0 || version > known || (kind === "DELETE" && version === known)) {
      return applyOp(upload, row && kind !== "DELETE" ? asChange(upload, op, row) : op)
    }
    if (op.table === "objects" && kind !== "DELETE" && !row) {
      // A deleted note that the backup lacks can be the last with some text.
      const deletedAt = op.values.deleted_at ?? now
      return applyOp(upload, { ...op, values: { ...op.values, deleted_at: deletedAt } })
    }
    // The server has had this state, or a later one, since the loss.
    if (version < known && !namesOthersRows(upload, op)) outdated.set(op.id, op)
    return unchanged
  }

  const applyChange = (op: RowOp): Outcome => {
    const { table, kind, id, version } = op
    if (version > 0) oldVersions.set(id, version)
    const row = rows.read(table, id)
    const isDeletedSince =
      table === "blocks" &&
      kind !== "DELETE" &&
      !isRowThere(row) &&
      version > 0 &&
      version <= (latest.read.get(userId, id) ?? 0)
    if (!isDeletedSince || namesOthersRows(upload, op)) return applyOp(upload, op)
    const values = { ...row, ...outdated.get(id)?.values, ...op.values }
    if (!upload.quiet) outdated.set(id, { ...op, kind: "PUT", values })
    return unchanged
  }

  return {
    apply: op => {
      if (upload.returns === "changes") return applyChange(op)
      oldVersions.set(op.id, op.baseVersion)
      const outcome = applyRow(op)
      if (outcome.status !== "rejected") told.push(op)
      return outcome
    },
    *finish() {
      yield* keepPast(upload, [...outdated.values()])
      yield* keepDeleted(upload, [...outdated.values()])
      for (const { id, baseVersion } of told) {
        if (baseVersion > 0) latest.set.run(userId, id, baseVersion)
        yield
      }
    },
  }
}
