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

/** An index of objects by the keys of their names. */
interface NameIndex {
  readonly keysOf: Map<string, readonly string[]>
  readonly idsOf: Map<string, Set<string>>
}

const emptyIndex = (): NameIndex => ({ keysOf: new Map(), idsOf: new Map() })

/** The names of the stored objects in a space. */
interface StoredNames extends NameIndex {
  /** The highest version that is in the index. */
  version: number
}

const indexes = perStore(store => {
  const bySpace = new Map<string, StoredNames>()
  /** The spaces that were read since the last commit. Their index may have changes that are undone later. */
  const unsure = new Set<string>()
  store.onCommit(() => unsure.clear())
  store.onRollback(() => {
    for (const spaceId of unsure) bySpace.delete(spaceId)
    unsure.clear()
  })
  return { bySpace, unsure }
})

const changedObjects = perStore(({ db }) =>
  db.prepare<[string, number, number], Row>(
    `SELECT rowid AS place, id, title, class_id, properties, deleted_at, purged_at, version
     FROM objects WHERE space_id = ? AND (version, rowid) > (?, ?)
     ORDER BY version, rowid LIMIT 1000`,
  ),
)

const toRecord = (row: Row): ObjectRecord => ({
  id: row.id,
  title: String(row.title),
  objectClassId: String(row.class_id),
  properties: JSON.parse(String(row.properties)),
  createdAt: 0,
  lastUpdated: 0,
  ...((isSet(row.deleted_at) || isSet(row.purged_at)) && { deletedAt: 1 }),
})

/** The key of a name. Tags have their own, so a tag and a note can share a name. */
const nameKey = (name: string, classId: unknown): string => {
  const key = titleKey(name)
  return classId === classIds.tag && key !== "" ? `# ${key}` : key
}

const keysOf = (row: Row): readonly string[] => {
  if (isSet(row.deleted_at) || isSet(row.purged_at)) return []
  // Few objects have aliases. The others needn't be parsed.
  const aliases = String(row.properties).includes('"aliases"') ? aliasesOf(toRecord(row)) : []
  return [String(row.title), ...aliases].map(name => nameKey(name, row.class_id))
}

/** Replaces the object's names in the index. */
const indexNames = ({ keysOf: known, idsOf }: NameIndex, row: Row): void => {
  for (const key of known.get(row.id) ?? []) idsOf.get(key)?.delete(row.id)
  const keys = keysOf(row)
  known.set(row.id, keys)
  for (const key of keys) {
    const ids = idsOf.get(key)
    if (ids) ids.add(row.id)
    else idsOf.set(key, new Set([row.id]))
  }
}

/** Updates the index of a space with the objects that have changed since the last call. */
function* indexOf(store: Store, spaceId: string): Steps<NameIndex> {
  const { bySpace, unsure } = indexes(store)
  let index = bySpace.get(spaceId)
  if (!index) bySpace.set(spaceId, (index = { ...emptyIndex(), version: 0 }))
  unsure.add(spaceId)
  let { version } = index
  const readAfter = (place: number) => changedObjects(store).all(spaceId, version, place)
  // Reads the rows of the last version again, since one upload can write them in several steps.
  for (let rows = readAfter(0); rows.length > 0; rows = readAfter(Number(rows.at(-1)!.place))) {
    yield
    unsure.add(spaceId)
    for (const row of rows) indexNames(index, row)
    version = Number(rows.at(-1)!.version)
  }
  index.version = version
  return index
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
  const stored: NameIndex = yield* indexOf(store, spaceId)
  const drafted = emptyIndex()
  const add = (row: Row): void => indexNames(drafted, row)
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
    for (const { idsOf } of [stored, drafted]) {
      for (const other of idsOf.get(key) ?? []) {
        const keys = drafted.keysOf.get(other) ?? stored.keysOf.get(other)
        if (other !== id && keys?.includes(key) && isMeant(other)) return other
      }
    }
    return undefined
  }

  /** The highest number that each title got. No lower one is free. */
  const numbers = new Map<string, number>()
  const freeTitle = (row: Row, title: string): string => {
    const key = nameKey(title, row.class_id)
    let free = title
    for (let n = numbers.get(key) ?? 1; findOther(free, row) !== undefined; numbers.set(key, n)) {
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
      const title = names.freeTitle(row, object.title)
      const properties = JSON.stringify({ ...object.properties, mergeCandidate: clash })
      renamed = { ...row, title, properties }
      upload.outcomes[index] = { ...upload.outcomes[index]!, renamedTo: title }
    } else {
      refuseLate(upload, index, "name_conflict")
      const old = String(rows.readStored("objects", id)?.title ?? object.title)
      const isGivenAway = names.findOther(old, row, other => titledBy.has(other)) !== undefined
      renamed = { ...row, title: isGivenAway ? names.freeTitle(row, old) : old }
    }
    rows.write("objects", renamed, "server")
    names.add(renamed)
  }
}
