import { keepBothTexts } from "#exchange/keepBothTexts.ts"
import { homeColumns, mergeRow, placeColumns, sameStored, textColumns } from "#exchange/mergeRow.ts"
import { isUnitKind, kindHolds } from "#model/blocks/blockKinds.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { isRowEditedElsewhere, textWriterOf } from "../history/historyPoints.ts"
import { followInKnown, redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import { checkRowOp, type RowOp, type Values } from "./checkRowOp.ts"
import { setAside, valuesFromAside } from "./conflicts.ts"
import { type ResolvedObject, resolveObject } from "./deletedElsewhere.ts"
import { unlikeAnyBlock } from "./lostRows.ts"
import { placeAfterMerge } from "./mergedNotes.ts"
import { emptyRow } from "./rowDraft.ts"
import { type Outcome, rejected, unchanged } from "./uploadProtocol.ts"
import { isRowThere, pickColumns, requireKnown, type Upload } from "./uploadSession.ts"

const differs = (row: Row, values: Values): boolean =>
  Object.entries(values).some(([column, value]) => !sameStored(row[column], value))

const outcomeOf = (
  status: "applied" | "unchanged" | "conflict",
  { redirectTo, restored }: Partial<ResolvedObject>,
): Outcome => {
  const back = restored ? { restored } : {}
  if (status === "conflict" || redirectTo === undefined) return { status, ...back }
  return { status: "redirected", redirectTo, ...back }
}

const hasBody = perStore(({ db }) =>
  db
    .prepare<[string, string | null], number>(
      "SELECT 1 FROM blocks WHERE object_id = ? AND part IS ? AND deleted_at IS NULL LIMIT 1",
    )
    .pluck(),
)

/**
 * Whether the first text of this note is there already, because another device has made the same. Blocks
 * that somebody deleted from it stay deleted, unless the part has no blocks at all any more.
 */
const isSeeded = ({ store }: Upload, { values }: RowOp, row: Row | undefined): boolean =>
  row !== undefined &&
  (isRowThere(row) ||
    hasBody(store).get(String(values.object_id), values.part as string | null) !== undefined)

/**
 * Turns a new row into an edit. A device that has dropped a block writes it anew, and says from which
 * values it was made.
 */
const asPatch = (op: RowOp): RowOp => ({
  ...op,
  kind: "PATCH",
  values: Object.fromEntries(
    Object.entries(op.values).filter(([column, value]) => !sameStored(value, op.before[column])),
  ),
})

/** What a device knows of a line that it takes for a new one: all its values are changes, even an empty text. */
const nothingKnown: Values = { ...unlikeAnyBlock, content: '[{"type":"text","text":" "}]' }

const put = (upload: Upload, op: RowOp): Outcome => {
  const { rows } = upload
  const { values } = op
  const row = rows.read("blocks", op.id)
  if (row && "content" in op.before) return patch(upload, asPatch(op))
  if (upload.quiet && isSeeded(upload, op, row)) return unchanged
  // Another device or page has made the same line. The page that sends this change knows nothing of
  // that, not even the edits of its own device.
  if (isRowThere(row)) {
    return patch(upload, { ...op, kind: "PATCH", before: nothingKnown, baseVersion: -1 })
  }
  const reached = resolveObject(upload, String(values.object_id), op.index)
  // Nobody misses the first text of a deleted note.
  if (reached === "object_not_found" && upload.quiet) return unchanged
  if (typeof reached === "string") return rejected(reached)
  if (values.space_id !== reached.object.space_id) return rejected("forbidden_space")
  rows.write("blocks", {
    ...(row ?? emptyRow("blocks", op.id)),
    ...values,
    ...placeAfterMerge(upload, pickColumns(values, placeColumns)),
    deleted_at: null,
  })
  upload.placedBy.set(op.id, op.index)
  return outcomeOf("applied", reached)
}

/** The object into which the block has moved because its own was merged. */
const followedMerge = (upload: Upload, op: RowOp, row: Row): string | undefined => {
  const old = op.before.object_id
  if (typeof old !== "string" || old === row.object_id) return undefined
  const target = redirectTarget(upload.rows, old)
  return target !== null && target === row.object_id ? target : undefined
}

/**
 * Whether this device itself wrote the line's present text. An edit can still lack it: the text comes from
 * another tab, and the line had left the device in between, or both texts were joined here.
 */
const isOwnText = ({ store, clientId, returns }: Upload, op: RowOp, row: Row): boolean =>
  !returns &&
  // If the row is no newer than what the device received, the device has the newer text: the server was
  // restored, or has refused an edit.
  Number(row.version) > op.baseVersion &&
  textWriterOf(store, "blocks", op.id) === clientId &&
  // Whoever only ticked a task counts as its writer, too, though another device has written the text.
  (op.baseVersion < 0 || !isRowEditedElsewhere(store, clientId, "blocks", op.id, op.baseVersion))

/** In characters of all versions of a text. Joining longer ones would hold up others. */
const mostJoined = 100_000

const canJoin = (versions: readonly Values[]): boolean =>
  versions.reduce((sum, { content }) => sum + String(content).length, 0) < mostJoined

const patch = (upload: Upload, op: RowOp): Outcome => {
  const { rows, store, clientId } = upload
  const { values, before } = op
  const row = rows.read("blocks", op.id)
  if (!row) return rejected("block_not_found")
  const isGone = !isRowThere(row)
  if (isGone && upload.atomic) return rejected("block_not_found")
  // A block that was deleted on another device comes back if its text was edited or if it was moved.
  const isWritten = "content" in values || "props" in values
  const isMoved = homeColumns.some(column => column in values)
  if (isGone && (upload.quiet || !(isWritten || isMoved))) return unchanged
  const reached = resolveObject(upload, String(values.object_id ?? row.object_id), op.index)
  if (typeof reached === "string") return rejected(reached)
  if (row.space_id !== reached.object.space_id) return rejected("forbidden_space")
  if (values.space_id !== undefined && values.space_id !== row.space_id) {
    return rejected("forbidden_space")
  }
  const known = followInKnown(rows, before, row)
  requireKnown(upload, { ...op, before: known }, row)

  const isFromAside = valuesFromAside(store, { rowId: op.id, clientId })
  const isOwn =
    !isGone && "content" in values && canJoin([known, row, values]) && isOwnText(upload, op, row)
  let isEdited: boolean | undefined
  const isEditedElsewhere = () =>
    (isEdited ??= isRowEditedElsewhere(store, clientId, "blocks", op.id, op.baseVersion))
  const isOthers = (column: string) => {
    if (isGone || !(column in before)) return false
    // A device that edits a table before it has received the merged one doesn't know the cells of others.
    const isTable = kindHolds(row.kind as string | null, "cells")
    if (isTable && column === "props" && Number(row.version) > op.baseVersion) return true
    if (isOwn && column === "content") return true
    return isEditedElsewhere() || isFromAside([column], before[column])
  }
  const wanted = {
    ...(isGone && pickColumns(row, placeColumns)),
    ...pickColumns(values, placeColumns),
  }
  const place = placeAfterMerge(upload, wanted, { ...before, ...wanted })
  const separate = mergeRow<Row>(
    isGone ? pickColumns(known, textColumns) : { ...known, ...placeAfterMerge(upload, known) },
    { ...pickColumns(values, textColumns), ...place },
    row,
    { isOthers },
  )
  const texts = { seen: known, stored: { content: row.content }, edited: values }
  const merged = isOwn ? keepBothTexts(separate, texts) : separate
  const next = merged.row
  const aside = pickColumns(merged.aside as Values, textColumns)

  const isChanged = isGone || Object.keys(next).some(column => next[column] !== row[column])
  if (isChanged) {
    rows.write("blocks", { ...next, deleted_at: null })
    if (isGone || placeColumns.some(column => next[column] !== row[column])) {
      upload.placedBy.set(op.id, op.index)
    }
    if (isGone && isMoved) upload.movedOut.push(row)
  }
  const redirectTo = reached.redirectTo ?? followedMerge(upload, op, row)
  const way = { ...reached, ...(redirectTo !== undefined && { redirectTo }) }
  if (Object.keys(aside).length > 0 && !upload.quiet) {
    if (upload.atomic) return rejected("edited_elsewhere")
    setAside(
      store,
      {
        objectId: String(row.object_id),
        rowId: op.id,
        clientId,
        at: upload.now,
        changes: aside,
      },
      before,
    )
    return outcomeOf("conflict", way)
  }
  return outcomeOf(isChanged || reached.restored ? "applied" : "unchanged", way)
}

const remove = (upload: Upload, op: RowOp): Outcome => {
  const { rows, store, clientId } = upload
  const row = rows.read("blocks", op.id)
  if (!isRowThere(row)) {
    // When the rest of its note or branch comes back, this line doesn't.
    if (row) rows.write("blocks", { ...row, deleted_at: upload.now }, "server")
    return unchanged
  }
  const known = followInKnown(rows, op.before, row)
  requireKnown(upload, { ...op, before: known }, row)
  const home = followedMerge(upload, op, row) ? {} : pickColumns(op.before, homeColumns)
  const isEditedElsewhere = () =>
    isRowEditedElsewhere(store, clientId, "blocks", op.id, op.baseVersion)
  const isFromAside = valuesFromAside(store, { rowId: op.id, clientId })
  const isOthers = () =>
    isEditedElsewhere() ||
    textColumns.some(column => isFromAside([column], op.before[column])) ||
    (differs(row, pickColumns(known, ["content"])) && isOwnText(upload, op, row))
  const isMoved = differs(row, home)
  if ((isMoved || differs(row, pickColumns(known, textColumns))) && isOthers()) {
    if (isMoved) upload.movedElsewhere.add(op.id)
    return rejected("edited_elsewhere")
  }
  upload.deletedBy.set(op.id, op)
  const reached = resolveObject(upload, String(row.object_id), op.index, "nowhere")
  rows.write("blocks", { ...row, deleted_at: upload.now })
  return outcomeOf("applied", typeof reached === "string" ? {} : reached)
}

export const applyBlockOp = (upload: Upload, op: RowOp): Outcome =>
  ({ PUT: put, PATCH: patch, DELETE: remove })[op.kind](upload, op)

const isBlank = (content: unknown): boolean => (content ?? "[]") === "[]"

/**
 * Whether a line has text, or is a picture or the like with its props. Without props there is nothing to
 * show: the kind may have come from another device.
 */
const saysSomething = ({ content, kind, props }: Values): boolean =>
  !isBlank(content) || (isUnitKind(kind as string | null) && props !== null)

/** Whether the edit begins to write in an empty line. An upload only has the values that the edit changes. */
const isBegun = ({ before, values }: RowOp, row: Row): boolean => {
  const was = { content: row.content ?? null, ...before }
  return !saysSomething(was) && saysSomething({ ...was, ...values })
}

/**
 * For each change, whether it can begin to write in an empty line. This spares a closer look at changes of
 * lines that had text, and at later changes of the same lines.
 */
const mayBegin = (ops: readonly unknown[]): readonly boolean[] => {
  const known = new Set<unknown>()
  return ops.map(op => {
    if (!isRecord(op) || op.table !== "blocks" || !isRecord(op.data)) return false
    const { __before: before } = op.data
    if (!isRecord(before)) return false
    if (!isBlank(before.content)) known.add(op.id)
    return !known.has(op.id)
  })
}

/**
 * The empty lines in which this upload begins to write, although somebody else has done the same
 * meanwhile. They are meant as two lines and not as versions of one. The later device has to use a new
 * line, since only a device can move the caret along.
 */
export function* takenLines(upload: Upload, ops: readonly unknown[]): Steps<readonly Row[]> {
  const taken: Row[] = []
  for (const [index, isBeginning] of mayBegin(ops).entries()) {
    if (!isBeginning) continue
    yield
    const op = checkRowOp(ops[index], index)
    const row = typeof op === "string" ? undefined : upload.rows.read("blocks", op.id)
    if (typeof op === "string" || !isRowThere(row)) continue
    const isSame = Object.entries(pickColumns(op.values, textColumns)).every(([column, value]) =>
      sameStored(row[column], value),
    )
    const isTaken =
      saysSomething(pickColumns(row, textColumns)) &&
      !isSame &&
      isBegun(op, row) &&
      isRowEditedElsewhere(upload.store, upload.clientId, "blocks", op.id, op.baseVersion)
    if (isTaken) taken.push(row)
  }
  return taken
}
