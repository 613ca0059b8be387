import { randomUUID } from "node:crypto"
import type { HistoryPoint } from "#exchange/historyPoint.ts"
import { headColumns } from "#exchange/mergeRow.ts"
import { historyRetentionDays } from "#exchange/serverTerms.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { Account } from "../accounts/accounts.ts"
import { needRoom, type Steps } from "../fairness/groupCommit.ts"
import { failure } from "../http/reply.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { accountSpaces } from "../store/ownRows.ts"
import type { Values } from "../upload/checkRowOp.ts"
import { type Conflict, dropConflict } from "../upload/conflicts.ts"
import { emptyRow, readBlocks, storedBlocks } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import {
  AtomicRefusal,
  createUpload,
  isRowThere,
  pickColumns,
  type Upload,
} from "../upload/uploadSession.ts"
import { type HistoryKind, type PastRow, restoringClient, rowsAfterPoint } from "./historyPoints.ts"

/** A stored `HistoryPoint`. The note can be restored as it was right after it. */
interface StoredPoint extends Omit<HistoryPoint, "object"> {
  readonly id: number
  readonly kind: HistoryKind
  readonly object: 0 | 1
}

const pointsAtOnce = 1000

const statements = perStore(({ db }) => ({
  // Points that the server made by itself are only listed if the history begins with one.
  points: db.prepare<[string, number], StoredPoint>(
    `SELECT id, ended_at AS at, kind, blocks, object FROM history_points
     WHERE object_id = ? AND id < ? AND (is_start = 1 OR kind NOT IN ('seed', 'upkeep'))
     ORDER BY id DESC LIMIT ${pointsAtOnce}`,
  ),
  pointAt: db
    // Later points can have earlier times, if the clock was ahead.
    .prepare<{ objectId: string; at: string }, number>(
      `SELECT id FROM history_points WHERE object_id = @objectId AND ended_at <= @at
       ORDER BY ended_at = @at DESC, id DESC LIMIT 1`,
    )
    .pluck(),
  // Leaves out a point that a slow clock dated too early: all points before it would be deleted, too.
  latestAt: db
    .prepare<[string], string>(
      "SELECT ended_at FROM history_points WHERE object_id = ? ORDER BY id DESC LIMIT 1",
    )
    .pluck(),
  agedPoints: db.prepare<{ oldest: string }, { id: number; object_id: string }>(
    `SELECT id, object_id FROM history_points AS point WHERE is_start = 0 AND ended_at < @oldest
       AND NOT EXISTS (
         SELECT 1 FROM history_points
         WHERE object_id = point.object_id AND id < point.id AND ended_at >= @oldest
       )
     ORDER BY ended_at, id LIMIT 200`,
  ),
  dropRows: db.prepare<[string, number]>(
    `DELETE FROM history_rows
     WHERE point_id IN (SELECT id FROM history_points WHERE object_id = ? AND id <= ?)`,
  ),
  dropPoints: db.prepare<[string, number]>(
    "DELETE FROM history_points WHERE object_id = ? AND id < ?",
  ),
  makeStart: db.prepare<[number]>("UPDATE history_points SET is_start = 1 WHERE id = ?"),
  dropDeleted: db.prepare<[number]>(
    `DELETE FROM history_points AS point WHERE id = ?
       AND (SELECT purged_at FROM objects WHERE id = point.object_id) IS NOT NULL
       AND NOT EXISTS (
         SELECT 1 FROM history_points WHERE object_id = point.object_id AND id > point.id
       )`,
  ),
}))

/** The points of a note's history before the given one, the newest first. If there are many, only some of them. */
export const historyPoints = (
  store: Store,
  objectId: string,
  before = Number.MAX_SAFE_INTEGER,
): StoredPoint[] => statements(store).points.all(objectId, before)

/** The last point until the given time. Null if the history doesn't go back so far. */
export const pointAt = (store: Store, objectId: string, at: string): number | null =>
  statements(store).pointAt.get({ objectId, at }) ?? null

/** Runs a change of a note, and adds the times of the versions before and after it. */
export function* betweenVersions<Answer>(
  store: Store,
  objectId: string,
  change: Steps<Answer>,
): Steps<Answer & { readonly before: string; readonly after: string }> {
  const latestAt = () => statements(store).latestAt.get(objectId) ?? ""
  const before = latestAt()
  const answer = yield* change
  return { ...answer, before, after: latestAt() }
}

interface PastNote {
  /** The note's title, class and properties. */
  readonly object: PastRow
  /** The note's blocks by their ids. */
  readonly blocks: ReadonlyMap<string, PastRow>
}

