import { receivedMark } from "#exchange/returnedRows.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"

/**
 * The history of every object, kept backwards: each point holds the rows that changed as they were
 * before. The past is read by taking the points back from the present, and old points can go
 * without harm to the others.
 *
 * Edits of one device within a few minutes are one point, so that an hour of typing leaves a dozen
 * old texts and not a thousand.
 */

/** `seed`: nobody typed it. `upkeep`: the server's own, such as links that follow a merge. */
export type HistoryKind = "edit" | "merge" | "restore" | "import" | "seed" | "upkeep"

/** What history keeps of a row. */
const keptColumns = {
  objects: ["title", "class_id", "properties", "deleted_at"],
  blocks: ["parent_id", "sort_key", "part", "kind", "content", "props"],
} as const satisfies Partial<Record<SyncedTable, readonly string[]>>

export type PastRow = Readonly<Record<string, SqlValue>>

export interface HistoryEntry {
  readonly table: keyof typeof keptColumns
  /** A block that moves between two objects changes both. */
  readonly objectId: string
  readonly rowId: string
  /** Null when the row was no part of the object. */
  readonly before: Row | null
  readonly version: number
  /** Of what a restored server gets back: the version that it had. */
  readonly oldVersion?: number
  /** What the row says changed, and not only its place. */
  readonly isText: boolean
  /** Nobody changed the row now: only what it once was has become known. */
  readonly isPast?: true
}

/**
 * Versions come back as if another device had written them: what somebody types meanwhile into the
 * text that stood there is set aside and doesn't undo the restoring. Each is a point of its own, since
 * what it takes the place of is nowhere else.
 */
export const restoringClient = "history"

/** The device that imports write as. */
export const importClient = "import"

export interface HistoryAuthor {
  /** Empty for the server itself. */
  readonly clientId: string
  readonly kind: HistoryKind
  readonly now: string
  /** Objects whose last point is over, whoever made it. */
  readonly anew?: Set<string>
}

const pointMs = 10 * 60_000

interface Point {
  readonly id: number
  readonly client_id: string
  readonly kind: HistoryKind
  readonly started_at: string
  readonly is_start: number
}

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
  // The first state within a point is the one to go back to.
  keepRow: db.prepare<[number, string, number, string | null]>(
    "INSERT OR IGNORE INTO history_rows (point_id, row_id, version, before) VALUES (?, ?, ?, ?)",
  ),
  noteEdit: db.prepare<[string, string, number]>(
    `INSERT INTO row_writers (row_id, client_id, version) VALUES (?, ?, ?)
     ON CONFLICT (row_id) DO UPDATE SET
       other_id = iif(client_id = excluded.client_id, other_id, client_id),
       other_version = iif(client_id = excluded.client_id, other_version, version),
       client_id = excluded.client_id, version = max(ifnull(version, 0), excluded.version)`,
  ),
  noteText: db.prepare<[string, string]>(
    `INSERT INTO row_writers (row_id, text_client_id) VALUES (?, ?)
     ON CONFLICT (row_id) DO UPDATE SET text_client_id = excluded.text_client_id`,
  ),
  isEditedByOther: db
    .prepare<{ rowId: string; version: number; clientId: string }, number>(
      `SELECT 1 FROM row_writers WHERE row_id = @rowId AND (
         (client_id <> @clientId AND version > @version)
         OR (other_id <> @clientId AND other_version > @version)
       )`,
    )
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
  // Each with the first point that changed it.
  changedSince: db.prepare<[string, number], { row_id: string; point_id: number }>(
    `SELECT row_id, min(point_id) AS point_id FROM history_points JOIN history_rows ON point_id = id
     WHERE object_id = ? AND id > ? GROUP BY row_id`,
  ),
  before: db
    .prepare<[number, string], string | null>(
      "SELECT before FROM history_rows WHERE point_id = ? AND row_id = ?",
    )
    .pluck(),
}))

