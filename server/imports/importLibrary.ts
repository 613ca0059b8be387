/** Takes a whole exported library into another one, or back into its own. */
import { createHash } from "node:crypto"
import { sniffImageMime } from "#exchange/imageType.ts"
import { fileSizeLimit } from "#exchange/serverTerms.ts"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import { sceneMime } from "#model/kinds/diagramScene.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { Row } from "../store/buckets.ts"
import { textColumns } from "../upload/blockOps.ts"
import {
  checkRowOp,
  createJsonTest,
  type JsonTest,
  type RowOp,
  type Values,
} from "../upload/checkRowOp.ts"
import { isRowThere, sameStored } from "../upload/uploadSession.ts"
import type { Ask } from "./importDesk.ts"
import { importedId } from "./importNames.ts"
import { collectRenamed, progressTeller } from "./importReport.ts"
import type { LibraryFiles } from "./libraryFiles.ts"
import { type LibraryIds, libraryIds, withNewIds } from "./libraryIds.ts"
import { type PackageFile, PackageRefused } from "./openPackage.ts"
import type { ReadStore } from "./readStore.ts"
import type { ImportTask } from "./runImport.ts"
import type { LibraryBlock, LibraryRow } from "./writeLibrary.ts"

type Json = Readonly<Record<string, unknown>>

export const libraryReport = async (library: LibraryFiles) => {
  const counts = { notes: 0, trashed: 0, blocks: 0, classes: 0, settings: false }
  for await (const { class_id: classId, deleted_at: deletedAt } of library.rows("objects")) {
    if (classId === classIds.tag) continue
    counts.notes++
    if (deletedAt) counts.trashed++
  }
  for await (const _ of library.rows("blocks")) counts.blocks++
  for await (const _ of library.rows("object_classes")) counts.classes++
  for await (const _ of library.rows("space_settings")) counts.settings = true
  return { ...counts, assets: library.assets.size }
}

const mimeOf = (bytes: Buffer, known: string | undefined): string => {
  const start = bytes.subarray(0, 200).toString("latin1").trimStart()
  if (known !== undefined) return known
  const isScene = start.startsWith("{") && start.includes("excalidraw")
  return sniffImageMime(bytes) ?? (isScene ? sceneMime : "application/octet-stream")
}

const storeAsset = async (
  ask: Ask,
  id: string,
  file: PackageFile,
  mime: string | undefined,
): Promise<void> => {
  if (file.size > fileSizeLimit || file.size === 0 || (await ask("hasAsset", id))) return
  const bytes = await file.read()
  if (createHash("sha256").update(bytes).digest("hex") !== id) {
    throw new PackageRefused("corrupt_package")
  }
  await ask("storeAsset", { id, mime: mimeOf(bytes, mime), bytes })
}

const jsonColumns = new Set(["properties", "content", "props", "definition", "value"])

interface Library {
  readonly store: ReadStore
  readonly spaceId: string
  readonly files: LibraryFiles
  readonly known: LibraryIds
  readonly isJson: JsonTest
}

/** Held to the same rules as a device's upload; null for a row that breaks them. */
const opOf = (
  { spaceId, known: { ids }, isJson }: Library,
  table: SyncedTable,
  id: string,
  row: Json,
  columns: readonly string[],
): RowOp | null => {
  const data: Record<string, unknown> = { space_id: spaceId }
  for (const column of columns) {
    const value = row[column]
    if (value === undefined || value === null) continue
    data[column] = jsonColumns.has(column) ? JSON.stringify(withNewIds(value, ids)) : value
  }
  const op = checkRowOp({ op: "PUT", table, id, data }, 0, isJson)
  return typeof op === "string" ? null : op
}

const timesOf = (row: Json): Values =>
  Object.fromEntries(
    ["created_at", "updated_at"].flatMap(column => {
      const time = typeof row[column] === "string" ? Date.parse(row[column]) : NaN
      return Number.isNaN(time) ? [] : [[column, new Date(time).toISOString()]]
    }),
  )

