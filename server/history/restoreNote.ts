import { randomUUID } from "node:crypto"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Account } from "../accounts/accounts.ts"
import { finish, type Steps } from "../fairness/steps.ts"
import { failure } from "../http/exchange.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { reachOf } from "../store/ownRows.ts"
import type { Values } from "../upload/checkRowOp.ts"
import { type Conflict, dropConflict } from "../upload/conflicts.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, isRowThere, pickColumns, type Upload } from "../upload/uploadSession.ts"
import { noteAfterPoint, type PastNote } from "./pastNotes.ts"

/**
 * Versions come back as if another device had written them: what somebody types meanwhile into the
 * text that stood there is set aside and doesn't undo the restoring.
 */
const restoringClient = "history"

/** Another object may have the title by now, which then stays as it is. */
const writeObject = (upload: Upload, object: Row, values: Values): void => {
  upload.rows.write("objects", { ...object, ...values, id: object.id })
  if (values.title === undefined || values.title === object.title) return
  upload.outcomes[0] = applied
  upload.titledBy.set(object.id, { index: 0, isNew: false })
}

const isTitleRefused = ({ outcomes }: Upload): boolean => outcomes[0]?.status === "rejected"

function* restoreBlocks(upload: Upload, object: Row, past: PastNote["blocks"]): Steps<void> {
  const { rows, now } = upload
  for (const id of rows.blockIdsBy("object_id", object.id)) {
    yield
    rows.read("blocks", id)
  }
  for (const block of rows.blocksBy("object_id", object.id)) {
    if (!past.has(block.id)) rows.write("blocks", { ...block, deleted_at: now })
  }
  // A block that has gone to another note since stays there; this one gets a copy.
  const isElsewhere = (row: Row | undefined) => isRowThere(row) && row.object_id !== object.id
  const ids = new Map(
    Array.from(past.keys(), id => [id, isElsewhere(rows.read("blocks", id)) ? randomUUID() : id]),
  )
  for (const [pastId, values] of past) {
    yield
    const id = ids.get(pastId)!
    const row = rows.read("blocks", id) ?? emptyRow("blocks", id)
    rows.write("blocks", {
      ...row,
      ...values,
      id,
      space_id: object.space_id ?? null,
      object_id: object.id,
      parent_id: ids.get(String(values.parent_id)) ?? null,
      deleted_at: null,
    })
  }
}

const startUpload = (store: Store, account: Account, historyKind: "restore" | "edit"): Upload =>
  createUpload({
    store,
    clientId: restoringClient,
    now: new Date().toISOString(),
    historyKind,
    ...reachOf(store, account.id),
  })

/** Makes the note what it was right after a point of its history, for all devices. */
export function* restoreNote(
  store: Store,
  account: Account,
  objectId: string,
  pointId: number,
): Steps<{ readonly titleKept: boolean }> {
  const past = yield* noteAfterPoint(store, objectId, pointId)
  const upload = startUpload(store, account, "restore")
  const object = upload.rows.read("objects", objectId)!
  writeObject(upload, object, pickColumns(past.object, ["title", "class_id", "properties"]))
  yield* restoreBlocks(upload, object, past.blocks)
  yield* settleUpload(upload)
  return { titleKept: isTitleRefused(upload) }
}

const withProperties = (object: Row, changes: Conflict["changes"]): Values => {
  const { properties, ...values } = changes
  if (!isRecord(properties)) return values as Values
  const merged = { ...JSON.parse(String(object.properties)), ...properties }
  return { ...(values as Values), properties: JSON.stringify(merged) }
}

/** Puts a version that was set aside in the place of the present one, which the history keeps. */
export const takeConflict = (store: Store, account: Account, conflict: Conflict): void =>
  store.transaction(() => {
    const { objectId, rowId, changes } = conflict
    const upload = startUpload(store, account, "edit")
    const { rows } = upload
    const block = rows.read("blocks", rowId)
    if (block) {
      const back: Values = isRowThere(block) ? {} : { object_id: objectId, deleted_at: null }
      rows.write("blocks", { ...block, ...(changes as Values), ...back, id: rowId })
    } else {
      const object = rows.read("objects", objectId)!
      writeObject(upload, object, withProperties(object, changes))
    }
    finish(settleUpload(upload))
    // All of the version or nothing.
    if (isTitleRefused(upload)) throw failure(409, "restore_rejected")
    dropConflict(store, conflict.id)
  })
