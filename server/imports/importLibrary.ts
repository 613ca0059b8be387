/** Takes a whole exported library into another one, or back into its own. */
import { createHash } from "node:crypto"
import { Readable } from "node:stream"
import { sniffImageMime } from "#data/assets/imageType.ts"
import type { SyncedTable } from "#data/schema/syncedTables.ts"
import { sceneMime } from "#model/kinds/diagramScene.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ImportProgress } from "#settings/import/importSources.ts"
import { assetsOf, maxAssetBytes } from "../assets/assetStore.ts"
import type { Store } from "../store/openStore.ts"
import { reachOf } from "../store/ownRows.ts"
import { checkRowOp, type RowOp } from "../upload/checkRowOp.ts"
import { applyObjectOp } from "../upload/objectOps.ts"
import { applyPlainOp } from "../upload/plainOps.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, type Upload } from "../upload/uploadSession.ts"
import { importedId } from "./importNames.ts"
import type { LibraryFiles } from "./libraryFiles.ts"
import { type LibraryIds, libraryIds, withNewIds } from "./libraryIds.ts"
import { type PackageFile, PackageRefused } from "./openPackage.ts"
import type { Renamed } from "./writeNotes.ts"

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

export interface LibraryTarget {
  readonly store: Store
  readonly userId: string
  readonly spaceId: string
  readonly jobId: string
  readonly tell: (progress: ImportProgress, isLast?: boolean) => void
}

const mimeOf = (bytes: Buffer, known: string | undefined): string => {
  const start = bytes.subarray(0, 200).toString("latin1").trimStart()
  if (known !== undefined) return known
  const isScene = start.startsWith("{") && start.includes("excalidraw")
  return sniffImageMime(bytes) ?? (isScene ? sceneMime : "application/octet-stream")
}

const storeAsset = async (
  { store, userId }: LibraryTarget,
  id: string,
  file: PackageFile,
  mime: string | undefined,
): Promise<void> => {
  const assets = assetsOf(store)
  if (file.size > maxAssetBytes || file.size === 0 || (await assets.has(userId, id))) return
  const bytes = await file.read()
  if (createHash("sha256").update(bytes).digest("hex") !== id) {
    throw new PackageRefused("corrupt_package")
  }
  assets.expect(userId, id, { size: bytes.length, mime: mimeOf(bytes, mime) })
  await assets.receive(userId, id, Readable.from([bytes]))
  await assets.complete(userId, id)
}

const startUpload = ({ store, userId }: LibraryTarget): Upload =>
  createUpload({
    store,
    clientId: "import",
    now: new Date().toISOString(),
    historyKind: "import",
    quiet: true,
    ...reachOf(store, userId),
  })