/** The server writes each batch in one go, and answers nobody meanwhile. */
const mostCharacters = 4 * 1024 ** 2

const lengthOf = ({ values }: RowOp): number =>
  Object.values(values).reduce<number>((sum, value) => sum + String(value).length, 0)

async function* inBatches<T>(
  items: AsyncIterable<T>,
  most: number,
  opIn: (item: T) => RowOp,
): AsyncGenerator<T[]> {
  let batch: T[] = []
  let length = 0
  for await (const item of items) {
    batch.push(item)
    length += lengthOf(opIn(item))
    if (batch.length < most && length < mostCharacters) continue
    yield batch
    batch = []
    length = 0
  }
  if (batch.length > 0) yield batch
}

const plainTables = [
  ["object_classes", ["class_id", "definition"], ["class_id"]],
  ["space_settings", ["key", "item", "value"], ["key", "item"]],
  ["task_log", ["task_id", "day", "action", "at"], ["task_id", "day", "at"]],
] as const

/** Classes and settings that this library has are left as they are. */
async function* plainRows(library: Library): AsyncGenerator<RowOp> {
  const { store, spaceId, files, known } = library
  for (const [table, columns, names] of plainTables) {
    const find = store.db.prepare(
      `SELECT 1 FROM ${table} WHERE space_id = ? AND deleted_at IS NULL
       ${names.map(name => `AND coalesce(${name}, '') = ?`).join(" ")}`,
    )
    for await (const row of files.rows(table)) {
      const renamed: Json = {
        ...row,
        ...("task_id" in row && { task_id: known.ids.get(String(row.task_id)) }),
        ...("item" in row && { item: withNewIds(row.item, known.ids) }),
      }
      const values = names.map(name => String(renamed[name] ?? ""))
      if (find.get(spaceId, ...values)) continue
      const op = opOf(library, table, importedId(spaceId, table, ...values), renamed, columns)
      if (op) yield op
    }
  }
}

const objectColumns = ["title", "class_id", "properties", "deleted_at"] as const

async function* newObjects(library: Library): AsyncGenerator<LibraryRow> {
  const { files, known } = library
  for await (const row of files.rows("objects")) {
    const id = known.ids.get(String(row.id))
    if (id === undefined || known.present.has(id)) continue
    const op = opOf(library, "objects", id, row, objectColumns)
    if (op) yield { op, times: timesOf(row) }
  }
}

const placeOf = ({ part, sort_key: key }: Json): string => `${part} ${key}`

/** Parents first; what hangs under nothing, or under itself, comes to the top. */
const topDown = (blocks: readonly Json[]): Json[] => {
  const byParent = new Map<unknown, Json[]>()
  const own = new Set(blocks.map(({ id }) => id))
  for (const block of blocks.toSorted((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1))) {
    const parent = own.has(block.parent_id) ? block.parent_id : null
    const siblings = byParent.get(parent)
    if (siblings) siblings.push(block)
    else byParent.set(parent, [block])
  }
  const ordered: Json[] = []
  const add = (parent: unknown) => {
    for (const block of byParent.get(parent) ?? []) ordered.push(block)
    byParent.delete(parent)
  }
  add(null)
  for (let at = 0; at < ordered.length || byParent.size > 0; at++) {
    if (at < ordered.length) add(ordered[at]!.id)
    else {
      const [parent, [first, ...rest]] = [...byParent][0]! as [unknown, [Json, ...Json[]]]
      ordered.push({ ...first, parent_id: null })
      if (rest.length > 0) byParent.set(parent, rest)
      else byParent.delete(parent)
    }
  }
  return ordered
}

async function* byObject(rows: AsyncIterable<Json>): AsyncGenerator<Json> {
  let blocks: Json[] = []
  for await (const row of rows) {
    if (blocks.length > 0 && blocks[0]!.object_id !== row.object_id) {
      yield* topDown(blocks)
      blocks = []
    }
    blocks.push(row)
  }
  yield* topDown(blocks)
}

