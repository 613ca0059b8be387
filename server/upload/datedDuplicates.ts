import { headColumns, mergeRow, recordOf, textColumns } from "#exchange/mergeRow.ts"
import { objectParts } from "#model/blocks/block.ts"
import { datedKeys } from "#model/objects/builtinClasses.ts"
import { commitInSteps, type Steps } from "../fairness/groupCommit.ts"
import { recordWriter, writerOf } from "../history/historyPoints.ts"
import { findStaleLinks, redirectTarget, settleLinks } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { commitUnit } from "./commitUpload.ts"
import { setAside } from "./conflicts.ts"
import { emptyRow, keyAtEnd, readBlocks, samePart, topLevelOf } from "./rowDraft.ts"
import { settleTrees } from "./settleTrees.ts"
import { createUpload, isObjectLive, pickColumns, type Upload } from "./uploadSession.ts"

/**
 * Two devices can each make a note for the same day or period, and the journal shows only one. The later
 * note is merged into the first, with all of its text.
 */

/**
 * How long the later note must be unchanged before it is merged. A device that comes back first uploads
 * the rest of its note.
 */
const quietMs = 3000
const retryMs = 3_600_000

/** How many notes are merged at a time. Each space has an equal share. */
const mostAtOnce = 30

/** SQL for the date or period of a note. Null if its properties can't be read. */
const dateIn = (key: "date" | "period"): string =>
  `CASE WHEN json_valid(properties) THEN json_extract(properties, '$.${key}') END`

const statements = perStore(({ db }) => {
  // An import looks for the notes of each day in a journal of ten years.
  for (const key of ["date", "period"] as const) {
    db.exec(
      `CREATE INDEX IF NOT EXISTS objects_${key}
       ON objects (space_id, class_id, ${dateIn(key)}, created_at, id)
       WHERE deleted_at IS NULL AND purged_at IS NULL`,
    )
  }
  const findAll = (key: "date" | "period") =>
    db
      .prepare<[string, string, string], string>(
        `SELECT id FROM objects
         WHERE space_id = ? AND class_id = ? AND deleted_at IS NULL AND purged_at IS NULL
           AND ${dateIn(key)} = ?
         ORDER BY created_at, id LIMIT 2`,
      )
      .pluck()
  return {
    ofDate: { date: findAll("date"), period: findAll("period") },
    watch: db.prepare<[string, string, string]>(
      "INSERT OR REPLACE INTO dated_duplicates (object_id, space_id, due_at) VALUES (?, ?, ?)",
    ),
    watchAll: db.prepare(
      `INSERT OR IGNORE INTO dated_duplicates (object_id, space_id, due_at)
       SELECT id, space_id, '' FROM (
         SELECT id, space_id, row_number() OVER (
           PARTITION BY space_id, class_id, coalesce(${dateIn("date")}, ${dateIn("period")})
           ORDER BY created_at, id
         ) AS place
         FROM objects WHERE class_id IN (${[...datedKeys.keys()]
           .map(id => `'${id}'`)
           .join(", ")}) AND deleted_at IS NULL AND purged_at IS NULL
       ) WHERE place > 1`,
    ),
    // Goes from space to space, since one can have a million duplicates.
    dueSpaces: db.prepare<[string], { spaceId: string; owner: string }>(
      `WITH RECURSIVE watched (space_id) AS (
         SELECT min(space_id) FROM dated_duplicates
         UNION ALL
         SELECT (SELECT min(space_id) FROM dated_duplicates WHERE space_id > watched.space_id)
         FROM watched WHERE space_id NOT NULL
       )
       SELECT spaces.id AS spaceId, created_by AS owner
       FROM watched CROSS JOIN spaces ON spaces.id = watched.space_id
       WHERE (SELECT min(due_at) FROM dated_duplicates WHERE space_id = spaces.id) <= ?
       ORDER BY random() LIMIT ${mostAtOnce}`,
    ),
    // Notes with unreadable properties would damage the first note.
    due: db
      .prepare<[string, string, number], string>(
        `SELECT objects.id FROM dated_duplicates AS watched
           CROSS JOIN objects ON objects.id = watched.object_id
           WHERE watched.space_id = ? AND due_at <= ? AND json_valid(properties)
           ORDER BY due_at LIMIT ?`,
      )
      .pluck(),
    drop: db.prepare<[string]>("DELETE FROM dated_duplicates WHERE object_id = ?"),
    isReferenced: db
      .prepare<[string, SqlValue], number>(
        "SELECT 1 FROM refs WHERE target_id = ? AND space_id = ? AND target_type = 'block' LIMIT 1",
      )
      .pluck(),
  }
})

/** The day or period of a note. */
const dateOf = ({ class_id, properties }: Row): string | undefined => {
  const key = datedKeys.get(String(class_id))
  const date = key && recordOf(properties)[key]
  return typeof date === "string" ? date : undefined
}

/** The ids of the two oldest notes for the same day or period. */
const notesOfDate = (store: Store, object: Row): string[] => {
  const classId = String(object.class_id)
  const date = dateOf(object)
  if (date === undefined) return []
  const key = datedKeys.get(classId)!
  return statements(store).ofDate[key].all(String(object.space_id), classId, date)
}

const watch = (store: Store, id: string, spaceId: string, at: number): void => {
  statements(store).watch.run(id, spaceId, new Date(at).toISOString())
}

/** Finds the duplicates that were made before this run of the server. */
export const watchEarlierDuplicates = (store: Store): void => {
  statements(store).watchAll.run()
}