/** The last point of an object, when what this author changes now still belongs to it. */
export const openPointOf = (
  store: Store,
  { clientId, kind, now }: HistoryAuthor,
  objectId: string,
): Point | undefined => {
  const last = statements(store).lastPoint.get(objectId)
  const goesOn =
    last?.client_id === clientId &&
    last.kind === kind &&
    clientId !== restoringClient &&
    Date.parse(now) - Date.parse(last.started_at) < pointMs
  return goesOn ? last : undefined
}

/** The row as it was before a point: null when it was no part of the object, undefined when it stayed. */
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
  const { clientId, kind, now, anew } = author
  const sql = statements(store)
  const points = new Map<string, PointInWork>()
  const openPoint = ({ table, objectId, before }: HistoryEntry): PointInWork => {
    const last = anew?.delete(objectId) ? undefined : openPointOf(store, author, objectId)
    // The object of a new note comes before its blocks.
    const isStart = last ? last.is_start === 1 : table === "objects" && before === null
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
    if (clientId !== "" && kind !== "seed") {
      sql.noteEdit.run(rowId, clientId, oldVersion ?? version)
    }
    if (isText) sql.noteText.run(rowId, clientId)
  }
  for (const { id, blocks, object } of points.values()) sql.endPoint.run(now, blocks, object, id)
}

/** What a row of an object had been before it changed last, as far as the history has that. */
export const lastKept = (store: Store, objectId: string, rowId: string): PastRow | undefined => {
  const before = statements(store).lastBefore.get(objectId, rowId)
  return before ? JSON.parse(before) : undefined
}

/** What a row of an object was before somebody changed it after this version, as far as the history has that. */
export const keptBefore = (
  store: Store,
  objectId: string,
  rowId: string,
  version: number,
): PastRow | undefined => {
  const before = statements(store).firstBefore.get(objectId, rowId, version)
  return before ? JSON.parse(before) : undefined
}

/**
 * A line can be written, and cut, within one point of a note, whose history then never had it. That is
 * fine for a line that goes, and not for one that goes on to another note: whoever loses it there looks
 * for it here, too.
 */
export const isLineKept = (
  store: Store,
  { id, object_id: objectId, content }: Row,
  isThere: boolean,
): boolean => {
  const sql = statements(store)
  const last = sql.lastPoint.get(String(objectId))
  // One that is there is noted as it goes, unless the last point has it as it was before.
  const before = isThere
    ? last && sql.before.get(last.id, id)
    : sql.lastBefore.get(String(objectId), id)
  if (before === undefined) return isThere && last?.is_start === 0
  return before !== null && JSON.parse(before).content === content
}

/** Settings and the like have no history, only somebody who changed them last. */
export const noteWriter = (
  store: Store,
  rowId: string,
  clientId: string,
  version: number,
): void => {
  if (clientId !== "") statements(store).noteEdit.run(rowId, clientId, version)
}

/**
 * Another device changed the row after the version that this one knew; or another page of this one,
 * for an edit that knew of no version.
 */
export const isRowEditedElsewhere = (
  store: Store,
  clientId: string,
  rowId: string,
  version: number,
): boolean => {
  const knownClient = version < 0 ? "" : clientId
  const question = { rowId, version, clientId: knownClient }
  return statements(store).isEditedByOther.get(question) !== undefined
}

/** The device that wrote what a block says now; others may have moved it since. */
export const textWriterOf = (store: Pick<Store, "db">, blockId: string): string | undefined =>
  statements(store).textWriter.get(blockId) ?? undefined

/**
 * The rows of an object that changed after a point, as they were right after it; null where there
 * was no row. All others are as they are now.
 */
export function* rowsAfterPoint(
  store: Store,
  objectId: string,
  pointId: number,
  takeRoom: (row: PastRow) => void = () => {},
): Steps<Map<string, PastRow | null>> {
  const sql = statements(store)
  const rows = new Map<string, PastRow | null>()
  for (const { row_id: id, point_id: point } of sql.changedSince.all(objectId, pointId)) {
    yield
    const before = sql.before.get(point, id)
    const row: PastRow | null = before ? JSON.parse(before) : null
    if (row) takeRoom(row)
    rows.set(id, row)
  }
  return rows
}