const saysSame = (row: Row, { values }: RowOp): boolean =>
  textColumns.every(column => sameStored(row[column], values[column]))

const blockColumns = ["sort_key", "part", "kind", "content", "props", "object_id", "parent_id"]

async function* newBlocks(
  library: Library,
  fresh: ReadonlySet<string>,
): AsyncGenerator<LibraryBlock> {
  const { store, spaceId, files, known } = library
  let above: Json = {}
  for await (const row of byObject(files.rows("blocks"))) {
    const isSibling = (["object_id", "part", "parent_id"] as const).every(
      column => above[column] === row[column],
    )
    const behind = isSibling ? known.ids.get(String(above.id)) : undefined
    above = row
    const [id, objectId] = [known.ids.get(String(row.id)), known.ids.get(String(row.object_id))]
    if (id === undefined || objectId === undefined) continue
    const here = fresh.has(objectId) ? undefined : store.readRow("blocks", id)
    // What was deleted here after an earlier import stays deleted.
    if (here && !(isRowThere(here) && files.exportedAt > String(here.updated_at))) continue
    const parent = typeof row.parent_id === "string" ? (known.ids.get(row.parent_id) ?? null) : null
    const place = { ...row, object_id: objectId, parent_id: parent }
    const op = opOf(library, "blocks", id, place, blockColumns)
    if (!op || (here && saysSame(here, op))) continue
    const isOwn = [row.object_id, importedId(spaceId, "library", String(row.object_id))].includes(
      objectId,
    )
    const joins = !isOwn && !fresh.has(objectId)
    yield { op, times: timesOf(row), objectId, ...(joins && { joinsBehind: behind ?? null }) }
  }
}

export const importLibrary = async (
  { store, spaceId, job }: ImportTask & { readonly store: ReadStore },
  files: LibraryFiles,
  ask: Ask,
) => {
  const tell = progressTeller(ask)
  const notesTotal = Number(job.report.notes) || 0
  const blocksTotal = Number(job.report.blocks) || 0
  const known = await libraryIds(store, spaceId, files)
  const library: Library = { store, spaceId, files, known, isJson: createJsonTest(store) }

  let assetsDone = 0
  await tell({ stage: "assets", assetsDone, assetsTotal: files.assets.size }, true)
  for (const [id, file] of files.assets) {
    await storeAsset(ask, id, file, known.mimes.get(id))
    await tell({ assetsDone: ++assetsDone })
  }

  const fresh = new Set<string>()
  let notesDone = 0
  await tell({ stage: "notes", assetsDone, notesDone, notesTotal }, true)
  for await (const objects of inBatches(newObjects(library), 100, ({ op }) => op)) {
    const batch = { objects, joinedHome: known.joinedHome, exportedAt: files.exportedAt }
    for (const id of await ask("writeLibraryObjects", batch)) fresh.add(id)
    notesDone += objects.length
    await tell({ notesDone: Math.min(notesDone, notesTotal) })
  }

  let blocksDone = 0
  await tell({ stage: "blocks", notesDone: notesTotal, blocksDone, blocksTotal }, true)
  for await (const blocks of inBatches(newBlocks(library, fresh), 200, ({ op }) => op)) {
    await ask("writeLibraryBlocks", blocks)
    blocksDone += blocks.length
    await tell({ blocksDone })
  }
  for await (const ops of inBatches(plainRows(library), 200, op => op)) {
    await ask("writePlainRows", ops)
  }
  await tell({ blocksDone: blocksTotal }, true)
  const { add, found } = collectRenamed(store, job.id, known.joinedHome)
  for await (const { id, title } of files.rows("objects")) {
    add(known.ids.get(String(id)) ?? "", String(title))
  }
  return found
}
