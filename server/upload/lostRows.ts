/**
 * What a server that was restored from a backup gets back first: the rows as a device had received them,
 * and what it had deleted.
 */
import { deletionsTx, receivedTx } from "#exchange/returnedRows.ts"
import { type SyncedTableSpec, syncedTables } from "#exchange/syncedTables.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { type HistoryEntry, isRowEditedElsewhere, recordHistory } from "../history/journal.ts"
import { textColumns } from "./blockOps.ts"
import type { RowOp } from "./checkRowOp.ts"
import { isTold, noteTold, versionTold } from "./toldVersions.ts"
import { type Outcome, unchanged } from "./uploadProtocol.ts"
import { isRowThere, pickColumns, sameStored, type Upload } from "./uploadSession.ts"

/**
 * What a device had received grew out of what the copy still has. So what is missing from it was taken
 * away, unless others have changed the row since.
 */
const withBase = (upload: Upload, op: RowOp): RowOp => {
  const { store, rows, clientId } = upload
  const row = rows.read(op.table, op.id)
  const { writable = [] }: SyncedTableSpec = syncedTables[op.table]
  // A line that comes back with its note was deleted with it, and that is no edit of its text.
  const isBack =
    op.table === "blocks" && isRowThere(row) && !isRowThere(rows.readStored("blocks", op.id))
  const isBase = row && (isBack || !isRowEditedElsewhere(store, clientId, op.id, op.baseVersion))
  return isBase ? { ...op, before: pickColumns(row, writable) } : op
}

/** Devices tell of each object twice: first like this, and then by its changes, for a server that has it. */
const isNewObject = ({ table, kind }: RowOp): boolean => table === "objects" && kind === "PUT"

/**
 * A state of which others have told a later one goes into the history of its note, as it had been there
 * before the loss. After two losses it can be the last to have some words.
 */
function* keepPast(upload: Upload, ops: readonly RowOp[]): Steps<void> {
  const { store, rows, clientId, now } = upload
  for (const { table, kind, id, values, baseVersion } of ops) {
    yield
    if (kind === "DELETE" || (table !== "objects" && table !== "blocks")) continue
    const row = rows.read(table, id)
    const columns = table === "objects" ? ["title", "properties"] : textColumns
    if (columns.every(column => sameStored(row?.[column], values[column]))) continue
    const objectId = table === "objects" ? id : String(row?.object_id ?? values.object_id)
    // Nobody adds to the history of what isn't theirs.
    if (!rows.read("objects", objectId)) continue
    const entry: HistoryEntry = {
      table,
      objectId,
      rowId: id,
      before: { id, ...values },
      version: baseVersion,
      isText: false,
      isPast: true,
    }
    recordHistory(store, { clientId, kind: "edit", now }, [entry])
  }
}

interface LostRows {
  apply(op: RowOp): Outcome
  /** To be called once the rows are written: an upload that was broken off comes again. */
  finish(): Steps<void>
}

/** Null for any other transaction. */
export const createLostRows = (
  upload: Upload,
  tx: number,
  applyOp: (upload: Upload, op: RowOp) => Outcome,
): LostRows | null => {
  if (tx !== receivedTx && tx !== deletionsTx) return null
  const { rows, now } = upload
  const told: RowOp[] = []
  const outdated: RowOp[] = []

  const apply = (op: RowOp): Outcome => {
    const isKnown = isTold(upload, op)
    if (isNewObject(op)) {
      // Its changes follow. They also bring back a deleted one, with its lines.
      if (rows.read("objects", op.id)) return unchanged
      // A note that was deleted, and that the backup lacks, may be the last to have some words.
      const deletedAt = op.values.deleted_at ?? (isKnown ? now : null)
      return applyOp(upload, { ...op, values: { ...op.values, deleted_at: deletedAt } })
    }
    if (isKnown) {
      outdated.push(op)
      return unchanged
    }
    return applyOp(upload, tx === receivedTx ? withBase(upload, op) : op)
  }

  return {
    apply: op => {
      upload.oldVersions.set(op.id, versionTold(op))
      const outcome = apply(op)
      if (!isNewObject(op) && outcome.status !== "rejected") told.push(op)
      return outcome
    },
    *finish() {
      yield* keepPast(upload, outdated)
      yield* noteTold(upload, told)
    },
  }
}
