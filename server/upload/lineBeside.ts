import { deterministicId } from "#data/deterministicIds.ts"
import { isMediaKind } from "#model/blocks/blockKinds.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { RowOp } from "./checkRowOp.ts"
import { childrenOf, keyAfter, topLevelOf } from "./siblings.ts"
import { isRowThere, sameStored, type Upload } from "./uploadSession.ts"

/**
 * Every device begins a day with the same empty line. When two of them have written there without a
 * word of each other, these are two lines and no two versions of one: the later gets a line of its own.
 */

const namespace = "5f4a1c1e-6d0b-4c5e-9a51-2f6c0b7d8e93"

const isBlank = (content: SqlValue | undefined): boolean =>
  content == null || content === "" || content === "[]"

const isMedia = (kind: SqlValue | undefined): boolean =>
  typeof kind === "string" && isMediaKind(kind)

/** The edit where it belongs: to the line that the device has beside this one, or to a new one there. */
export const moveBeside = (
  upload: Upload,
  op: RowOp,
  row: Row,
  isEditedElsewhere: () => boolean,
): RowOp | null => {
  const { rows, clientId } = upload
  const { values, before } = op
  if (!("content" in values && "content" in before)) return null
  const id = deterministicId(JSON.stringify(["beside", op.id, clientId]), namespace)
  const beside = rows.read("blocks", id)
  const isTypedOn =
    isRowThere(beside) &&
    !isBlank(before.content) &&
    sameStored(beside.content, before.content) &&
    !sameStored(row.content, before.content)
  if (isTypedOn) return { ...op, id }
  const isTaken = !isBlank(row.content) || isMedia(row.kind)
  if (!isBlank(before.content) || isBlank(values.content) || !isTaken || beside) return null
  if (sameStored(row.content, values.content) || !isEditedElsewhere()) return null
  const siblings =
    row.parent_id === null
      ? topLevelOf(rows, String(row.object_id), row.part)
      : childrenOf(rows, String(row.parent_id))
  rows.write("blocks", {
    ...row,
    ...(isMedia(row.kind) && { kind: null, props: null }),
    id,
    sort_key: keyAfter(String(row.sort_key), siblings),
    content: before.content ?? null,
  })
  return { ...op, id }
}
