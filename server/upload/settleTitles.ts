import { classIds, legacyPeriodClassIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { nameKeysOf } from "#model/titles/objectNames.ts"
import { type TitleConflict, titleClashes } from "#model/titles/titleConflicts.ts"
import { titleKey, uniqueTitle } from "#model/titles/titleKeys.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import { isObjectThere, isSet, refuseLate, type Upload } from "./uploadSession.ts"

/**
 * Two devices can give one name to two things. Links and tags find things by name, so the later one
 * gets a number and an offer to merge, or keeps the title that it had.
 */

/** The stored objects of one space by the keys of their names. */
interface NameIndex {
  /** The highest version that the index has seen. */
  version: number
  readonly keysOf: Map<string, readonly string[]>
  readonly idsOf: Map<string, Set<string>>
}

const indexes = perStore(() => new Map<string, NameIndex>())

const changedObjects = perStore(({ db }) =>
  db.prepare<[string, number], Row>(
    `SELECT id, title, class_id, properties, deleted_at, purged_at, version FROM objects
     WHERE space_id = ? AND version >= ?`,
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

const keysOf = (row: Row): readonly string[] => {
  if (isSet(row.deleted_at) || isSet(row.purged_at)) return []
  // Few objects have aliases; the others needn't be parsed.
  if (!String(row.properties).includes('"aliases"')) return [titleKey(String(row.title))]
  const { title, aliases } = nameKeysOf(toRecord(row))
  return [title, ...aliases]
}

/** Reads only what changed since the last time, whoever changed it. */
const indexOf = (store: Store, spaceId: string): NameIndex => {
  const all = indexes(store)
  let index = all.get(spaceId)
  if (!index) all.set(spaceId, (index = { version: 0, keysOf: new Map(), idsOf: new Map() }))
  for (const row of changedObjects(store).iterate(spaceId, index.version)) {
    for (const key of index.keysOf.get(row.id) ?? []) index.idsOf.get(key)?.delete(row.id)
    const keys = keysOf(row)
    index.keysOf.set(row.id, keys)
    for (const key of keys) {
      const ids = index.idsOf.get(key)
      if (ids) ids.add(row.id)
      else index.idsOf.set(key, new Set([row.id]))
    }
    index.version = Math.max(index.version, Number(row.version))
  }
  return index
}

const datedClasses: ReadonlySet<unknown> = new Set([
  classIds.dailyNote,
  classIds.period,
  ...Object.values(legacyPeriodClassIds),
])

/** Days and periods are found by their date, and their titles are dates too. */
const isDated = (object: ObjectRecord): boolean =>
  datedClasses.has(object.objectClassId) &&
  (object.properties.date !== undefined || object.properties.period !== undefined)

export const settleTitles = (upload: Upload): void => {
  const { rows, store, titledBy } = upload
  if (titledBy.size === 0) return
  const drafted = new Map<string, Set<string>>()
  const draftNames = (row: Row): void => {
    for (const key of keysOf(row)) {
      const ids = drafted.get(key)
      if (ids) ids.add(row.id)
      else drafted.set(key, new Set([row.id]))
    }
  }
  for (const { after } of rows.changes("objects")) draftNames(after)

  const clashesOf = (title: string, object: ObjectRecord, spaceId: string): TitleConflict[] => {
    const key = titleKey(title)
    const ids = new Set([
      ...(indexOf(store, spaceId).idsOf.get(key) ?? []),
      ...(drafted.get(key) ?? []),
    ])
    const others = [...ids].flatMap(id => {
      const row = rows.read("objects", id)
      return isObjectThere(row) && row.space_id === spaceId ? [toRecord(row)] : []
    })
    return titleClashes(title, object, others)
  }

  const settled = new Set<string>()
  for (const [id, { index, isNew }] of titledBy) {
    settled.add(id)
    const row = rows.read("objects", id)
    if (!isObjectThere(row)) continue
    const object = toRecord(row)
    if (!isLive(object) || isDated(object)) continue
    const spaceId = String(row.space_id)
    // Of two equal titles in one upload the first stays.
    const clash = clashesOf(object.title, object, spaceId).find(
      ({ objectId }) => settled.has(objectId) || !titledBy.has(objectId),
    )
    if (!clash) continue
    const isTaken = (title: string) => clashesOf(title, object, spaceId).length > 0
    let renamed: Row
    if (isNew) {
      if (upload.atomic) refuseLate(upload, index, "name_conflict")
      const title = uniqueTitle(object.title, isTaken)
      const properties = JSON.stringify({ ...object.properties, mergeCandidate: clash.objectId })
      renamed = { ...row, title, properties }
      upload.outcomes[index] = { ...upload.outcomes[index]!, renamedTo: title }
    } else {
      refuseLate(upload, index, "name_conflict")
      const old = String(rows.readStored("objects", id)?.title ?? object.title)
      const isGivenAway = clashesOf(old, object, spaceId).some(other =>
        titledBy.has(other.objectId),
      )
      renamed = { ...row, title: isGivenAway ? uniqueTitle(old, isTaken) : old }
    }
    rows.write("objects", renamed, "server")
    draftNames(renamed)
  }
}
