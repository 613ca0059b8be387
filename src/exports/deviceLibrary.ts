/**
 * Packs all notes that are on this device into one file, which can be read and imported again.
 * Works without a server and without an open workspace.
 */
import { localAssetIds, readLocalAsset, sha256Hex } from "#data/assets/assetFiles.ts"
import { readWholeBodies } from "#data/bodies/bodyStream.ts"
import { uploadQueueTable } from "#data/schema/transactionMarks.ts"
import { readBlockRows } from "#data/store/rowReads.ts"
import { syncDatabase } from "#data/sync/syncDatabase.ts"
import { imageMimeOf } from "#exchange/imageType.ts"
import {
  endingsByName,
  entryOf,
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
import { createNoteWriter, type LibraryNote, noteFileTime } from "#exchange/library/libraryNotes.ts"
import { type ClassRow, typesFromRows } from "#exchange/library/typesFromRows.ts"
import { receivedTx } from "#exchange/returnedRows.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { loadZip } from "#shared/lib/zipLibrary.ts"

export interface DeviceLibrary {
  readonly file: Blob
  /** The number of notes whose whole text is in the file. */
  readonly notes: number
  /** The number of notes whose text is missing, or only partly on this device. */
  readonly withoutText: number
  /** The number of files that are neither in the package nor on the server. */
  readonly withoutFiles: number
}

type Row = Readonly<Record<string, unknown>>

const noteOrder = "ORDER BY objects.created_at, objects.id"

/**
 * Only the server stores when a line was changed. Lines that it doesn't have yet get the time of
 * their note.
 */
const lineChangedAt = `iif(blocks.id IN (
    SELECT data ->> 'id' FROM ${uploadQueueTable} WHERE data ->> 'type' = 'blocks'
  ), objects.updated_at, blocks.updated_at) AS updated_at`

const readTable = (table: string, { columns, objectBy }: PackageTable): Promise<Row[]> => {
  const names = columns
    .map(name => (table === "blocks" && name === "updated_at" ? lineChangedAt : `${table}.${name}`))
    .join(", ")
  const notes = objectBy === "object_id" ? "JOIN objects ON objects.id = object_id" : ""
  return syncDatabase.getAll<Row>(
    `SELECT ${names} FROM ${table} ${notes} ${objectBy ? noteOrder : ""}`,
  )
}

/** The value of a damaged column: its text as it is stored, or null where that can't be used. */
const soundValue = (column: string, value: unknown): unknown => {
  if (typeof value !== "string" || parseJsonText(value) !== null) return value
  return column === "content" ? JSON.stringify(readStoredContent(value)) : null
}

/**
 * Leaves out the damaged columns of a row, so that the rest of it and all other rows are exported.
 */
const lineOf = (row: Row, json: readonly string[]): string => {
  try {
    return `${JSON.stringify(entryOf(row, json))}\n`
  } catch {
    const sound = Object.entries(row).map(([column, value]) => [
      column,
      json.includes(column) ? soundValue(column, value) : value,
    ])
    return `${JSON.stringify(entryOf(Object.fromEntries(sound), json))}\n`
  }
}

/** Null for a damaged file, since an import would refuse the whole package because of it. */
const readWholeFile = async (id: string): Promise<Blob | null> => {
  try {
    const file = new Blob([await (await readLocalAsset(id)).arrayBuffer()])
    return (await sha256Hex(file)) === id ? file : null
  } catch (error) {
    console.error("[export] a file of this device", id, error)
    return null
  }
}

const readFileIds = async (): Promise<string[]> => {
  const rows = await syncDatabase.getAll<{ id: unknown }>(selectNeededFiles())
  return rows.map(({ id }) => id).filter(isAssetId)
}

type Change = Row & { readonly data: Row & { readonly __before: Row } }

/**
 * Edits that haven't been sent, with the values before them. An account that has the same notes
 * needs these values to take the edits over.
 */
const readUnsent = async (): Promise<string[]> => {
  const queued = await syncDatabase.getAll<{ data: string }>(
    `SELECT data FROM ${uploadQueueTable}
    WHERE data ->> 'op' = 'PATCH' AND data ->> 'type' IN ('objects', 'blocks')
      AND tx_id <> ${receivedTx} ORDER BY id`,
  )
  const changes = new Map<unknown, Change>()
  for (const { data: text } of queued) {
    const next: Change = JSON.parse(text)
    const first = changes.get(next.id) ?? next
    const { base_version, __before } = first.data
    const before = { ...next.data.__before, ...__before }
    const data = { ...first.data, ...next.data, base_version, __before: before }
    changes.set(next.id, { ...next, data })
  }
  return Array.from(changes.values(), change => `${JSON.stringify(change)}\n`)
}

const readNotes = async () => {
  const notes = await syncDatabase.getAll<LibraryNote & { properties: string }>(
    `SELECT id, title, class_id, deleted_at, created_at, updated_at, properties,
      iif(json_valid(properties), properties ->> 'layout', NULL) AS layout FROM objects ${noteOrder}`,
  )
  return new Map(notes.map(note => [note.id, note]))
}

/**
 * Without `findMissing` the package contains all files. With it, the package is for an account on
 * the server: the files were sent before, and `findMissing` returns which of them haven't arrived.
 */
export const packDeviceLibrary = async (
  findMissing?: (ids: readonly string[]) => Promise<readonly string[]>,
): Promise<DeviceLibrary> => {
  const { BlobReader, BlobWriter, TextReader, ZipWriter } = await loadZip()
  const zip = new ZipWriter(new BlobWriter("application/zip"))
  const files = new Map<string, string>()
  const named = endingsByName(await syncDatabase.getAll<NamedFile>(selectNamedFiles))
  for (const id of findMissing ? [] : await localAssetIds().catch(() => [])) {
    const file = await readWholeFile(id)
    if (!file) continue
    const name = id + (named.get(id) || (pictureEndings[(await imageMimeOf(file)) ?? ""] ?? ""))
    await zip.add(`notes/assets/${name}`, new BlobReader(file), { level: 0 })
    files.set(id, name)
  }
  const objects = await readNotes()
  const home = await syncDatabase.getOptional<{ id: string | null }>(
    "SELECT home_object_id AS id FROM spaces ORDER BY created_at LIMIT 1",
  )
  const fileIds = await readFileIds()
  const lacking = findMissing ? await findMissing(fileIds) : fileIds.filter(id => !files.has(id))
  const manifest: LibraryManifest = {
    format: packageFormat,
    version: packageVersion,
    exportedAt: new Date().toISOString(),
    homeObjectId: home?.id ?? null,
    ...(findMissing && { keepsIds: true }),
    counts: { objects: objects.size, assets: files.size, missingAssets: lacking.length },
  }
  await zip.add("manifest.json", new TextReader(JSON.stringify(manifest, null, 2)))
  for (const [table, rule] of Object.entries<PackageTable>(packageTables)) {
    const lines = (await readTable(table, rule)).map(row => lineOf(row, rule.json))
    await zip.add(`data/${table}.jsonl`, new BlobReader(new Blob(lines)))
  }

  await zip.add("data/unsent.jsonl", new BlobReader(new Blob(await readUnsent())))

  const blocks = await readBlockRows("true", [])
  const rowsOf = groupBy(blocks, row => row.object_id)
  const blocksById = new Map(blocks.map(row => [row.id, row]))
  const classes = await syncDatabase.getAll<ClassRow>(
    "SELECT class_id, definition FROM object_classes ORDER BY id",
  )
  const { names, write } = createNoteWriter({
    objects,
    files,
    types: typesFromRows(classes),
    propertiesOf: id => objects.get(id)?.properties,
    blockOf: id => blocksById.get(id),
  })
  const whole = await readWholeBodies()
  let notes = 0
  let withoutText = 0
  for (const [id, name] of names) {
    const note = objects.get(id)!
    const rows = rowsOf.get(id)
    const text = rows && new TextReader([...write(note, rows)].join(""))
    if (text) await zip.add(`notes/${name}.md`, text, { lastModDate: noteFileTime(note) })
    // Tags have no text.
    else if (note.class_id === classIds.tag) continue
    if (whole.has(id)) notes++
    else withoutText++
  }
  return {
    file: await zip.close(),
    notes,
    withoutText,
    withoutFiles: lacking.length,
  }
}
