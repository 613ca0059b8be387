import { historyRetentionDays } from "#exchange/historyRetention.ts"
import type { Steps } from "../fairness/steps.ts"
import { failure } from "../http/exchange.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import { type HistoryKind, type PastRow, rowsAfterPoint } from "./journal.ts"

/** A moment of a note's history; the note as it was right after it can be had back. */
interface HistoryPoint {
  readonly id: number
  readonly at: string
  readonly kind: HistoryKind
  /** How many blocks changed. */
  readonly blocks: number
  /** Its title or properties changed. */
  readonly object: 0 | 1
}

const statements = perStore(({ db }) => ({
  // Nobody looks for what the server did by itself, unless there is nothing older.
  points: db.prepare<[string], HistoryPoint>(
    `SELECT id, ended_at AS at, kind, blocks, object FROM history_points
     WHERE object_id = ? AND (is_start = 1 OR kind NOT IN ('seed', 'upkeep'))
     ORDER BY id DESC`,
  ),
  pointAt: db
    .prepare<[string, string], number>(
      `SELECT id FROM history_points WHERE object_id = ? AND ended_at <= ?
       ORDER BY id DESC LIMIT 1`,
    )
    .pluck(),
  blockIds: db
    .prepare<[string], string>("SELECT id FROM blocks WHERE object_id = ? AND deleted_at IS NULL")
    .pluck(),
  agedPoints: db.prepare<[string], { id: number; object_id: string }>(
    `SELECT id, object_id FROM history_points WHERE is_start = 0 AND ended_at < ?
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

/** The newest first. */
export const historyPoints = (store: Store, objectId: string): HistoryPoint[] =>
  statements(store).points.all(objectId)

/** Null when the note isn't known so far back. */
export const pointAt = (store: Store, objectId: string, at: string): number | null =>
  statements(store).pointAt.get(objectId, at) ?? null

export interface PastNote {
  /** Its title, class and properties. */
  readonly object: PastRow
  /** By id. */
  readonly blocks: ReadonlyMap<string, PastRow>
}

/** In characters. Twenty thick books; what is longer would take the memory of everyone. */
const longestNote = 20_000_000

const createRoom = () => {
  let characters = 0
  return ({ content, props }: PastRow): void => {
    characters += 100 + String(content).length + String(props).length
    if (characters > longestNote) throw failure(413, "too_large")
  }
}

/** The note as it was right after a point. */
export function* noteAfterPoint(store: Store, objectId: string, pointId: number): Steps<PastNote> {
  const takeRoom = createRoom()
  const changed = yield* rowsAfterPoint(store, objectId, pointId, takeRoom)
  const blocks = new Map<string, PastRow>()
  for (const id of statements(store).blockIds.all(objectId)) {
    yield
    const block = changed.has(id) ? undefined : store.readRow("blocks", id)
    if (!block) continue
    takeRoom(block)
    blocks.set(id, block)
  }
  const object = changed.get(objectId) ?? store.readRow("objects", objectId)!
  changed.delete(objectId)
  for (const [id, block] of changed) if (block) blocks.set(id, block)
  return { object, blocks }
}

const dayMs = 86_400_000

/** Forgets what is older than the version history goes back, some points at a time. */
export const pruneHistory = (store: Store, at: Date): void => {
  const oldest = new Date(at.getTime() - historyRetentionDays * dayMs).toISOString()
  const sql = statements(store)
  const points = sql.agedPoints.all(oldest)
  if (points.length === 0) return
  store.transaction(() => {
    for (const { id, object_id: objectId } of points) {
      // The state after it is the oldest that one can go back to.
      sql.dropRows.run(objectId, id)
      sql.dropPoints.run(objectId, id)
      sql.makeStart.run(id)
      sql.dropDeleted.run(id)
    }
  })
}