const isJson = (text: string): boolean => {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

const jsonColumns = new Set(["properties", "content", "props", "definition", "value"])

/** Held to the same rules as a device's upload; null for a row that breaks them. */
const opOf = (
  table: SyncedTable,
  id: string,
  row: Json,
  columns: readonly string[],
  { ids, spaceId }: { readonly ids: LibraryIds["ids"]; readonly spaceId: string },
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

const timesOf = (row: Json) =>
  Object.fromEntries(
    ["created_at", "updated_at"].flatMap(column => {
      const time = typeof row[column] === "string" ? Date.parse(row[column]) : NaN
      return Number.isNaN(time) ? [] : [[column, new Date(time).toISOString()]]
    }),
  )

async function* inBatches<T>(rows: AsyncIterable<T>, size: number): AsyncGenerator<T[]> {
  let batch: T[] = []
  for await (const row of rows) {
    batch.push(row)
    if (batch.length < size) continue
    yield batch
    batch = []
  }
  if (batch.length > 0) yield batch
}

/** Classes and settings that this library has are left as they are. */
const writePlain = async (
  target: LibraryTarget,
  { rows }: LibraryFiles,
  { ids }: LibraryIds,
): Promise<void> => {
  const { store, spaceId } = target
  const tables = [
    ["object_classes", ["class_id", "definition"], ["class_id"]],
    ["space_settings", ["key", "item", "value"], ["key", "item"]],
    ["task_log", ["task_id", "day", "action", "at"], ["task_id", "day", "at"]],
  ] as const
  for (const [table, columns, names] of tables) {
    const find = store.db.prepare(
      `SELECT 1 FROM ${table} WHERE space_id = ? AND deleted_at IS NULL
       ${names.map(name => `AND coalesce(${name}, '') = ?`).join(" ")}`,
    )
    for await (const batch of inBatches(rows(table), 500)) {
      store.transaction(() => {
        const upload = startUpload(target)
        for (const row of batch) {
          const renamed: Json = {
            ...row,
            ...("task_id" in row && { task_id: ids.get(String(row.task_id)) }),
            ...("item" in row && { item: withNewIds(row.item, ids) }),
          }
          const values = names.map(name => String(renamed[name] ?? ""))
          const op = opOf(table, importedId(spaceId, table, ...values), renamed, columns, {
            ids,
            spaceId,
          })
          if (op && !find.get(spaceId, ...values)) applyPlainOp(upload, op)
        }
        settleUpload(upload)
      })
    }
  }
}

const objectColumns = ["title", "class_id", "properties", "deleted_at"] as const

const takeHome = (upload: Upload, home: string, { values }: RowOp): void => {
  const { rows, now } = upload
  for (const block of rows.blocksBy("object_id", home)) {
    rows.write("blocks", { ...block, deleted_at: now })
  }
  const { title = null, properties = null } = values
  rows.write("objects", { ...rows.read("objects", home)!, title, properties })
  upload.titledBy.set(home, { index: upload.outcomes.length, isNew: false })
  upload.outcomes.push(applied)
}

/** Answers the objects that weren't here, and the titles that were taken. */
const writeObjects = async (
  target: LibraryTarget,
  library: LibraryFiles,
  { ids, present, blankHome }: LibraryIds,
  total: number,
) => {
  const { store, spaceId, jobId, tell } = target
  const fresh = new Set<string>()
  const renamed: Renamed[] = []
  let notesDone = 0
  for await (const batch of inBatches(library.rows("objects"), 200)) {
    store.transaction(() => {
      const upload = startUpload(target)
      const { rows, outcomes } = upload
      for (const row of batch) {
        const id = ids.get(String(row.id))
        const op =
          id === undefined || present.has(id)
            ? null
            : opOf("objects", id, row, objectColumns, { ids, spaceId })
        if (!op) continue
        if (op.id === blankHome) {
          takeHome(upload, op.id, op)
          fresh.add(op.id)
          continue
        }
        const outcome = applyObjectOp(upload, { ...op, index: outcomes.length })
        outcomes.push(outcome)
        if (outcome.status !== "applied") continue
        fresh.add(op.id)
        const written = rows.read("objects", op.id)!
        rows.write("objects", { ...written, ...timesOf(row), import_job_id: jobId })
      }
      settleUpload(upload)
      for (const [id, { index }] of upload.titledBy) {
        const to = outcomes[index]?.renamedTo
        const old = batch.find(row => ids.get(String(row.id)) === id)
        if (to !== undefined && old) renamed.push({ from: String(old.title), to })
      }
    })
    notesDone += batch.length
    tell({ notesDone: Math.min(notesDone, total) })
  }
  return { fresh, renamed }
}

/** Parents first; what hangs under nothing, or under itself, comes to the top. */
const topDown = (blocks: readonly Json[]): Json[] => {
  const byParent = new Map<unknown, Json[]>()
  const own = new Set(blocks.map(({ id }) => id))
  for (const block of blocks) {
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

const blockColumns = ["sort_key", "part", "kind", "content", "props"] as const

const writeBlocks = async (
  target: LibraryTarget,
  library: LibraryFiles,
  { ids }: LibraryIds,
  fresh: ReadonlySet<string>,
): Promise<void> => {
  const { store, spaceId, tell } = target
  let blocksDone = 0
  for await (const batch of inBatches(byObject(library.rows("blocks")), 600)) {
    store.transaction(() => {
      const upload = startUpload(target)
      const { rows } = upload
      for (const row of batch) {
        const [id, objectId] = [ids.get(String(row.id)), ids.get(String(row.object_id))]
        if (id === undefined || objectId === undefined || rows.isTaken("blocks", id)) continue
        // What was deleted here after an earlier import stays deleted.
        if (!fresh.has(objectId) && rows.read("blocks", id)) continue
        if (rows.read("objects", objectId)?.space_id !== spaceId) continue
        const parent = typeof row.parent_id === "string" ? (ids.get(row.parent_id) ?? null) : null
        const place = { ...row, object_id: objectId, parent_id: parent }
        const columns = [...blockColumns, "object_id", "parent_id"]
        const op = opOf("blocks", id, place, columns, { ids, spaceId })
        if (op) rows.write("blocks", { ...emptyRow("blocks", id), ...op.values, ...timesOf(row) })
      }
      settleUpload(upload)
    })
    blocksDone += batch.length
    tell({ blocksDone })
  }
}

export const importLibrary = async (
  target: LibraryTarget,
  library: LibraryFiles,
  totals: { readonly notes: number; readonly blocks: number },
): Promise<Renamed[]> => {
  const { store, spaceId, tell } = target
  const known = await libraryIds(store, spaceId, library)
  let assetsDone = 0
  tell({ stage: "assets", assetsDone, assetsTotal: library.assets.size }, true)
  for (const [id, file] of library.assets) {
    await storeAsset(target, id, file, known.mimes.get(id))
    tell({ assetsDone: ++assetsDone })
  }
  tell({ stage: "notes", assetsDone, notesDone: 0, notesTotal: totals.notes }, true)
  const { fresh, renamed } = await writeObjects(target, library, known, totals.notes)
  tell(
    { stage: "blocks", notesDone: totals.notes, blocksDone: 0, blocksTotal: totals.blocks },
    true,
  )
  await writeBlocks(target, library, known, fresh)
  await writePlain(target, library, known)
  tell({ blocksDone: totals.blocks }, true)
  return renamed
}
