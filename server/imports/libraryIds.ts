/** Gives the rows of an exported library ids of their own in the one that takes them in. */
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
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
  /** The home note here that nobody has written in, which becomes that of the package. */
  readonly blankHome: string | null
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

const tagsOf = (store: ReadStore, spaceId: string): Map<string, string> =>
  new Map(
    store.db
      .prepare<[string, string], { id: string; title: string }>(
        `SELECT id, title FROM objects
         WHERE space_id = ? AND class_id = ? AND deleted_at IS NULL AND purged_at IS NULL`,
      )
      .all(spaceId, classIds.tag)
      .map(({ id, title }) => [titleKey(title), id]),
  )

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
  const tags = tagsOf(store, spaceId)
  const newId = (id: string) => importedId(spaceId, "library", id)

  /** The object itself, where the package comes from this very library. */
  const isHere = (id: string, isTrashed: boolean): boolean => {
    const row = store.readRow("objects", id)
    return isObjectThere(row) && row.space_id === spaceId && (isTrashed || !isSet(row.deleted_at))
  }
  for await (const { id, class_id: classId, title, deleted_at: deletedAt } of library.rows(
    "objects",
  )) {
    if (typeof id !== "string") continue
    const tag =
      classId === classIds.tag && !deletedAt ? tags.get(titleKey(String(title))) : undefined
    const known = isHere(id, Boolean(deletedAt)) ? id : tag
    ids.set(id, known ?? newId(id))
    if (known !== undefined) present.add(known)
  }

  const home = homeOf(store, spaceId)
  const { homeObjectId } = library
  let isHomeImported = false
  for await (const { id, object_id: objectId, props } of library.rows("blocks")) {
    if (typeof id !== "string" || typeof objectId !== "string") continue
    const own = present.has(objectId) ? store.readRow("blocks", id) : undefined
    if (isRowThere(own) && own.space_id === spaceId) ids.set(id, id)
    else blocks.add(id)
    isHomeImported ||=
      objectId === homeObjectId &&
      store.readRow("blocks", ids.get(id) ?? newId(id))?.object_id === home
    if (!isRecord(props)) continue
    const { assetId, mime } = props
    if (typeof assetId === "string" && typeof mime === "string") mimes.set(assetId, mime)
  }

  let blankHome: string | null = null
  if (home !== null && homeObjectId !== null && !present.has(ids.get(homeObjectId) ?? "")) {
    if (isHomeImported) present.add(home)
    else if (isBlank(store, home)) blankHome = home
    if (isHomeImported || blankHome !== null) ids.set(homeObjectId, home)
  }
  const get = (id: string) => ids.get(id) ?? (blocks.has(id) ? newId(id) : undefined)
  // What was merged is found where it went.
  for await (const { id, target_id: target } of library.rows("object_redirects")) {
    const found = get(String(target))
    if (typeof id === "string" && found !== undefined && get(id) === undefined) ids.set(id, found)
  }
  return { ids: { get }, present, blankHome, mimes }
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
