/**
 * Decides which rows of an exported library are written. Some can be here already, from an earlier import
 * or because the package comes from this very library.
 */

import { dailyNoteIdIn, importedId, ownIdIn } from "#exchange/deterministicIds.ts"
import { packageTables } from "#exchange/library/libraryFormat.ts"
import { headColumns, recordOf, sameStored, textColumns } from "#exchange/mergeRow.ts"
import { writableColumns } from "#exchange/syncedTables.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { mergeValue } from "#shared/lib/sameValue.ts"
import { importClient, textWriterOf } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { perStore } from "../store/openStore.ts"
import { freeIdIn, mayWriteInSpace } from "../store/ownRows.ts"
import { checkRowOp, type RowOp, readRowJson, type Values } from "../upload/checkRowOp.ts"
import { nameTooLong } from "../upload/longNames.ts"
import { isRowTooLong } from "../upload/refusedChanges.ts"
import {
  isObjectLive,
  isObjectThere,
  isRowThere,
  isSet,
  pickColumns,
} from "../upload/uploadSession.ts"
import { type LibraryFiles, sortBlocksTopDown } from "./libraryFiles.ts"
import { type FindId, withNewIds } from "./newIds.ts"
import type { ReadStore } from "./readStore.ts"

type Json = Readonly<Record<string, unknown>>

export interface LibraryChange {
  readonly op: RowOp
  /** When the row was created and changed in the exported library. */
  readonly times: Values
}

/** A row of the package that has to be written. */
export interface LibraryRow extends LibraryChange {
  /** The version of the existing row when the import was planned. A row that has changed since stays. */
  readonly version: Row[string] | undefined
}

export interface LibraryObject extends LibraryRow {
  /** What is written if the object exists: its missing values, or all changes. */
  readonly takes: "additions" | "changes"
}

export interface LibraryLine extends LibraryRow {
  /** Whether the line gets a place in its note. Otherwise it has one, and only its text is written. */
  readonly isPlaced: boolean
  /** Whether its note already existed, perhaps with other lines. */
  readonly joins: boolean
  /** The id of the line before it under the same parent. */
  readonly above: string | null
}

export interface UnsentChange {
  readonly op: RowOp
  /** The id by which this change is remembered, so that it is applied only once. */
  readonly mark: string
}

/** The object that stands here for one of the package. It may not exist yet. */
interface Counterpart {
  readonly id: string
  /** What is written if the object exists. */
  readonly takes: "nothing" | LibraryObject["takes"]
}

/** The key of objects that exist only once in a library: tags, and the notes of a day or period. */
const uniqueKey = (classId: unknown, title: unknown, properties: unknown): string | null => {
  if (classId === classIds.tag) return `# ${titleKey(String(title))}`
  const key = datedKeys.get(String(classId))
  const date = key && isRecord(properties) ? properties[key] : null
  return typeof date === "string" ? `${key} ${date}` : null
}

/** The existing unique objects by their keys. If there are several, the oldest counts, as in the journal. */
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

/** If the package comes from this very library: the same object, or the one into which it was merged. */
const findItself = (store: ReadStore, spaceId: string, id: string, isTrashed: boolean) => {
  const row = store.readRow("objects", redirectTarget({ read: store.readRow }, id) ?? id)
  const isHere = isTrashed ? isObjectThere(row) : isObjectLive(row)
  return isHere && row?.space_id === spaceId ? row.id : undefined
}

/** The id that devices give to a day's note. With it, a device that is offline makes no second note. */
const freeDayId = (store: ReadStore, spaceId: string, key: string): string | undefined => {
  const [, date] = /^date (.+)/.exec(key) ?? []
  const id = date === undefined ? undefined : dailyNoteIdIn(spaceId, date)
  const isFree = id !== undefined && !store.readRow("objects", id)
  return isFree && mayWriteInSpace(store, spaceId, "objects", id) ? id : undefined
}

/**
 * Returns a function that gives new ids to imported rows. Notes from a lost account keep their ids, since
 * links name them, unless the id is somebody else's or an earlier import has given the row a new one.
 */
const createNewIds =
  (store: ReadStore, spaceId: string, { keepsIds }: LibraryFiles) =>
  (table: "objects" | "blocks", id: string): string => {
    const imported = freeIdIn(store, spaceId, table, ownIdIn(spaceId, id))
    if (!keepsIds || store.readRow(table, imported)) return imported
    return freeIdIn(store, spaceId, table, id)
  }

/**
 * Finds the object that stands here for each one of the package, and decides what is written. The first
 * matching line counts:
 *
 * | here                                            | written            |
 * | ----------------------------------------------- | ------------------ |
 * | the same object, or one that it was merged into | nothing            |
 * | a tag of that name                              | nothing            |
 * | a note of that day or period                    | its missing values |
 * | the home note, if one of both is empty          | its missing values |
 * | the object of an earlier import                 | later changes      |
 * | nothing                                         | the whole object   |
 *
 * An existing object with an id that is kept comes from an earlier import of another device's package.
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

/** Whether the block is in this note, or in another one that isn't in the trash. */
const isInUse = (store: ReadStore, block: Row | undefined, objectId: unknown): block is Row =>
  isRowThere(block) &&
  (block.object_id === objectId || isObjectLive(store.readRow("objects", String(block.object_id))))

