/**
 * Decides what of an exported library is written into the one that takes it in. That one may have some of
 * it already: from an earlier import, or because the package is its own.
 */

import { dailyNoteIdIn } from "#exchange/deterministicIds.ts"
import { type PackageTable, packageTables } from "#exchange/library/libraryFormat.ts"
import { sameStored, textColumns } from "#exchange/mergeRow.ts"
import { type SyncedTable, syncedTables } from "#exchange/syncedTables.ts"
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { mergeValue } from "#shared/lib/sameValue.ts"
import { importClient, textWriterOf } from "../history/journal.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import { checkRowOp, createJsonTest, type RowOp, type Values } from "../upload/checkRowOp.ts"
import {
  isObjectLive,
  isObjectThere,
  isRowThere,
  isSet,
  pickColumns,
} from "../upload/uploadSession.ts"
import { importedId } from "./importNames.ts"
import { type LibraryFiles, topDown } from "./libraryFiles.ts"
import type { ReadStore } from "./readStore.ts"

type Json = Readonly<Record<string, unknown>>

export interface LibraryChange {
  readonly op: RowOp
  /** When it was made and changed where it comes from. */
  readonly times: Values
}

/** What is to be written of a row of the package. */
export interface LibraryRow extends LibraryChange {
  /** Of the row here when it was looked at: one that has changed since stays as it is. */
  readonly version: Row[string] | undefined
}

export interface LibraryObject extends LibraryRow {
  /** What is written where there is one of that id. */
  readonly takes: "additions" | "changes"
}

export interface LibraryLine extends LibraryRow {
  /** Or else it is in its place, and only its text is new. */
  readonly isPlaced: boolean
  /** Its note was here, perhaps with other lines. */
  readonly joins: boolean
  /** The one before it under the same parent. */
  readonly above: string | null
}

export interface UnsentChange {
  readonly op: RowOp
  /** What this very change is remembered by. */
  readonly mark: string
}

/** An object of the package as it is here, or will be. */
interface Counterpart {
  readonly id: string
  /** What is written where there is one of that id. */
  readonly takes: "nothing" | LibraryObject["takes"]
}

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

/** Where the package comes from this very library: the object, or that which took it in. */
const findItself = (store: ReadStore, spaceId: string, id: string, isTrashed: boolean) => {
  const row = store.readRow("objects", redirectTarget({ read: store.readRow }, id) ?? id)
  const isHere = isTrashed ? isObjectThere(row) : isObjectLive(row)
  return isHere && row?.space_id === spaceId ? row.id : undefined
}

/** Devices give a day's note this id, so that one that is offline makes no second. */
const freeDayId = (store: ReadStore, spaceId: string, key: string): string | undefined => {
  const [, date] = /^date (.+)/.exec(key) ?? []
  const id = date === undefined ? undefined : dailyNoteIdIn(spaceId, date)
  return id !== undefined && store.readRow("objects", id) ? undefined : id
}

/**
 * What comes from elsewhere gets ids of its own. Notes that go on in the place of a lost account keep theirs,
 * which links name, unless they are somebody else's here, or an import has brought them before.
 */
const createNewIds =
  (store: ReadStore, spaceId: string, { keepsIds }: LibraryFiles) =>
  (table: "objects" | "blocks", id: string): string => {
    const imported = importedId(spaceId, "library", id)
    if (!keepsIds || store.readRow(table, imported)) return imported
    const here = store.readRow(table, id)
    return here && here.space_id !== spaceId ? imported : id
  }

/**
 * What an object of the package is here, and what is then written of it. The first that there is counts:
 *
 * | here                                        | written                 |
 * | ------------------------------------------- | ----------------------- |
 * | the object itself, or that which took it in | nothing                 |
 * | the tag of its name                         | nothing                 |
 * | the note of its day or period               | what the one here lacks |
 * | Home, while one of the two is blank         | what the one here lacks |
 * | what an earlier import made of it           | what is outdated here   |
 * | nothing                                     | all                     |
 *
 * What is here with the id that it keeps was brought by an earlier import from another device.
 */
