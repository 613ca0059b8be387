import { isMediaKind } from "#model/blocks/blockKinds.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { isRowEditedElsewhere } from "../history/journal.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { checkRowOp, type JsonTest } from "./checkRowOp.ts"
import { isRowThere, sameStored, type Upload } from "./uploadSession.ts"

const isBlank = (content: SqlValue | undefined): boolean => (content ?? "[]") === "[]"

const mayBegin = (op: unknown): boolean =>
  isRecord(op) &&
  op.table === "blocks" &&
  isRecord(op.data) &&
  isRecord(op.data.__before) &&
  op.data.__before.content === "[]"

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
    if (typeof op === "string" || isBlank(op.values.content)) return []
    const row = upload.rows.read("blocks", op.id)
    const isTaken =
      isRowThere(row) &&
      (!isBlank(row.content) || isMediaKind(row.kind as string | null)) &&
      !sameStored(row.content, op.values.content) &&
      isRowEditedElsewhere(upload.store, upload.clientId, op.id, op.baseVersion)
    return isTaken ? [row] : []
  })
