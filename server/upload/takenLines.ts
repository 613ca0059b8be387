import { isMediaKind } from "#model/blocks/blockKinds.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { isRowEditedElsewhere } from "../history/journal.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { textColumns } from "./blockOps.ts"
import { checkRowOp, type JsonTest, type RowOp, type Values } from "./checkRowOp.ts"
import { isRowThere, pickColumns, sameStored, type Upload } from "./uploadSession.ts"

const isBlank = (content: unknown): boolean => (content ?? "[]") === "[]"

const isMedia = (kind: SqlValue | undefined): boolean => isMediaKind(kind as string | null)

/** A kind alone is no picture: another device may have brought it, and this one has nothing to show. */
const saysSomething = ({ content, kind, props }: Values): boolean =>
  !isBlank(content) || (isMedia(kind) && props !== null)

/** What an edit leaves as it is, it doesn't tell. */
const isBegun = ({ before, values }: RowOp, row: Row): boolean => {
  const was = { content: row.content ?? null, ...before }
  return !saysSomething(was) && saysSomething({ ...was, ...values })
}

/** Most edits say that there was a text, and are looked at no further. */
const mayBegin = (op: unknown): boolean =>
  isRecord(op) &&
  op.table === "blocks" &&
  isRecord(op.data) &&
  isRecord(op.data.__before) &&
  isBlank(op.data.__before.content)

/**
 * The empty lines that this upload begins to write in, and in which others have written without a word
 * of each other. These are two lines and no two versions of one. Who writes the later one has to give it
 * a line of its own: only there the caret can go along.
 */
export const takenLines = (
  upload: Upload,
  ops: readonly unknown[],
  isJson: JsonTest,
): readonly Row[] =>
  ops.flatMap((each, index) => {
    const op = mayBegin(each) ? checkRowOp(each, index, isJson) : "server_error"
    const row = typeof op === "string" ? undefined : upload.rows.read("blocks", op.id)
    if (typeof op === "string" || !isRowThere(row)) return []
    const isSame = Object.entries(pickColumns(op.values, textColumns)).every(([column, value]) =>
      sameStored(row[column], value),
    )
    const isTaken =
      saysSomething(pickColumns(row, textColumns)) &&
      !isSame &&
      isBegun(op, row) &&
      isRowEditedElsewhere(upload.store, upload.clientId, op.id, op.baseVersion)
    return isTaken ? [row] : []
  })