/** Watches new notes whose day or period has a note already. */
export function* watchDuplicates({ rows, store, now }: Upload): Steps<void> {
  for (const { before, after } of rows.changes("objects")) {
    yield
    if (isObjectLive(before) || !isObjectLive(after) || !datedKeys.has(String(after.class_id)))
      continue
    const other = notesOfDate(store, after).find(id => id !== after.id)
    if (other === undefined) continue
    // A note from the trash can be the older of both.
    for (const id of [after.id, other]) {
      watch(store, id, String(after.space_id), Date.parse(now) + quietMs)
    }
  }
}

const lineOf = (row: Row): string => {
  const line: Row = { ...row, kind: row.kind ?? "text", content: row.content ?? "[]" }
  return JSON.stringify(textColumns.map(column => line[column] ?? null))
}

const emptyLine = lineOf({ id: "" })

/** Whether the blocks add nothing: both notes began with the same template, or one is empty. */
function* addNothing(
  { store }: Upload,
  blocks: readonly Row[],
  others: readonly Row[],
): Steps<boolean> {
  const known = new Set([emptyLine])
  for (const other of others) {
    yield
    known.add(lineOf(other))
  }
  for (const block of blocks) {
    yield
    const isReferenced = statements(store).isReferenced.get(block.id, block.space_id ?? null)
    if (!known.has(lineOf(block)) || isReferenced) return false
  }
  return true
}

function* joinBodies(upload: Upload, from: string, to: string): Steps<void> {
  const { rows, now } = upload
  const addedLines = yield* readBlocks(rows, "object_id", from)
  const presentLines = yield* readBlocks(rows, "object_id", to)
  for (const part of objectParts) {
    const [added, present] = [addedLines, presentLines].map(lines =>
      lines.filter(line => samePart(line.part, part)),
    ) as [Row[], Row[]]
    const isSpare = yield* addNothing(upload, added, present)
    const spare = isSpare ? added : (yield* addNothing(upload, present, added)) ? present : []
    for (const block of spare) {
      yield
      rows.write("blocks", { ...block, deleted_at: now }, "server")
    }
    // Their children follow when the trees are settled.
    for (const block of topLevelOf(rows, from, part)) {
      yield
      const place = { object_id: to, sort_key: keyAtEnd(rows, to, part) }
      rows.write("blocks", { ...block, ...place }, "server")
    }
  }
}

/**
 * Merges title and properties, and sets aside what gives way. A title that is only the date gives way to one
 * that somebody has written.
 */
const joinHeads = (upload: Upload, from: Row, to: Row): Row => {
  const date = dateOf(to) ?? null
  const unwritten = { ...emptyRow("objects", to.id), title: date }
  const yielding = pickColumns(from, headColumns)
  const { row, aside: changes } = mergeRow<Row>(unwritten, yielding, to)
  if (Object.keys(changes).length > 0) {
    const aside = { objectId: to.id, rowId: to.id, clientId: "", at: upload.now, changes }
    setAside(upload.store, aside)
  }
  return row
}

/**
 * Sets aside again what gave way when a note was merged into the first one of its day, for a server that has
 * lost the merge. The first note already has its latest state, so it takes nothing. False if the note wasn't
 * merged into one of its day.
 */
export const repeatAside = (upload: Upload, from: Row): boolean => {
  const { rows } = upload
  const to = rows.read("objects", redirectTarget(rows, from.id) ?? "")
  const date = dateOf(from)
  if (!to || date === undefined || to.class_id !== from.class_id || dateOf(to) !== date)
    return false
  joinHeads(upload, from, to)
  return true
}

function* mergeDuplicate(store: Store, id: string, at: Date): Steps<void> {
  statements(store).drop.run(id)
  const note = store.readRow("objects", id)
  if (!isObjectLive(note)) return
  const spaceId = String(note.space_id)
  const quietAt = Date.parse(String(note.updated_at)) + quietMs
  if (quietAt > at.getTime()) {
    watch(store, id, spaceId, quietAt)
    return
  }
  const [first = id] = notesOfDate(store, note)
  if (first === id) return
  const now = at.toISOString()
  const spaces = new Set([spaceId])
  const upload = createUpload({ store, userId: "", clientId: "", now, spaces })
  const { rows } = upload
  yield* joinBodies(upload, id, first)
  rows.write("objects", joinHeads(upload, note, rows.read("objects", first)!), "server")
  rows.write("objects", { ...note, purged_at: now }, "server")
  const redirect = { ...emptyRow("object_redirects", id), space_id: spaceId, target_id: first }
  rows.write("object_redirects", redirect, "server")
  yield* settleTrees(upload)
  yield* settleLinks(upload, yield* findStaleLinks(upload))
  yield
  yield* commitUnit(upload)
  // A device that renames the first note meanwhile must not replace the title that came from the other.
  const joined = store.readRow("objects", first)
  const writer = writerOf(store, "objects", id)
  if (joined && writer !== undefined)
    recordWriter(store, "objects", first, writer, Number(joined.version))
}

/**
 * Merges watched notes into the first ones of their days, a few in each call. An error with one note
 * doesn't affect the others.
 */
export const mergeDuplicates = async (store: Store, at: Date): Promise<void> => {
  const merge = async (id: string, spaceId: string, owner: string) => {
    try {
      await commitInSteps(store, owner, mergeDuplicate(store, id, at))
    } catch (error) {
      if (!store.db.open) return
      console.error("upkeep", id, error)
      watch(store, id, spaceId, at.getTime() + retryMs)
    }
  }
  const now = at.toISOString()
  const sql = statements(store)
  const spaces = sql.dueSpaces.all(now)
  const share = Math.ceil(mostAtOnce / spaces.length)
  await Promise.all(
    spaces.flatMap(({ spaceId, owner }) =>
      sql.due.all(spaceId, now, share).map(id => merge(id, spaceId, owner)),
    ),
  )
}
