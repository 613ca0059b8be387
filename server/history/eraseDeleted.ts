/**
 * Erases the text and history of notes that were deleted for good, once no offline device can bring edits
 * of them any more. Until then such an edit needs them. The note's id stays.
 */
import { longestAwayDays } from "#exchange/serverTerms.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { redirectTarget } from "../links/redirects.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { isObjectThere } from "../upload/uploadSession.ts"

/** The place of the last note that was erased. Notes are erased in the order in which they were deleted. */
const placeKey = "erased_until"

const statements = perStore(({ db }) => {
  db.exec(
    "CREATE INDEX IF NOT EXISTS objects_purged ON objects (purged_at, id) WHERE purged_at IS NOT NULL",
  )
  return {
    place: db.prepare<[string], string>("SELECT value FROM meta WHERE key = ?").pluck(),
    keepPlace: db.prepare<[string, string]>(
      "INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)",
    ),
    next: db.prepare<[string, string, string], { id: string; purged_at: string }>(
      `SELECT id, purged_at FROM objects
       WHERE purged_at IS NOT NULL AND (purged_at, id) > (?, ?) AND purged_at < ?
       ORDER BY purged_at, id LIMIT 1`,
    ),
    merged: db
      .prepare<[string], string>(
        `WITH RECURSIVE merged (id) AS (
           SELECT ? UNION SELECT object_redirects.id FROM object_redirects
           JOIN merged ON target_id = merged.id WHERE deleted_at IS NULL
         ) SELECT id FROM merged`,
      )
      .pluck(),
    lines: db
      .prepare<[string], string>(
        "SELECT id FROM blocks WHERE object_id = ? AND deleted_at IS NOT NULL LIMIT 200",
      )
      .pluck(),
    dropWriter: db.prepare<[string]>("DELETE FROM row_writers WHERE row_id = ?"),
    points: db
      .prepare<[string], number>("SELECT id FROM history_points WHERE object_id = ? LIMIT 20")
      .pluck(),
    dropRows: db.prepare<[number]>("DELETE FROM history_rows WHERE point_id = ?"),
    dropPoint: db.prepare<[number]>("DELETE FROM history_points WHERE id = ?"),
    rest: [
      "DELETE FROM conflicts WHERE object_id = ?",
      "DELETE FROM removed_objects WHERE object_id = ?",
    ].map(sql => db.prepare<[string]>(sql)),
  }
})

/** Whether the note was merged into another one, which has its lines now. */
const isMerged = (store: Store, noteId: string): boolean => {
  const target = redirectTarget({ read: store.readRow }, noteId)
  return target !== null && isObjectThere(store.readRow("objects", target))
}

/** Erases a part of the note. Returns false while there is more to erase. */
const eraseSome = (store: Store, noteId: string): boolean => {
  const sql = statements(store)
  const note = store.readRow("objects", noteId)
  if (!note || isObjectThere(note)) return true
  const lines = sql.lines.all(noteId)
  for (const id of lines) {
    store.removeRow("blocks", id)
    sql.dropWriter.run(id)
  }
  if (lines.length > 0) return false
  const points = sql.points.all(noteId)
  for (const id of points) {
    sql.dropRows.run(id)
    sql.dropPoint.run(id)
  }
  if (points.length > 0) return false
  if (note.title || note.properties !== "{}") {
    store.writeRow("objects", { ...note, title: "", properties: "{}" })
  }
  for (const statement of sql.rest) statement.run(noteId)
  return true
}

/** How long one call may take while other requests wait. */
const sliceMs = 20

/** Must be called repeatedly: each call erases only what fits into its time. */
export const eraseDeletedNotes = (store: Store, at: Date): void => {
  const sql = statements(store)
  const until = new Date(at.getTime() - longestAwayDays * dayMs).toISOString()
  const findNext = () => {
    const [time = "", id = ""] = (sql.place.get(placeKey) ?? "").split(" ")
    return sql.next.get(time, id, until)
  }
  const end = performance.now() + sliceMs
  for (let note = findNext(); note && performance.now() < end; note = findNext()) {
    const { id, purged_at: time } = note
    store.transaction(() => {
      // A note that was merged into this one may have had its turn before.
      const isDone = isMerged(store, id) || sql.merged.all(id).every(each => eraseSome(store, each))
      if (isDone) sql.keepPlace.run(placeKey, `${time} ${id}`)
    })
  }
}
