import { receivedMark } from "#exchange/returnedRows.ts"
import { type SyncedTable, valueColumns } from "#exchange/syncedTables.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"

/**
 * The history of all objects, stored backwards: a point has the rows that it changed, as they were before.
 * To read a past state, the later points are undone one by one. So the oldest points can be deleted
 * without harm to the others.
 *
 * All edits of one device within a few minutes are one point. An hour of typing then leaves a dozen states
 * and not a thousand.
 */

/**
 * `seed`: content that nobody typed, such as a template. `upkeep`: a change by the server, such as links
 * that follow a merged note.
 */
export type HistoryKind = "edit" | "merge" | "restore" | "import" | "seed" | "upkeep"

/** The columns that the history stores of a changed row. */
const keptColumns = {
  objects: valueColumns("objects"),
  // The point has the object already.
  blocks: valueColumns("blocks").filter(column => column !== "object_id"),
}

export type PastRow = Readonly<Record<string, SqlValue>>

export interface HistoryEntry {
  readonly table: keyof typeof keptColumns
  /** The object whose history gets the entry. A block that moves to another object is in both histories. */
  readonly objectId: string
  readonly rowId: string
  /** The row before the change. Null if it didn't exist or was in another object. */
  readonly before: Row | null
  readonly version: number
  /** For rows that a restored server gets back: their version before the loss. */
  readonly oldVersion?: number
  /** Whether the text of the row changed, and not only its place. */
  readonly isText: boolean
  /** The row doesn't change now: a device has returned an earlier state of it. */
  readonly isPast?: true
}

/**
 * The device that restored versions are written as. If somebody edits the replaced text at the same time,
 * that becomes a conflict and doesn't undo the restoring. Each restored version is a point of its own,
 * since nothing else stores the state that it replaced.
 */
export const restoringClient = "history"

/** The device that imported notes are written as. */
export const importClient = "import"

export interface HistoryAuthor {
  /** Empty for changes by the server. */
  readonly clientId: string
  readonly kind: HistoryKind
  readonly now: string
  /** Objects whose next change begins a new point in any case. */
  readonly anew?: Set<string>
  /** Objects for which this write has begun a point. A long one is recorded in several parts. */
  readonly begun?: Set<string>
}

const pointMs = 10 * 60_000

interface Point {
  readonly id: number
  readonly client_id: string
  readonly kind: HistoryKind
  readonly started_at: string
  readonly is_start: number
}

interface WriterQuestion {
  readonly rowId: string
  readonly version: number
  readonly clientId: string
}

const byOther = `(
  (client_id <> @clientId AND row_writers.version > @version)
  OR (other_id <> @clientId AND other_version > @version)
)`

