import type { SyncedTable } from "#data/schema/syncedTables.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"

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
  /** What the row says changed, and not only its place. */
  readonly isText: boolean
}

export interface HistoryAuthor {
  /** Empty for the server itself. */
  readonly clientId: string
  readonly kind: HistoryKind
  readonly now: string
}

const pointMs = 10 * 60_000

interface Point {
  readonly id: number
  readonly client_id: string
  readonly kind: HistoryKind
  readonly started_at: string
}

const statements = perStore(({ db }) => ({
  lastPoint: db.prepare<[string], Point>(
    `SELECT id, client_id, kind, started_at FROM history_points WHERE object_id = ?
     ORDER BY id DESC LIMIT 1`,
  ),
  startPoint: db.prepare<[string, string, string, string, string]>(
    `INSERT INTO history_points (object_id, client_id, kind, started_at, ended_at)
     VALUES (?, ?, ?, ?, ?)`,
  ),
  prolongPoint: db.prepare<[string, number]>("UPDATE history_points SET ended_at = ? WHERE id = ?"),
  // The first state within a point is the one to go back to.
  keepRow: db.prepare<[number, string, number, number, string | null]>(
    `INSERT INTO history_rows (point_id, row_id, version, text_version, before)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (point_id, row_id) DO UPDATE SET version = excluded.version,
       text_version = max(text_version, excluded.text_version)`,
  ),
  editOfRow: db
    .prepare<[string, number, string], number>(
      `SELECT 1 FROM history_rows JOIN history_points ON id = point_id
       WHERE row_id = ? AND version > ? AND client_id NOT IN ('', ?) AND kind <> 'seed' LIMIT 1`,
    )
    .pluck(),
  textWriter: db
    .prepare<[string], string>(
      `SELECT client_id FROM history_rows JOIN history_points ON id = point_id
       WHERE row_id = ? AND text_version > 0 ORDER BY text_version DESC LIMIT 1`,
    )
    .pluck(),
  rowsSince: db.prepare<[string, number], { row_id: string; before: string | null }>(
    `SELECT row_id, before FROM history_points JOIN history_rows ON point_id = id
     WHERE object_id = ? AND id > ? ORDER BY id DESC`,
  ),
}))

export const recordHistory = (
  store: Store,
  { clientId, kind, now }: HistoryAuthor,
  entries: Iterable<HistoryEntry>,
): void => {
  const sql = statements(store)
  const points = new Map<string, number>()
  const pointOf = (objectId: string): number => {
    let id = points.get(objectId)
    if (id !== undefined) return id
    const last = sql.lastPoint.get(objectId)
    const goesOn =
      last?.client_id === clientId &&
      last.kind === kind &&
      Date.parse(now) - Date.parse(last.started_at) < pointMs
    if (last && goesOn) {
      sql.prolongPoint.run(now, last.id)
      id = last.id
    } else {
      id = Number(sql.startPoint.run(objectId, clientId, kind, now, now).lastInsertRowid)
    }
    points.set(objectId, id)
    return id
  }
  for (const { table, objectId, rowId, before, version, isText } of entries) {
    const kept =
      before && Object.fromEntries(keptColumns[table].map(column => [column, before[column]]))
    sql.keepRow.run(
      pointOf(objectId),
      rowId,
      version,
      isText ? version : 0,
      kept && JSON.stringify(kept),
    )
  }
}

/**
 * Another device changed the row after the version that this one knew; or another page of this one,
 * for an edit that knew of no version.
 */
export const isRowEditedElsewhere = (
  store: Store,
  clientId: string,
  rowId: string,
  knownVersion: number,
): boolean => {
  const knownClient = knownVersion < 0 ? "" : clientId
  return statements(store).editOfRow.get(rowId, knownVersion, knownClient) !== undefined
}

/** The device that wrote what a block says now; others may have moved it since. */
export const textWriterOf = (store: Store, blockId: string): string | undefined =>
  statements(store).textWriter.get(blockId)

/**
 * The rows of an object that changed after a point, as they were right after it; null where there
 * was no row. All others are as they are now.
 */
export const rowsAfterPoint = (
  store: Store,
  objectId: string,
  pointId: number,
): Map<string, PastRow | null> =>
  new Map(
    statements(store)
      .rowsSince.all(objectId, pointId)
      .map(({ row_id, before }) => [row_id, before && JSON.parse(before)]),
  )
