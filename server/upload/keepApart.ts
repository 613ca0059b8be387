import { deterministicId } from "#data/deterministicIds.ts"
import { isRowEditedElsewhere, textWriterOf } from "../history/journal.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { RowOp } from "./checkRowOp.ts"
import { childrenOf, keyAfter, topLevelOf } from "./siblings.ts"
import { isRowThere, sameStored, type Upload } from "./uploadSession.ts"

/**
 * Notes often end with an empty line, and two devices begin to write there without a word of each other.
 * These are two lines and no two versions of one. The later device keeps the line, with whatever it will
 * put under it; the earlier text moves to a line of its own above, with what is under it already.
 */

const namespace = "5f4a1c1e-6d0b-4c5e-9a51-2f6c0b7d8e93"

/** The line that holds what a device had written in this one. */
const movedLineId = (id: string, clientId: string): string =>
  deterministicId(JSON.stringify(["apart", id, clientId]), namespace)

const isBlank = (content: SqlValue | undefined): boolean =>
  content == null || content === "" || content === "[]"

const moveAbove = ({ rows, placedBy }: Upload, row: Row, id: string): void => {
  const siblings =
    row.parent_id === null
      ? topLevelOf(rows, String(row.object_id), row.part)
      : childrenOf(rows, String(row.parent_id))
  const above = siblings.filter(sibling => String(sibling.sort_key) < String(row.sort_key)).at(-1)
  const sortKey = keyAfter(above ? String(above.sort_key) : null, siblings)
  rows.write("blocks", { ...row, id, sort_key: sortKey }, "server")
  for (const child of childrenOf(rows, row.id)) {
    if (!placedBy.has(child.id)) rows.write("blocks", { ...child, parent_id: id }, "server")
  }
}

/** Makes room for the edit where it needs any, and answers it as one of the line that it is meant for. */
export const keepApart = (upload: Upload, op: RowOp): RowOp => {
  const { rows, store, clientId } = upload
  const { id, values, before, baseVersion } = op
  const row = rows.read("blocks", id)
  if (upload.atomic || upload.quiet || !isRowThere(row) || !("content" in before)) return op
  // Nearly always nobody else was there.
  if (sameStored(row.content, before.content)) return op
  if (!isBlank(before.content)) {
    // The device has yet to hear that its text has moved.
    const moved = rows.read("blocks", movedLineId(id, clientId))
    const isMeant = isRowThere(moved) && sameStored(moved.content, before.content)
    return isMeant ? { ...op, id: moved.id } : op
  }
  const isText = !isBlank(row.content) && !isBlank(values.content) && !row.props
  if (!isText || sameStored(row.content, values.content)) return op
  const writer = textWriterOf(store, id)
  if (!writer || !isRowEditedElsewhere(store, clientId, id, baseVersion)) return op
  const movedId = movedLineId(id, writer)
  if (rows.read("blocks", movedId)) return op
  moveAbove(upload, row, movedId)
  rows.write("blocks", { ...row, kind: before.kind ?? null, content: before.content ?? null })
  return op
}