/** Whether a line is empty. A new note begins with such a line. */
export const isBlankLine = ({ kind, content }: Readonly<Record<string, unknown>>): boolean =>
  (kind ?? "text") === "text" && (content ?? "[]") === "[]"

export const isNoteBlank = ({ db }: Pick<ReadStore, "db">, objectId: string): boolean =>
  db
    .prepare<[string], Row>(
      "SELECT kind, content FROM blocks WHERE object_id = ? AND deleted_at IS NULL",
    )
    .all(objectId)
    .every(isBlankLine)

export const planLibrary = async (store: ReadStore, spaceId: string, files: LibraryFiles) => {
  const objects = await findCounterparts(store, spaceId, files)
  /** The ids of blocks that keep theirs or can't have the usual new one, and of objects that were merged. */
  const others = new Map<string, string>()
  /** All other blocks. Their new ids are computed when needed, since there can be very many. */
  const blocks = new Set<string>()
  const newIdOf = createNewIds(store, spaceId, files)
  const idOf: FindId = id =>
    objects.get(id)?.id ?? others.get(id) ?? (blocks.has(id) ? ownIdIn(spaceId, id) : undefined)

  const home = store.readRow("spaces", spaceId)?.home_object_id
  const { homeObjectId } = files
  let isHomeImported = false
  let isHomeWritten = false
  /** The file types that blocks name, by the ids of the files. */
  const mimes = new Map<string, string>()
  for await (const { id, object_id: objectId, kind, content, props } of files.rows("blocks")) {
    if (typeof id !== "string" || typeof objectId !== "string") continue
    const known = store.readRow("blocks", id)
    const isHere =
      !files.keepsIds && known?.space_id === spaceId && isInUse(store, known, idOf(objectId))
    const newId = isHere ? id : newIdOf("blocks", id)
    if (newId === ownIdIn(spaceId, id)) blocks.add(id)
    else others.set(id, newId)
    if (objectId === homeObjectId) {
      isHomeImported ||= store.readRow("blocks", idOf(id)!)?.object_id === home
      isHomeWritten ||= !isBlankLine({ kind, content: JSON.stringify(content) })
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
  // Links to a merged note lead to the one that it was merged into.
  for await (const { id, target_id: target } of files.rows("object_redirects")) {
    const found = idOf(String(target))
    if (typeof id === "string" && found !== undefined && !idOf(id)) others.set(id, found)
  }
  /** Names what is too large and stays out. */
  const tooLarge: string[] = []
  return { store, spaceId, files, objects, idOf, mimes, tooLarge }
}

type LibraryPlan = Awaited<ReturnType<typeof planLibrary>>

/** What the report calls a row: a note or type by its name, and a line by its note and first words. */
const labelOf = ({ store }: LibraryPlan, { id, values }: RowOp): string => {
  const { title, object_id: noteId, content, definition, key } = values
  if (definition) return String(recordOf(definition).name ?? "")
  if (!content) return String(title ?? key ?? "")
  const line = contentPlainText(readStoredContent(String(content)))
  const note = store.readRow("objects", String(noteId ?? store.readRow("blocks", id)?.object_id))
  return `${note?.title ?? ""}: ${line.slice(0, 100)}`
}

/** Checks a change like one from a device. Null if it breaks a rule, or is too large. */
const checked = (plan: LibraryPlan, change: object): RowOp | null => {
  const op = checkRowOp(change, 0)
  if (typeof op === "string") return null
  const { table, id, values, before } = op
  const isTooLarge =
    [values, before].some(isRowTooLong) ||
    nameTooLong(table, plan.store.readRow(table, id), values) !== null
  if (isTooLarge) plan.tooLarge.push(labelOf(plan, op))
  return isTooLarge ? null : op
}

/** A row of the package as an upload. */
const opOf = (
  plan: LibraryPlan,
  table: Exclude<keyof typeof packageTables, "object_redirects">,
  id: string,
  row: Json,
): RowOp | null => {
  const { spaceId, idOf } = plan
  const { json } = packageTables[table]
  const data: Record<string, unknown> = {}
  for (const column of writableColumns(table)) {
    const value = row[column] ?? undefined
    const isJsonValue = value !== undefined && json.includes(column)
    data[column] = isJsonValue ? JSON.stringify(withNewIds(value, idOf)) : value
  }
  return checked(plan, { op: "PUT", table, id, data: { ...data, space_id: spaceId } })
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
 * Whether the package has a later state of a row that nobody has edited since its import. The date of the
 * package doesn't tell, since a device that was offline can have made it.
 */
const isOutdated = (
  { store, files }: LibraryPlan,
  table: "objects" | "blocks",
  { id }: Row,
  row: Json,
  importedAt: unknown,
): boolean => {
  if (textWriterOf(store, table, id) !== importClient) return false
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
      if (!isOutdated(plan, "objects", here, row, job?.created_at)) continue
    }
    const op = opOf(plan, "objects", id, row)
    if (op) yield { op, times: timesOf(row), takes, version: here?.version }
  }
}

/**
 * Plans the lines of the library. The table says what is written of a line, by its state here. A text that
 * isn't outdated here stays.
 *
 * | the line here                     | in a new note  | in an existing note |
 * | --------------------------------- | -------------- | ------------------- |
 * | doesn't exist                     | the whole line | the whole line      |
 * | is deleted                        | the whole line | nothing             |
 * | is in the trash with another note | place and text | its text            |
 * | is in use                         | its text       | its text            |
 */
export async function* linesToWrite(
  plan: LibraryPlan,
  newNotes: ReadonlySet<string>,
): AsyncGenerator<LibraryLine> {
  const { store, files, objects, idOf } = plan
  let last: Json = {}
  for await (const row of sortBlocksTopDown(files.rows("blocks"))) {
    const isBelow = ["object_id", "part", "parent_id"].every(name => last[name] === row[name])
    const above = isBelow ? (idOf(String(last.id)) ?? null) : null
    last = row
    const id = idOf(String(row.id))
    const note = objects.get(String(row.object_id))
    if (id === undefined || !note) continue
    const here = store.readRow("blocks", id)
    const isNoteNew = newNotes.has(note.id)
    const isPlaced = !here || (isNoteNew && !isInUse(store, here, note.id))
    const keepsText = isRowThere(here) && !isOutdated(plan, "blocks", here, row, here.updated_at)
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

const unsentColumns = { objects: headColumns, blocks: textColumns }

/** Replaces ids in the values of an update. Some of them are JSON texts. */
const withNewIdsInside = (
  { idOf }: LibraryPlan,
  table: keyof typeof unsentColumns,
  data: Json,
  names: readonly string[],
): Json => {
  const { json } = packageTables[table]
  return Object.fromEntries(
    names.flatMap(name => {
      const value = data[name]
      if (value === undefined) return []
      const inside =
        json.includes(name) && typeof value === "string" ? readRowJson(value) : undefined
      return [[name, inside === undefined ? value : JSON.stringify(withNewIds(inside, idOf))]]
    }),
  )
}

/**
 * Plans the changes that a device hadn't uploaded when it made the package. Each is applied only once:
 * otherwise a second import could replace what somebody has written here since.
 */
export async function* unsentToWrite(plan: LibraryPlan): AsyncGenerator<UnsentChange> {
  const { store, spaceId, files, objects, idOf } = plan
  const isOwn = (id: string) => {
    const { id: here, takes } = objects.get(id) ?? {}
    return here === id || takes === "changes"
  }
  for await (const { type, id, data } of files.rows("unsent")) {
    if (type !== "objects" && type !== "blocks") continue
    if (typeof id !== "string" || !isRecord(data) || !isRecord(data.__before)) continue
    const here = type === "blocks" || isOwn(id) ? idOf(id) : undefined
    if (here === undefined || store.readRow(type, here)?.space_id !== spaceId) continue
    const mark = importedId(spaceId, `unsent ${files.exportedAt}`, here)
    if (broughtAt(store).get(mark) !== undefined) continue
    // Anybody can have made the package, so a change must name the old values. Versions are ignored.
    const { __before: before } = data
    const names = unsentColumns[type].filter(name => before[name] !== undefined)
    const change = {
      ...withNewIdsInside(plan, type, data, names),
      __before: withNewIdsInside(plan, type, before, names),
    }
    const op = checked(plan, { op: "PATCH", table: type, id: here, data: change })
    if (op) yield { op, mark }
  }
}

type PlainTable = Exclude<keyof typeof packageTables, "objects" | "blocks" | "object_redirects">

/** The columns by which a row of these tables is recognized. */
const plainTables: Readonly<Record<PlainTable, readonly string[]>> = {
  object_classes: ["class_id"],
  space_settings: ["key", "item"],
  task_log: ["task_id", "day", "at"],
}

/**
 * Plans the classes, settings and logs. Existing rows stay as they are, but a class from an earlier import
 * gets properties that were added since. Without them, their values in notes would be hidden.
 */
export async function* plainRowsToWrite(plan: LibraryPlan): AsyncGenerator<LibraryChange> {
  const { store, spaceId, files, idOf } = plan
  for (const [table, names] of Object.entries(plainTables) as [PlainTable, readonly string[]][]) {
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

/** Adds the missing parts to an existing class. */
const withDefinition = (op: RowOp, here: string): RowOp => {
  const [added, known] = [op.values.definition, here].map(text => parseJsonText(String(text)))
  const definition = JSON.stringify(mergeValue(undefined, added, known))
  return { ...op, values: { ...op.values, definition } }
}
