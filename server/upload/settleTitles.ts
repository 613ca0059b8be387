import { createHash } from "node:crypto"
import { classIds, datedKeys, legacyPeriodClassIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { isObjectThere, isSet, refuseLate, type Upload } from "./uploadSession.ts"

/**
 * Two devices can give the same title to two notes. Since links and tags find notes by their titles, the
 * later one gets a number and an offer to merge, or keeps its old title. Which title holds when two
 * devices rename the same note or tag is decided in `mergeRow.ts`.
 */

/** The names of the stored objects lie in the database, since all spaces together can have millions. */
const statements = perStore(({ db }) => ({
  readUntil: db
    .prepare<[string], number>("SELECT version FROM named_spaces WHERE space_id = ?")
    .pluck(),
  setReadUntil: db.prepare<[string, number]>(
    "INSERT OR REPLACE INTO named_spaces (space_id, version) VALUES (?, ?)",
  ),
  changed: db.prepare<[string, number, number], { place: number; id: string; version: number }>(
    `SELECT rowid AS place, id, version FROM objects WHERE space_id = ? AND (version, rowid) > (?, ?)
     ORDER BY version, rowid LIMIT 1000`,
  ),
  keys: db
    .prepare<[string], string>("SELECT key FROM object_names WHERE object_id = ? ORDER BY key")
    .pluck(),
  ids: db
    .prepare<[string, string], string>(
      "SELECT object_id FROM object_names WHERE space_id = ? AND key = ?",
    )
    .pluck(),
  add: db.prepare<[string, string, string]>(
    "INSERT OR IGNORE INTO object_names (space_id, key, object_id) VALUES (?, ?, ?)",
  ),
  drop: db.prepare<[string]>("DELETE FROM object_names WHERE object_id = ?"),
}))

const toRecord = (row: Row): ObjectRecord => ({
  id: row.id,
  title: String(row.title),
  objectClassId: String(row.class_id),
  properties: JSON.parse(String(row.properties)),
  createdAt: 0,
  lastUpdated: 0,
  ...((isSet(row.deleted_at) || isSet(row.purged_at)) && { deletedAt: 1 }),
})

/** In characters. Longer keys are stored as their digests. */
const longestKey = 200

/** The most aliases of a note that are compared with the names of others. */
const mostAliases = 500

/** In characters. A longer name counts as it is written: to find its key could take seconds. */
const longestName = 10_000

/** The key of a name. Tags have their own, so a tag and a note can share a name. */
const nameKey = (name: string, classId: unknown): string => {
  const key = name.length > longestName ? name : titleKey(name)
  const short = key.length > longestKey ? createHash("sha256").update(key).digest("base64") : key
  return classId === classIds.tag && key !== "" ? `# ${short}` : short
}

const keysOf = (row: Row): readonly string[] => {
  if (isSet(row.deleted_at) || isSet(row.purged_at)) return []
  // Few objects have aliases. The others needn't be parsed.
  const aliases = String(row.properties).includes('"aliases"') ? aliasesOf(toRecord(row)) : []
  return [String(row.title), ...aliases.slice(0, mostAliases)].map(name =>
    nameKey(name, row.class_id),
  )
}

/** Stores the names of the objects in a space that have changed since the last call. */
function* storeNames(store: Store, spaceId: string): Steps<void> {
  const sql = statements(store)
  let version = sql.readUntil.get(spaceId) ?? 0
  const readAfter = (place: number) => sql.changed.all(spaceId, version, place)
  // Reads the rows of the last version again, since one upload can write them in several steps.
  for (let rows = readAfter(0); rows.length > 0; rows = readAfter(rows.at(-1)!.place)) {
    for (const { id } of rows) {
      yield
      const keys = [...new Set(keysOf(store.readRow("objects", id)!))]
      const known = sql.keys.all(id)
      if (keys.length === known.length && keys.every(key => known.includes(key))) continue
      sql.drop.run(id)
      for (const key of keys) sql.add.run(spaceId, key, id)
    }
    version = rows.at(-1)!.version
  }
  sql.setReadUntil.run(spaceId, version)
}

const datedClasses: ReadonlySet<unknown> = new Set([
  ...datedKeys.keys(),
  ...Object.values(legacyPeriodClassIds),
])

/** Whether the object is the note of a day or period. These are found by their date. */
const isDated = (object: ObjectRecord): boolean =>
  datedClasses.has(object.objectClassId) &&
  (object.properties.date !== undefined || object.properties.period !== undefined)

/** The names in a space after the upload. Each is found without a search through all. */
function* createNames({ rows, store }: Upload, spaceId: string) {
  yield* storeNames(store, spaceId)
  const { ids } = statements(store)
  /** The names of the objects that the upload has changed. */
  const keysBy = new Map<string, readonly string[]>()
  const idsBy = new Map<string, Set<string>>()
  const add = (row: Row): void => {
    const keys = keysOf(row)
    keysBy.set(row.id, keys)
    for (const key of keys) {
      const known = idsBy.get(key)
      if (known) known.add(row.id)
      else idsBy.set(key, new Set([row.id]))
    }
  }
  for (const { after } of rows.changes("objects")) {
    yield
    if (after.space_id === spaceId) add(after)
  }

  /** Another object that has the name. */
  const findOther = (
    name: string,
    { id, class_id }: Row,
    isMeant: (id: string) => boolean = () => true,
  ): string | undefined => {
    const key = nameKey(name, class_id)
    if (key === "") return undefined
    for (const others of [ids.iterate(spaceId, key), idsBy.get(key) ?? []]) {
      for (const other of others) {
        const hasName = keysBy.get(other)?.includes(key) ?? true
        if (other !== id && hasName && isMeant(other)) return other
      }
    }
    return undefined
  }

  /** The highest number that each title got. No lower one is free. */
  const numbers = new Map<string, number>()
  function* freeTitle(row: Row, title: string): Steps<string> {
    const key = nameKey(title, row.class_id)
    let free = title
    for (let n = numbers.get(key) ?? 1; findOther(free, row) !== undefined; numbers.set(key, n)) {
      yield
      free = `${title} (${++n})`
    }
    return free
  }
  return { add, findOther, freeTitle }
}

type Names = ReturnType<typeof createNames> extends Generator<unknown, infer Made> ? Made : never

export function* settleTitles(upload: Upload): Steps<void> {
  const { rows, titledBy } = upload
  const spaces = new Map<string, Names>()

  const settled = new Set<string>()
  for (const [id, { index, isNew }] of titledBy) {
    yield
    settled.add(id)
    const row = rows.read("objects", id)
    if (!isObjectThere(row)) continue
    const object = toRecord(row)
    if (!isLive(object) || isDated(object)) continue
    const spaceId = String(row.space_id)
    const names = spaces.get(spaceId) ?? (yield* createNames(upload, spaceId))
    spaces.set(spaceId, names)
    // Of two equal titles in one upload, the first one stays.
    const isSettled = (other: string) => settled.has(other) || !titledBy.has(other)
    const clash = names.findOther(object.title, row, isSettled)
    if (clash === undefined) continue
    let renamed: Row
    if (isNew) {
      if (upload.atomic) refuseLate(upload, index, "name_conflict")
      const title = yield* names.freeTitle(row, object.title)
      const properties = JSON.stringify({ ...object.properties, mergeCandidate: clash })
      renamed = { ...row, title, properties }
      upload.outcomes[index] = { ...upload.outcomes[index]!, renamedTo: title }
    } else {
      refuseLate(upload, index, "name_conflict")
      const old = String(rows.readStored("objects", id)?.title ?? object.title)
      const isGivenAway = names.findOther(old, row, other => titledBy.has(other)) !== undefined
      renamed = { ...row, title: isGivenAway ? yield* names.freeTitle(row, old) : old }
    }
    rows.write("objects", renamed, "server")
    names.add(renamed)
  }
}