const findCounterparts = async (store: ReadStore, spaceId: string, files: LibraryFiles) => {
  const unique = uniqueObjects(store, spaceId)
  const newIdOf = createNewIds(store, spaceId, files)
  const find = (id: string, row: Json): Counterpart => {
    const isTrashed = Boolean(row.deleted_at)
    const itself = files.keepsIds ? undefined : findItself(store, spaceId, id, isTrashed)
    if (itself !== undefined) return { id: itself, takes: "nothing" }
    const key = isTrashed ? null : uniqueKey(row.class_id, row.title, row.properties)
    const same = key === null ? undefined : (unique.get(key) ?? freeDayId(store, spaceId, key))
    if (same === undefined) return { id: newIdOf("objects", id), takes: "changes" }
    return { id: same, takes: row.class_id === classIds.tag ? "nothing" : "additions" }
  }
  const objects = new Map<string, Counterpart>()
  for await (const row of files.rows("objects")) {
    if (typeof row.id === "string") objects.set(row.id, find(row.id, row))
  }
  return objects
}

const uuid = /[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}/gi

type FindId = (id: string) => string | undefined

/** Puts the new ids into everything but written text. */
const withNewIds = (value: unknown, idOf: FindId): unknown => {
  const renew = (text: string): string => idOf(text) ?? text.replace(uuid, id => idOf(id) ?? id)
  if (typeof value === "string") return renew(value)
  if (Array.isArray(value)) return value.map(item => withNewIds(item, idOf))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      renew(key),
      key === "text" ? item : withNewIds(item, idOf),
    ]),
  )
}

/** In that note, or in another one that nobody has thrown away. */
const isInUse = (store: ReadStore, block: Row | undefined, objectId: unknown): block is Row =>
  isRowThere(block) &&
  (block.object_id === objectId || isObjectLive(store.readRow("objects", String(block.object_id))))

/** A note that was only begun has such a line, here or in the package. */
export const isBlank = ({ kind, content }: Readonly<Record<string, unknown>>): boolean =>
  (kind ?? "text") === "text" && (content ?? "[]") === "[]"

const isNoteBlank = ({ db }: ReadStore, objectId: string): boolean =>
  db
    .prepare<[string], Row>(
      "SELECT kind, content FROM blocks WHERE object_id = ? AND deleted_at IS NULL",
    )
    .all(objectId)
    .every(isBlank)

export const planLibrary = async (store: ReadStore, spaceId: string, files: LibraryFiles) => {
  const objects = await findCounterparts(store, spaceId, files)
  /** Blocks that are here themselves, or will be, and objects that were merged into others. */
  const others = new Map<string, string>()
  /** Far more than all others: their ids are computed whenever they are needed. */
  const blocks = new Set<string>()
  const newIdOf = createNewIds(store, spaceId, files)
  const idOf: FindId = id =>
    objects.get(id)?.id ??
    others.get(id) ??
    (blocks.has(id) ? importedId(spaceId, "library", id) : undefined)

  const home = store.readRow("spaces", spaceId)?.home_object_id
  const { homeObjectId } = files
  let isHomeImported = false
  let isHomeWritten = false
  /** The types of the files that blocks name. */
  const mimes = new Map<string, string>()
  for await (const { id, object_id: objectId, kind, content, props } of files.rows("blocks")) {
    if (typeof id !== "string" || typeof objectId !== "string") continue
    const known = store.readRow("blocks", id)
    const isHere = files.keepsIds
      ? newIdOf("blocks", id) === id
      : known?.space_id === spaceId && isInUse(store, known, idOf(objectId))
    if (isHere) others.set(id, id)
    else blocks.add(id)
    if (objectId === homeObjectId) {
      isHomeImported ||= store.readRow("blocks", idOf(id)!)?.object_id === home
      isHomeWritten ||= !isBlank({ kind, content: JSON.stringify(content) })
    }
    if (!isRecord(props)) continue
    const { assetId, mime } = props
    if (typeof assetId === "string" && typeof mime === "string") mimes.set(assetId, mime)
  }
  if (typeof home === "string" && homeObjectId && objects.get(homeObjectId)?.takes !== "nothing") {
    if (isHomeImported) objects.set(homeObjectId, { id: home, takes: "nothing" })
    else if (!isHomeWritten || isNoteBlank(store, home)) {
      objects.set(homeObjectId, { id: home, takes: "additions" })
    }
  }
  // What was merged is found where it went.
  for await (const { id, target_id: target } of files.rows("object_redirects")) {
    const found = idOf(String(target))
    if (typeof id === "string" && found !== undefined && !idOf(id)) others.set(id, found)
  }
  return { store, spaceId, files, objects, idOf, mimes, isJson: createJsonTest(store) }
}

