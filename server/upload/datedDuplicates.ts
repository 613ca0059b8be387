import { classIds } from "#model/objects/builtinClasses.ts"
import { settleLinks } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import { commitDraft } from "./commitDraft.ts"
import { emptyRow } from "./rowDraft.ts"
import { settleTrees } from "./settleTrees.ts"
import { createUpload, isObjectThere, isSet, type Upload } from "./uploadSession.ts"

/**
 * Two devices can each make a note for the same day or period. The device that made the second one
 * shows the first in its place as long as nothing was written into it, but only in memory. What
 * stays empty goes away here, for all devices.
 */

/** Long enough for the first words to arrive. */
const waitMs = 60_000
const retryMs = 3_600_000

const dateKeys: Readonly<Record<string, "date" | "period">> = {
  [classIds.dailyNote]: "date",
  [classIds.period]: "period",
}

const statements = perStore(({ db }) => {
  const findOlder = (key: "date" | "period") =>
    db
      .prepare<[string, string, string, string], string>(
        `SELECT id FROM objects
         WHERE space_id = ? AND class_id = ? AND id <> ? AND deleted_at IS NULL AND purged_at IS NULL
           AND CASE WHEN json_valid(properties) THEN json_extract(properties, '$.${key}') END = ?
         ORDER BY created_at, id LIMIT 1`,
      )
      .pluck()
  return {
    older: { date: findOlder("date"), period: findOlder("period") },
    watch: db.prepare<[string, string]>(
      "INSERT OR REPLACE INTO dated_duplicates (object_id, due_at) VALUES (?, ?)",
    ),
    due: db
      .prepare<[string], string>("SELECT object_id FROM dated_duplicates WHERE due_at <= ?")
      .pluck(),
    drop: db.prepare<[string]>("DELETE FROM dated_duplicates WHERE object_id = ?"),
    hasBlocks: db
      .prepare<[string], number>(
        "SELECT 1 FROM blocks WHERE object_id = ? AND deleted_at IS NULL LIMIT 1",
      )
      .pluck(),
  }
})

const findOlder = (store: Store, object: Row): string | undefined => {
  const classId = String(object.class_id)
  const key = dateKeys[classId]
  const date = key && JSON.parse(String(object.properties))[key]
  if (typeof date !== "string") return undefined
  return statements(store).older[key!].get(String(object.space_id), classId, object.id, date)
}

/** Remembers new notes of a day or period that has one. */
export const watchDuplicates = ({ rows, store, now }: Upload): void => {
  for (const { before, after } of rows.changes("objects")) {
    if (before || !isObjectThere(after) || !dateKeys[String(after.class_id)]) continue
    if (findOlder(store, after) === undefined) continue
    statements(store).watch.run(after.id, new Date(Date.parse(now) + waitMs).toISOString())
  }
}

const foldDuplicate = (store: Store, id: string, now: string): void => {
  const sql = statements(store)
  sql.drop.run(id)
  const object = store.readRow("objects", id)
  const isUntouched =
    isObjectThere(object) && !isSet(object.deleted_at) && object.created_at === object.updated_at
  const older = isUntouched ? findOlder(store, object) : undefined
  if (!isUntouched || older === undefined || sql.hasBlocks.get(id) !== undefined) return
  const spaceId = String(object.space_id)
  const upload = createUpload({
    store,
    userId: "",
    clientId: "",
    now,
    spaces: new Set([spaceId]),
  })
  upload.rows.write("objects", { ...object, purged_at: now }, "server")
  upload.rows.write(
    "object_redirects",
    { ...emptyRow("object_redirects", id), space_id: spaceId, target_id: older },
    "server",
  )
  settleTrees(upload)
  settleLinks(upload)
  commitDraft(upload)
}

/**
 * Merges the watched notes that are due and still as empty as they came into the older ones. Each
 * stands for itself: what goes wrong with one concerns no other account.
 */
export const foldEmptyDuplicates = (store: Store, at: Date): void => {
  const sql = statements(store)
  const now = at.toISOString()
  for (const id of sql.due.all(now)) {
    try {
      store.transaction(() => foldDuplicate(store, id, now))
    } catch (error) {
      console.error("upkeep", id, error)
      sql.watch.run(id, new Date(at.getTime() + retryMs).toISOString())
    }
  }
}
