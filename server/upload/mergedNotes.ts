/**
 * Places lines that a device has written or moved in a merged note, because it didn't know of the
 * merge. The lines stay beside their old neighbours, wherever the merge has put those.
 */
import type { Steps } from "../fairness/groupCommit.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { keyAtEnd, readBlocks, samePart } from "./rowDraft.ts"
import { isRowThere, type Upload } from "./uploadSession.ts"

/** The top-level lines of a note when it was merged. */
const topLinesOf = perStore(({ db }) =>
  db.prepare<[string], Row>(
    `SELECT row_id AS id, before ->> 'part' AS part, before ->> 'sort_key' AS sort_key
     FROM history_points JOIN history_rows ON point_id = history_points.id
     WHERE object_id = ? AND kind = 'merge' AND row_id <> object_id
       AND before IS NOT NULL AND before ->> 'parent_id' IS NULL
     ORDER BY point_id DESC LIMIT 1000`,
  ),
)

/** Kept for the whole upload, which can bring a thousand lines for one note. */
const foundLines = new WeakMap<Upload, Map<string, Row | undefined>>()

/** A top-level line of the merged note that still has its order key. New lines fit beside it. */
const findTopLine = (
  upload: Upload,
  from: string,
  to: string,
  part: SqlValue | undefined,
): Row | undefined => {
  const { rows, store } = upload
  let found = foundLines.get(upload)
  if (!found) foundLines.set(upload, (found = new Map()))
  const key = JSON.stringify([from, part])
  if (found.has(key)) return found.get(key)
  const isKept = (old: Row): boolean => {
    const row = rows.read("blocks", old.id)
    const isThere = isRowThere(row) && row.object_id === to && row.sort_key === old.sort_key
    return isThere && samePart(old.part, part)
  }
  // The upload can be the merge itself.
  const moving = rows
    .changes("blocks")
    .flatMap(({ before }) =>
      before?.object_id === from && before.parent_id === null ? before : [],
    )
  const old = moving.find(isKept) ?? topLinesOf(store).all(from).find(isKept)
  const line = old && rows.read("blocks", old.id)
  found.set(key, line)
  return line
}

/** Kept for the whole upload, too. */
const readNotes = new WeakMap<Upload, Set<string>>()

/**
 * Reads the note into which the one of a line was merged. `placeAfterMerge` can need all of its lines, and other
 * requests shouldn't wait for them.
 */
export function* readMergedNote(upload: Upload, { table, id, values }: RowOp): Steps<void> {
  const { rows } = upload
  if (table !== "blocks") return
  const noteId = values.object_id ?? rows.read(table, id)?.object_id
  const target = typeof noteId === "string" ? redirectTarget(rows, noteId) : null
  const known = readNotes.get(upload) ?? new Set()
  readNotes.set(upload, known)
  if (target === null || known.has(target)) return
  known.add(target)
  yield* readBlocks(rows, "object_id", target)
}

/**
 * Adapts a place, or the columns of it that change, if its object was merged. `known` has the whole place.
 */
export const placeAfterMerge = (upload: Upload, place: Values, known: Values = place): Values => {
  const { object_id: from, part } = known
  const to = typeof from === "string" ? redirectTarget(upload.rows, from) : null
  if (to === null) return place
  const moved = "object_id" in place ? { ...place, object_id: to } : place
  if (place.parent_id !== null) return moved
  const beside = findTopLine(upload, String(from), to, part)
  if (beside) return { ...moved, parent_id: beside.parent_id ?? null }
  return { ...moved, sort_key: keyAtEnd(upload.rows, to, part) }
}