type LibraryPlan = Awaited<ReturnType<typeof planLibrary>>

/** Held to the same rules as a device's upload; null for a row that breaks them. */
const opOf = (
  { spaceId, idOf, isJson }: LibraryPlan,
  table: Exclude<keyof typeof packageTables, "object_redirects">,
  id: string,
  row: Json,
): RowOp | null => {
  const { json = [] }: PackageTable = packageTables[table]
  const data: Record<string, unknown> = {}
  for (const column of syncedTables[table].writable) {
    const value = row[column] ?? undefined
    const isJsonValue = value !== undefined && json.includes(column)
    data[column] = isJsonValue ? JSON.stringify(withNewIds(value, idOf)) : value
  }
  const op = checkRowOp({ op: "PUT", table, id, data: { ...data, space_id: spaceId } }, 0, isJson)
  return typeof op === "string" ? null : op
}

const timesOf = (row: Json): Values =>
  Object.fromEntries(
    ["created_at", "updated_at"].flatMap(column => {
      const time = typeof row[column] === "string" ? Date.parse(row[column]) : NaN
      return Number.isNaN(time) ? [] : [[column, new Date(time).toISOString()]]
    }),
  )

const broughtAt = perStore(({ db }: ReadStore) =>
  db.prepare<[string], string>("SELECT changed_at FROM imported_rows WHERE row_id = ?").pluck(),
)

/**
 * Nobody has changed it since an import did, and the package has a later state. A package that was made
 * later may still have an earlier one: devices that were offline know nothing of each other.
 */
const isOutdated = (
  { store, files }: LibraryPlan,
  { id }: Row,
  row: Json,
  importedAt: unknown,
): boolean => {
  if (textWriterOf(store, id) !== importClient) return false
  const here = broughtAt(store).get(id)
  const { updated_at: changedAt = files.exportedAt } = timesOf(row)
  return here === undefined ? files.exportedAt > String(importedAt) : String(changedAt) > here
}

export async function* objectsToWrite(plan: LibraryPlan): AsyncGenerator<LibraryObject> {
  const { store, files, objects } = plan
  for await (const row of files.rows("objects")) {
    const { id, takes } = objects.get(String(row.id)) ?? { takes: "nothing" }
    if (id === undefined || takes === "nothing") continue
    const here = store.readRow("objects", id)
    if (takes === "changes" && isObjectThere(here)) {
      const job = store.readRow("import_jobs", String(here.import_job_id))
      if (!isOutdated(plan, here, row, job?.created_at)) continue
    }
    const op = opOf(plan, "objects", id, row)
    if (op) yield { op, times: timesOf(row), takes, version: here?.version }
  }
}

/**
 * What is written of a line, by where it is here. A text that isn't outdated here stays:
 *
 * | here                           | of a note that is new here | of one that was here |
 * | ------------------------------ | -------------------------- | -------------------- |
 * | nowhere                        | all                        | all                  |
 * | deleted                        | all                        | nothing              |
 * | in the trash with another note | its place and its text     | its text             |
 * | in use                         | its text                   | its text             |
 */
export async function* linesToWrite(
  plan: LibraryPlan,
  newNotes: ReadonlySet<string>,
): AsyncGenerator<LibraryLine> {
  const { store, files, objects, idOf } = plan
  let last: Json = {}
  for await (const row of topDown(files.rows("blocks"))) {
    const isBelow = ["object_id", "part", "parent_id"].every(name => last[name] === row[name])
    const above = isBelow ? (idOf(String(last.id)) ?? null) : null
    last = row
    const id = idOf(String(row.id))
    const note = objects.get(String(row.object_id))
    if (id === undefined || !note) continue
    const here = store.readRow("blocks", id)
    const isNoteNew = newNotes.has(note.id)
    const isPlaced = !here || (isNoteNew && !isInUse(store, here, note.id))
    const keepsText = isRowThere(here) && !isOutdated(plan, here, row, here.updated_at)
    if (!isPlaced && (keepsText || isSet(here.deleted_at))) continue
    const parent = typeof row.parent_id === "string" ? idOf(row.parent_id) : null
    const op = opOf(plan, "blocks", id, { ...row, object_id: note.id, parent_id: parent })
    if (!op) continue
    const text = pickColumns(keepsText ? here : op.values, textColumns)
    if (!isPlaced && textColumns.every(name => sameStored(here[name], text[name]))) continue
    const values = { ...op.values, ...text }
    const isOwnNote = isNoteNew || note.takes === "changes" || note.id === row.object_id
    const place = { isPlaced, joins: !isOwnNote, above }
    yield { op: { ...op, values }, times: timesOf(row), version: here?.version, ...place }
  }
}