const statements = perStore(({ db }: Pick<Store, "db">) => ({
  lastPoint: db.prepare<[string], Point>(
    `SELECT id, client_id, kind, started_at, is_start FROM history_points WHERE object_id = ?
     ORDER BY id DESC LIMIT 1`,
  ),
  startPoint: db.prepare<[string, string, string, string, string, number]>(
    `INSERT INTO history_points (object_id, client_id, kind, started_at, ended_at, is_start)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ),
  endPoint: db.prepare<[string, number, number, number]>(
    `UPDATE history_points SET ended_at = ?, blocks = blocks + ?, object = max(object, ?)
     WHERE id = ?`,
  ),
  // Within a point only the first state of a row is kept.
  keepRow: db.prepare<[number, string, number, string | null]>(
    "INSERT OR IGNORE INTO history_rows (point_id, row_id, version, before) VALUES (?, ?, ?, ?)",
  ),
  setWriter: db.prepare<[string, string, number]>(
    `INSERT INTO row_writers (row_id, client_id, version) VALUES (?, ?, ?)
     ON CONFLICT (row_id) DO UPDATE SET
       other_id = iif(client_id = excluded.client_id, other_id, client_id),
       other_version = iif(client_id = excluded.client_id, other_version, version),
       client_id = excluded.client_id, version = max(ifnull(version, 0), excluded.version)`,
  ),
  setTextWriter: db.prepare<[string, string]>(
    `INSERT INTO row_writers (row_id, text_client_id) VALUES (?, ?)
     ON CONFLICT (row_id) DO UPDATE SET text_client_id = excluded.text_client_id`,
  ),
  isLine: db.prepare<[string], number>("SELECT 1 FROM blocks WHERE id = ?").pluck(),
  isEditedByOther: db
    .prepare<WriterQuestion, number>(
      `SELECT 1 FROM row_writers WHERE row_id = @rowId AND ${byOther}`,
    )
    .pluck(),
  isTextEditedByOther: db
    .prepare<WriterQuestion, number>(
      `SELECT 1 FROM blocks JOIN row_writers ON row_id = blocks.id
       WHERE object_id = @rowId AND deleted_at IS NULL AND ${byOther} LIMIT 1`,
    )
    .pluck(),
  writer: db
    .prepare<[string], string | null>("SELECT client_id FROM row_writers WHERE row_id = ?")
    .pluck(),
  textWriter: db
    .prepare<[string], string | null>("SELECT text_client_id FROM row_writers WHERE row_id = ?")
    .pluck(),
  lastBefore: db
    .prepare<[string, string], string | null>(
      `SELECT before FROM history_points JOIN history_rows ON point_id = id
       WHERE object_id = ? AND row_id = ? ORDER BY id DESC LIMIT 1`,
    )
    .pluck(),
  firstBefore: db
    .prepare<[string, string, number], string | null>(
      `SELECT before FROM history_points JOIN history_rows ON point_id = id
       WHERE object_id = ? AND row_id = ? AND version > ? AND client_id NOT LIKE '%${receivedMark}'
       ORDER BY id LIMIT 1`,
    )
    .pluck(),
  pointsAfter: db
    .prepare<[string, number], number>(
      "SELECT id FROM history_points WHERE object_id = ? AND id > ? ORDER BY id",
    )
    .pluck(),
  rowsOfPoint: db
    .prepare<[number, string], string>(
      "SELECT row_id FROM history_rows WHERE point_id = ? AND row_id > ? ORDER BY row_id LIMIT 1000",
    )
    .pluck(),
  before: db
    .prepare<[number, string], string | null>(
      "SELECT before FROM history_rows WHERE point_id = ? AND row_id = ?",
    )
    .pluck(),
}))

/**
 * The key under which the writers of a row are kept: the ids of lines and notes. Any other row can have the id of
 * somebody's line, and so can a note that was imported before 3 January 2027.
 */
const writerKey = (store: Pick<Store, "db">, table: SyncedTable, id: string): string => {
  const hasOwnId = table === "objects" && statements(store).isLine.get(id) === undefined
  return table === "blocks" || hasOwnId ? id : `${table} ${id}`
}

/** The last point of an object, if changes by this author still belong to it. */
export const openPointOf = (
  store: Store,
  { clientId, kind, now, begun }: HistoryAuthor,
  objectId: string,
): Point | undefined => {
  const last = statements(store).lastPoint.get(objectId)
  const goesOn =
    last?.client_id === clientId &&
    last.kind === kind &&
    (clientId !== restoringClient || begun?.has(objectId)) &&
    // The clock can have been ahead.
    Math.abs(Date.parse(now) - Date.parse(last.started_at)) < pointMs
  return goesOn ? last : undefined
}

/** The row as it was before a point. Null if it wasn't in the object, undefined if it didn't change. */
export const rowBeforePoint = (
  store: Store,
  pointId: number,
  rowId: string,
): PastRow | null | undefined => {
  const before = statements(store).before.get(pointId, rowId)
  return typeof before === "string" ? JSON.parse(before) : before
}

interface PointInWork {
  readonly id: number
  readonly isStart: boolean
  blocks: number
  object: 0 | 1
}

export const recordHistory = (
  store: Store,
  author: HistoryAuthor,
  entries: Iterable<HistoryEntry>,
): void => {
  const { clientId, kind, now, anew, begun } = author
  const sql = statements(store)
  const points = new Map<string, PointInWork>()
  const openPoint = ({ table, objectId, before }: HistoryEntry): PointInWork => {
    const last = anew?.delete(objectId) ? undefined : openPointOf(store, author, objectId)
    // A new note's object is written before its blocks, and begins its history.
    const isStart = last ? last.is_start === 1 : table === "objects" && before === null
    begun?.add(objectId)
    const id = last
      ? last.id
      : sql.startPoint.run(objectId, clientId, kind, now, now, Number(isStart)).lastInsertRowid
    return { id: Number(id), isStart, blocks: 0, object: 0 }
  }
  for (const entry of entries) {
    const { table, objectId, rowId, before, version, oldVersion, isText, isPast } = entry
    let point = points.get(objectId)
    if (!point) points.set(objectId, (point = openPoint(entry)))
    const kept =
      before && Object.fromEntries(keptColumns[table].map(column => [column, before[column]]))
    const isFirst = point.isStart
      ? before === null
      : sql.keepRow.run(point.id, rowId, version, kept && JSON.stringify(kept)).changes > 0
    if (table === "objects") point.object = 1
    else if (isFirst) point.blocks++
    if (isPast) continue
    const key = writerKey(store, table, rowId)
    if (clientId !== "" && kind !== "seed") {
      sql.setWriter.run(key, clientId, oldVersion ?? version)
    }
    if (isText) sql.setTextWriter.run(key, clientId)
  }
  for (const { id, blocks, object } of points.values()) sql.endPoint.run(now, blocks, object, id)
}

/** The row as it was before its last change. Undefined if the history doesn't have that. */
export const rowBeforeLastChange = (
  store: Store,
  objectId: string,
  rowId: string,
): PastRow | undefined => {
  const before = statements(store).lastBefore.get(objectId, rowId)
  return before ? JSON.parse(before) : undefined
}

/** The row as it was before the first change after this version, if the history has that. */
export const rowAtVersion = (
  store: Store,
  objectId: string,
  rowId: string,
  version: number,
): PastRow | undefined => {
  const before = statements(store).firstBefore.get(objectId, rowId, version)
  return before ? JSON.parse(before) : undefined
}

/**
 * Whether the history of a line's note has the line with its present text. It doesn't if the line was both
 * written and cut within one point. That matters if the line is moved and then lost in the other note,
 * since people look for it in both.
 */
export const isLineKept = (
  store: Store,
  { id, object_id: objectId, content }: Row,
  isThere: boolean,
): boolean => {
  const sql = statements(store)
  const last = sql.lastPoint.get(String(objectId))
  // A removed line is kept with its present text, unless the last point has an earlier one.
  const before = isThere
    ? last && sql.before.get(last.id, id)
    : sql.lastBefore.get(String(objectId), id)
  if (before === undefined) return isThere && last?.is_start === 0
  return before !== null && JSON.parse(before).content === content
}

/** Stores which device has changed a row last. For edits of notes, `recordHistory` does this. */
export const recordWriter = (
  store: Store,
  table: SyncedTable,
  id: string,
  clientId: string,
  version: number,
): void => {
  if (clientId === "") return
  statements(store).setWriter.run(writerKey(store, table, id), clientId, version)
}

/**
 * Whether another device has changed the row since the version that this device knew. If it knew none,
 * changes by another page of this device count, too.
 */
export const isRowEditedElsewhere = (
  store: Store,
  clientId: string,
  table: SyncedTable,
  id: string,
  version: number,
): boolean => {
  const knownClient = version < 0 ? "" : clientId
  const question = { rowId: writerKey(store, table, id), version, clientId: knownClient }
  return statements(store).isEditedByOther.get(question) !== undefined
}

/** Whether another device has changed a line of the note since this version. */
export const isTextEditedElsewhere = (
  store: Store,
  clientId: string,
  noteId: string,
  version: number,
): boolean =>
  statements(store).isTextEditedByOther.get({ rowId: noteId, version, clientId }) !== undefined

/** The device that changed the row last. */
export const writerOf = (
  store: Pick<Store, "db">,
  table: SyncedTable,
  id: string,
): string | undefined => statements(store).writer.get(writerKey(store, table, id)) ?? undefined

/** The device that wrote the present text of a note's head or of a line. Others may have moved the line since. */
export const textWriterOf = (
  store: Pick<Store, "db">,
  table: "objects" | "blocks",
  id: string,
): string | undefined => statements(store).textWriter.get(writerKey(store, table, id)) ?? undefined

/**
 * The rows of an object that changed after the point, as they were right after it, or null for rows that
 * weren't there. All other rows are as they are now.
 */
export function* rowsAfterPoint(
  store: Store,
  objectId: string,
  pointId: number,
  takeRoom: (row: PastRow) => void = () => {},
): Steps<Map<string, PastRow | null>> {
  const sql = statements(store)
  const rows = new Map<string, PastRow | null>()
  for (const point of sql.pointsAfter.all(objectId, pointId)) {
    for (let ids = sql.rowsOfPoint.all(point, ""); ids.length > 0; ) {
      for (const id of ids) {
        yield
        // The first later point that has the row tells how it was.
        if (rows.has(id)) continue
        const row = rowBeforePoint(store, point, id) ?? null
        if (row) takeRoom(row)
        rows.set(id, row)
      }
      ids = sql.rowsOfPoint.all(point, ids.at(-1)!)
    }
  }
  return rows
}