/** Counts a row of the past note. One that is longer than twenty thick books doesn't fit into an owner's part. */
const takeRoom = ({ content, props }: PastRow): void =>
  needRoom(100 + String(content).length + String(props).length)

export function* noteAfterPoint(store: Store, objectId: string, pointId: number): Steps<PastNote> {
  const changed = yield* rowsAfterPoint(store, objectId, pointId, takeRoom)
  const blocks = new Map<string, PastRow>()
  for (const ids of storedBlocks(store, "object_id", objectId)) {
    for (const id of ids) {
      yield
      const block = changed.has(id) ? undefined : store.readRow("blocks", id)
      if (!block) continue
      takeRoom(block)
      blocks.set(id, block)
    }
  }
  const object = changed.get(objectId) ?? store.readRow("objects", objectId)!
  changed.delete(objectId)
  for (const [id, block] of changed) if (block) blocks.set(id, block)
  return { object, blocks }
}

/** Writes old values of a note. If another note has the old title by now, the present title stays. */
const writeObject = (upload: Upload, object: Row, values: Values): void => {
  upload.rows.write("objects", { ...object, ...values, id: object.id })
  if (values.title === undefined || values.title === object.title) return
  upload.outcomes[0] = applied
  upload.titledBy.set(object.id, { index: 0, isNew: false })
}

const isTitleRefused = ({ outcomes }: Upload): boolean => outcomes[0]?.status === "rejected"

function* restoreBlocks(upload: Upload, object: Row, past: PastNote["blocks"]): Steps<void> {
  const { rows, now } = upload
  for (const block of yield* readBlocks(rows, "object_id", object.id)) {
    yield
    if (!past.has(block.id)) rows.write("blocks", { ...block, deleted_at: now })
  }
  // A block that was moved to another note stays there, and this note gets a copy.
  const isElsewhere = (row: Row | undefined) => isRowThere(row) && row.object_id !== object.id
  const keepsId = (id: string) =>
    !isElsewhere(rows.read("blocks", id)) && rows.mayWrite("blocks", id)
  const ids = new Map<string, string>()
  for (const id of past.keys()) {
    yield
    ids.set(id, keepsId(id) ? id : randomUUID())
  }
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

const startUpload = (
  store: Store,
  account: Account,
  options: Pick<Upload, "historyKind" | "atomic">,
): Upload =>
  createUpload({
    store,
    clientId: restoringClient,
    now: new Date().toISOString(),
    ...options,
    ...accountSpaces(store, account.id),
  })

/** Restores a note as it was right after the point, on all devices. */
export function* restoreNote(
  store: Store,
  account: Account,
  objectId: string,
  pointId: number,
): Steps<{ readonly titleKept: boolean }> {
  const past = yield* noteAfterPoint(store, objectId, pointId)
  const upload = startUpload(store, account, { historyKind: "restore", atomic: false })
  const object = upload.rows.read("objects", objectId)!
  writeObject(upload, object, pickColumns(past.object, headColumns))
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

/** Replaces the present text or properties by those of a conflict. The history keeps the present ones. */
export function* takeConflict(store: Store, account: Account, conflict: Conflict): Steps<void> {
  const { objectId, rowId, changes } = conflict
  // If the title can't be restored, nothing of the conflict is.
  const upload = startUpload(store, account, { historyKind: "edit", atomic: true })
  const { rows } = upload
  const block = rows.read("blocks", rowId)
  if (block) {
    const back: Values = isRowThere(block) ? {} : { object_id: objectId, deleted_at: null }
    rows.write("blocks", { ...block, ...(changes as Values), ...back, id: rowId })
  } else {
    const object = rows.read("objects", objectId)!
    writeObject(upload, object, withProperties(object, changes))
  }
  try {
    yield* settleUpload(upload)
  } catch (error) {
    throw error instanceof AtomicRefusal ? failure(409, "restore_rejected") : error
  }
  dropConflict(store, conflict.id)
}

/** Deletes points that are older than `historyRetentionDays`, a few at a time. */
export const pruneHistory = (store: Store, at: Date): void => {
  const oldest = new Date(at.getTime() - historyRetentionDays * dayMs).toISOString()
  const sql = statements(store)
  const points = sql.agedPoints.all({ oldest })
  if (points.length === 0) return
  store.transaction(() => {
    for (const { id, object_id: objectId } of points) {
      // The state after this point becomes the oldest that can be restored.
      sql.dropRows.run(objectId, id)
      sql.dropPoints.run(objectId, id)
      sql.makeStart.run(id)
      sql.dropDeleted.run(id)
    }
  })
}