const unsentColumns = new Map<unknown, readonly string[]>([
  ["objects", ["title", "class_id", "properties"]],
  ["blocks", textColumns],
])

/** Of an update: its columns, of which some hold JSON as text. */
const withNewIdsInside = (
  { idOf, isJson }: Pick<LibraryPlan, "idOf" | "isJson">,
  data: Json,
  names: readonly string[],
): Json =>
  Object.fromEntries(
    names.flatMap(name => {
      const value = data[name]
      if (value === undefined) return []
      const holdsJson = typeof value === "string" && name !== "title" && isJson(value)
      return [[name, holdsJson ? JSON.stringify(withNewIds(JSON.parse(value), idOf)) : value]]
    }),
  )

/**
 * A device that saved its notes still had these changes to send. They come only once: what somebody has
 * written here in their place stands, and else it would be all that is left.
 */
export async function* unsentToWrite(plan: LibraryPlan): AsyncGenerator<UnsentChange> {
  const { store, spaceId, files, objects, idOf, isJson } = plan
  const isOwn = (id: string) => {
    const { id: here, takes } = objects.get(id) ?? {}
    return here === id || takes === "changes"
  }
  for await (const { type, id, data } of files.rows("unsent")) {
    const columns = unsentColumns.get(type)
    if (!columns || typeof id !== "string" || !isRecord(data) || !isRecord(data.__before)) continue
    const here = type === "blocks" || isOwn(id) ? idOf(id) : undefined
    if (here === undefined || store.readRow(type as SyncedTable, here)?.space_id !== spaceId)
      continue
    const mark = importedId(spaceId, `unsent ${files.exportedAt}`, here)
    if (broughtAt(store).get(mark) !== undefined) continue
    // Anybody can have made the package: it must know what it changes, and its versions prove nothing.
    const { __before: before } = data
    const names = columns.filter(name => before[name] !== undefined)
    const change = {
      ...withNewIdsInside(plan, data, names),
      __before: withNewIdsInside(plan, before, names),
    }
    const op = checkRowOp({ op: "PATCH", table: type, id: here, data: change }, 0, isJson)
    if (typeof op !== "string") yield { op, mark }
  }
}

/** What there is one of by these columns. */
const plainTables = [
  ["object_classes", ["class_id"]],
  ["space_settings", ["key", "item"]],
  ["task_log", ["task_id", "day", "at"]],
] as const

/**
 * Classes, settings and the like that this library has are left as they are. A class that an import has
 * brought gets what a later state of it has besides: the values of new properties would show nowhere.
 */
export async function* plainRowsToWrite(plan: LibraryPlan): AsyncGenerator<LibraryChange> {
  const { store, spaceId, files, idOf } = plan
  for (const [table, names] of plainTables) {
    const find = store.db
      .prepare<string[], string>(
        `SELECT id FROM ${table} WHERE space_id = ? AND deleted_at IS NULL
         ${names.map(name => `AND coalesce(${name}, '') = ?`).join(" ")}`,
      )
      .pluck()
    for await (const row of files.rows(table)) {
      const renamed: Json = {
        ...row,
        ...("task_id" in row && { task_id: idOf(String(row.task_id)) }),
        ...("item" in row && { item: withNewIds(row.item, idOf) }),
      }
      const values = names.map(name => String(renamed[name] ?? ""))
      const times = timesOf(row)
      const here = find.get(spaceId, ...values)
      const brought = here && broughtAt(store).get(here)
      const isLater = Boolean(brought) && String(times.updated_at ?? "") > String(brought)
      if (here !== undefined && !isLater) continue
      const op = opOf(plan, table, here ?? importedId(spaceId, table, ...values), renamed)
      if (!op) continue
      const known = here === undefined ? undefined : store.readRow(table, here)?.definition
      yield { op: known ? withDefinition(op, String(known)) : op, times }
    }
  }
}

/** What is said here stands. */
const withDefinition = (op: RowOp, here: string): RowOp => {
  const [added, known] = [op.values.definition, here].map(text => parseJsonText(String(text)))
  const definition = JSON.stringify(mergeValue(undefined, added, known))
  return { ...op, values: { ...op.values, definition } }
}
