/** Gives the rows of an exported library ids of their own in the one that takes them in. */
import { dailyNoteIdIn } from "#exchange/deterministicIds.ts"
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { Row } from "../store/buckets.ts"
import { isObjectThere, isRowThere, isSet } from "../upload/uploadSession.ts"
import { importedId } from "./importNames.ts"
import type { LibraryFiles } from "./libraryFiles.ts"
import type { ReadStore } from "./readStore.ts"

/** The new ids of objects and blocks, by those of the package. */
type NewIds = Pick<ReadonlyMap<string, string>, "get">

export interface LibraryIds {
  readonly ids: NewIds
  /** Objects of the package that are here already, by their ids here. */
  readonly present: ReadonlySet<string>
  /** The home note here, into which that of the package goes: in one of them nobody had written. */
  readonly joinedHome: string | null
  /** The types of the files that blocks name. */
  readonly mimes: ReadonlyMap<string, string>
}

const homeOf = (store: ReadStore, spaceId: string): string | null =>
  (store.readRow("spaces", spaceId)?.home_object_id as string | null) ?? null

const isBlank = (store: ReadStore, objectId: string): boolean =>
  store.db
    .prepare<[string], Row>(
      `SELECT id FROM blocks WHERE object_id = ? AND deleted_at IS NULL
       AND (content <> '[]' OR coalesce(kind, 'text') <> 'text') LIMIT 1`,
    )
    .get(objectId) === undefined

/** What there is only one of in a library: a tag by its name, and the note of a day or period. */
const uniqueKey = (classId: unknown, title: unknown, properties: unknown): string | null => {
  if (classId === classIds.tag) return `# ${titleKey(String(title))}`
  const key = datedKeys.get(String(classId))
  const date = key && isRecord(properties) ? properties[key] : null
  return typeof date === "string" ? `${key} ${date}` : null
}

/** The first made counts, as in the journal. */
const uniqueObjects = (store: ReadStore, spaceId: string): Map<string, string> => {
  const classes = [classIds.tag, ...datedKeys.keys()]
  const rows = store.db.prepare<string[], Row>(
    `SELECT id, title, class_id, properties FROM objects
     WHERE space_id = ? AND class_id IN (${classes.map(() => "?").join()})
       AND deleted_at IS NULL AND purged_at IS NULL ORDER BY created_at DESC, id DESC`,
  )
  const found = new Map<string, string>()
  for (const { id, title, class_id: classId, properties } of rows.iterate(spaceId, ...classes)) {
    const key = uniqueKey(classId, title, parseJsonText(String(properties)))
    if (key !== null) found.set(key, id)
  }
  return found
}

/** A note goes into another, that one into a third, and so on; endless ways would hold everyone up. */
const mostMerges = 1000

export const libraryIds = async (
  store: ReadStore,
  spaceId: string,
  library: LibraryFiles,
): Promise<LibraryIds> => {
  const ids = new Map<string, string>()
  /** Far more than all others: their ids are computed whenever they are needed. */
  const blocks = new Set<string>()
  const present = new Set<string>()
  const mimes = new Map<string, string>()
  const unique = uniqueObjects(store, spaceId)
  const newId = (id: string) => importedId(spaceId, "library", id)

  /** Where the package comes from this very library: the object itself, or that which took it in. */
  const findHere = (id: string, isTrashed: boolean): string | null => {
    let at = id
    for (let steps = 0; steps < mostMerges; steps++) {
      const row = store.readRow("objects", at)
      if (isObjectThere(row) && row.space_id === spaceId) {
        return isTrashed || !isSet(row.deleted_at) ? at : null
      }
      const redirect = store.readRow("object_redirects", at)
      if (!isRowThere(redirect) || redirect.space_id !== spaceId) return null
      at = String(redirect.target_id)
    }
    return null
  }
  /** Devices give a day's note this id, so that one that is offline makes no second. */
  const freeDayId = (key: string | null): string | null => {
    const [, date] = /^date (.+)/.exec(key ?? "") ?? []
    const id = date === undefined ? null : dailyNoteIdIn(spaceId, date)
    return id === null || store.readRow("objects", id) ? null : id
  }
  /** Of the package, by their ids there. */
  const own = new Set<string>()
  for await (const row of library.rows("objects")) {
    const { id, class_id: classId, title, properties, deleted_at: deletedAt } = row
    if (typeof id !== "string") continue
    const here = findHere(id, Boolean(deletedAt))
    const key = deletedAt ? null : uniqueKey(classId, title, properties)
    const other = key === null ? undefined : unique.get(key)
    if (here !== null) own.add(id)
    if (here !== null || (other !== undefined && classId === classIds.tag)) {
      ids.set(id, here ?? other!)
      present.add(here ?? other!)
    } else ids.set(id, other ?? freeDayId(key) ?? newId(id))
  }

  const home = homeOf(store, spaceId)
  const { homeObjectId } = library
  let isHomeImported = false
  let isHomeWritten = false
  for await (const row of library.rows("blocks")) {
    const { id, object_id: objectId, kind = "text", content, props } = row
    if (typeof id !== "string" || typeof objectId !== "string") continue
    const known = own.has(objectId) ? store.readRow("blocks", id) : undefined
    if (isRowThere(known) && known.space_id === spaceId) ids.set(id, id)
    else blocks.add(id)
    isHomeImported ||=
      objectId === homeObjectId &&
      store.readRow("blocks", ids.get(id) ?? newId(id))?.object_id === home
    isHomeWritten ||=
      objectId === homeObjectId &&
      (kind !== "text" || (Array.isArray(content) && content.length > 0))
    if (!isRecord(props)) continue
    const { assetId, mime } = props
    if (typeof assetId === "string" && typeof mime === "string") mimes.set(assetId, mime)
  }

  let joinedHome: string | null = null
  if (home !== null && homeObjectId !== null && !present.has(ids.get(homeObjectId) ?? "")) {
    if (isHomeImported) present.add(home)
    else if (!isHomeWritten || isBlank(store, home)) joinedHome = home
    if (isHomeImported || joinedHome !== null) ids.set(homeObjectId, home)
  }
  const get = (id: string) => ids.get(id) ?? (blocks.has(id) ? newId(id) : undefined)
  // What was merged is found where it went.
  for await (const { id, target_id: target } of library.rows("object_redirects")) {
    const found = get(String(target))
    if (typeof id === "string" && found !== undefined && get(id) === undefined) ids.set(id, found)
  }
  return { ids: { get }, present, joinedHome, mimes }
}

const uuid = /[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/gi

/** Puts the new ids into everything but written text. */
export const withNewIds = (value: unknown, ids: NewIds): unknown => {
  const renew = (text: string): string =>
    ids.get(text) ?? text.replace(uuid, id => ids.get(id) ?? id)
  if (typeof value === "string") return renew(value)
  if (Array.isArray(value)) return value.map(item => withNewIds(item, ids))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      renew(key),
      key === "text" ? item : withNewIds(item, ids),
    ]),
  )
}
