import { createWriteStream } from "node:fs"
import { open } from "node:fs/promises"
import type { Readable } from "node:stream"
import { pipeline } from "node:stream/promises"
import Database from "better-sqlite3"
import { ZipFile } from "yazl"
import { sniffImageMime } from "#exchange/imageType.ts"
import {
  endingsByName,
  entryOf,
  type LibraryCounts,
  type LibraryManifest,
  type NamedFile,
  type PackageTable,
  packageFormat,
  packageTables,
  packageVersion,
  pictureEndings,
  selectNamedFiles,
  selectNeededFiles,
} from "#exchange/library/libraryFormat.ts"
import type { LibraryNote } from "#exchange/library/libraryNotes.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import type { StoredAsset } from "../assets/assetStore.ts"
import type { Row } from "../store/buckets.ts"
import { addNoteFiles } from "./noteFiles.ts"
import { addMadeFile, inChunks, type Library } from "./packageContent.ts"

/** The rows as lines of JSON. Each is only read when it has come. */
function* toLines(groups: Iterable<Iterable<Row>>, json: readonly string[]): Generator<string> {
  for (const rows of groups) for (const row of rows) yield `${JSON.stringify(entryOf(row, json))}\n`
}

/** In bytes. Longer titles are read when they are asked for. */
const longTitle = 1000

const readObjects = (db: Database.Database, spaceId: string): Library["objects"] => {
  const title = db.prepare<[string], string>("SELECT title FROM objects WHERE id = ?").pluck()
  const rows = db.prepare<[string], Omit<LibraryNote, "title"> & { title: string | null }>(
    `SELECT id, class_id, deleted_at, created_at, updated_at,
       iif(octet_length(title) > ${longTitle}, NULL, title) AS title,
       CASE WHEN json_valid(properties) THEN properties ->> 'layout' END AS layout
     FROM objects WHERE space_id = ? AND purged_at IS NULL ORDER BY created_at, id`,
  )
  const objects = new Map<string, LibraryNote>()
  for (const { title: short, ...object } of rows.all(spaceId)) {
    const { id } = object
    objects.set(
      id,
      short === null
        ? {
            ...object,
            get title() {
              return title.get(id)!
            },
          }
        : { ...object, title: short },
    )
  }
  return objects
}

/** Opens the database in its present state. Later writes don't show. */
const openSnapshot = (file: string): Database.Database => {
  const db = new Database(file, { readonly: true })
  db.exec("BEGIN")
  // SQLite fixes the state at the first read and not at BEGIN.
  db.prepare("SELECT 1 FROM meta").get()
  return db
}

const addTable = (
  zip: ZipFile,
  { db, spaceId, objects }: Library,
  table: string,
  { columns, json, objectBy }: PackageTable,
): void => {
  const isThere = objectBy === "id" ? "true" : "deleted_at IS NULL"
  const rows = db.prepare<[string], Row>(
    `SELECT ${columns.join(", ")} FROM ${table} WHERE ${objectBy ?? "space_id"} = ? AND ${isThere}`,
  )
  function* groups() {
    for (const id of objectBy ? objects.keys() : [spaceId]) yield rows.iterate(id)
  }
  addMadeFile(zip, `data/${table}.jsonl`, () => inChunks(toLines(groups(), json)))
}

/**
 * The file ending for an image by its first bytes. The stored type is missing for files that a device has
 * uploaded again after a loss.
 */
const sniffedEnding = async (path: string): Promise<string> => {
  const file = await open(path)
  try {
    const { buffer } = await file.read({ buffer: Buffer.alloc(16) })
    return pictureEndings[sniffImageMime(buffer) ?? ""] ?? ""
  } finally {
    await file.close()
  }
}

const addAssets = async (
  zip: ZipFile,
  db: Database.Database,
  { assets, spaceId }: LibraryPackage,
): Promise<Library["files"]> => {
  const files = new Map<string, string>()
  const ofSpace = "object_id IN (SELECT id FROM objects WHERE space_id = ?) AND deleted_at IS NULL"
  const named = endingsByName(
    db.prepare<[string], NamedFile>(`${selectNamedFiles} AND ${ofSpace}`).all(spaceId),
  )
  for (const { id, path, mime } of assets) {
    const name = id + (pictureEndings[mime] ?? (named.get(id) || (await sniffedEnding(path))))
    zip.addFile(path, `notes/assets/${name}`, { compress: false })
    files.set(id, name)
  }
  return files
}

const countMissing = ({ db, spaceId, files }: Library): number =>
  db
    .prepare<[string, string], string | null>(
      selectNeededFiles(
        `blocks WHERE deleted_at IS NULL AND object_id IN (
          SELECT id FROM objects WHERE space_id = ? AND purged_at IS NULL)`,
        "objects WHERE space_id = ? AND purged_at IS NULL",
      ),
    )
    .pluck()
    .all(spaceId, spaceId)
    .filter(id => isAssetId(id) && !files.has(id)).length

/** The task of the export's thread, as plain data. */
export interface LibraryPackage {
  /** The path of the new package. */
  readonly path: string
  readonly databaseFile: string
  readonly spaceId: string
  readonly assets: readonly StoredAsset[]
}

/** Writes an account's library to a file and returns the numbers of its objects and files. */
export const writeLibraryPackage = async (library: LibraryPackage): Promise<LibraryCounts> => {
  const { path, spaceId } = library
  const db = openSnapshot(library.databaseFile)
  const zip = new ZipFile()
  const output = zip.outputStream as Readable
  zip.on("error", error => output.destroy(error))
  const written = pipeline(output, createWriteStream(path, { flush: true, mode: 0o600 }))
  // If something fails before it is awaited, its own rejection must not end the server.
  written.catch(() => {})
  try {
    const files = await addAssets(zip, db, library)
    const content: Library = { db, spaceId, objects: readObjects(db, spaceId), files }
    const home = db
      .prepare<[string], string | null>("SELECT home_object_id FROM spaces WHERE id = ?")
      .pluck()
      .get(spaceId)
    const counts: LibraryCounts = {
      objects: content.objects.size,
      assets: files.size,
      missingAssets: countMissing(content),
    }
    const manifest: LibraryManifest = {
      format: packageFormat,
      version: packageVersion,
      exportedAt: new Date().toISOString(),
      homeObjectId: home ?? null,
      counts,
    }
    zip.addBuffer(Buffer.from(JSON.stringify(manifest, null, 2)), "manifest.json")
    for (const [table, rule] of Object.entries(packageTables)) {
      addTable(zip, content, table, rule)
    }
    addNoteFiles(zip, content)
    zip.end()
    await written
    return counts
  } finally {
    output.destroy()
    db.close()
  }
}
