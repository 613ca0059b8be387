/**
 * The format of an exported library: one zip file with all that is needed to make the same library again,
 * and the notes as Markdown for people and other programs. An import reads the first four entries.
 *
 * - `manifest.json`: a `LibraryManifest`.
 * - `data/<table>.jsonl`: the rows of one table, one JSON record a line, with the columns of
 *   `packageTables`. JSON columns hold JSON, not text. Rows refer to each other by the library's ids; an
 *   import into another library gives each a new one. Objects in the trash have a `deleted_at`.
 * - `data/unsent.jsonl`: the changes that a device hadn't uploaded yet, if it made the package.
 * - `notes/assets/<id>`: the files. Blocks and covers name them by their id, the SHA-256 of their bytes.
 *   Since version 2 the name has an ending, by which other programs know the file's type.
 * - `notes/<title>.md`: the notes to read. Their pictures are those of `notes/assets`.
 *
 * Readers skip tables, columns and files that they don't know. A change that an older reader would
 * misunderstand needs a new `version`.
 */
import { jsonColumns, valueColumns, type WritableTable } from "../syncedTables.ts"

export const packageFormat = "plenk-os-export"
export const packageVersion = 2

export interface LibraryManifest {
  readonly format: typeof packageFormat
  readonly version: typeof packageVersion
  /** ISO text. */
  readonly exportedAt: string
  /** The library's home note. */
  readonly homeObjectId: string | null
  /**
   * The package comes from a device, whose account the server had lost. Its ids are kept when it is
   * imported into the owner's new account.
   */
  readonly keepsIds?: boolean
  readonly counts: LibraryCounts
}

export interface LibraryCounts {
  readonly objects: number
  readonly assets: number
  /** Files that notes refer to but the server doesn't have, or not yet. */
  readonly missingAssets: number
}

export interface PackageTable {
  readonly columns: readonly string[]
  /** The columns that hold JSON. */
  readonly json: readonly string[]
  /**
   * The column with the id of the row's object. The rows are sorted by object, in the order of `objects`.
   */
  readonly objectBy?: "id" | "object_id"
}

/** What users write in a table, between the columns that the server sets. */
const packed = (
  table: WritableTable,
  first: readonly string[],
  last: readonly string[],
): PackageTable => ({
  columns: [...first, ...valueColumns(table), ...last],
  json: jsonColumns(table),
})

const times = ["created_at", "updated_at"]

/** These belong to the user or to a device, and not to the notes. */
type UnpackedTable = "user_settings" | "user_guides" | "rejected_changes"

export const packageTables = {
  object_classes: packed("object_classes", [], ["updated_at"]),
  objects: { ...packed("objects", ["id"], times), objectBy: "id" },
  blocks: { ...packed("blocks", ["id"], times), objectBy: "object_id" },
  /** The notes that were merged into others. `id` is the id of the merged note. */
  object_redirects: packed("object_redirects", ["id"], ["created_at"]),
  task_log: packed("task_log", [], []),
  /** Views, favourites, default templates and layouts. */
  space_settings: packed("space_settings", [], []),
} as const satisfies Readonly<Record<Exclude<WritableTable, UnpackedTable>, PackageTable>>

/** A row as it stands in the package. `json` lists its columns that hold JSON. */
export const entryOf = (
  row: Readonly<Record<string, unknown>>,
  json: readonly string[],
): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(row)
      .filter(([, value]) => value !== null)
      .map(([column, value]) => [
        column,
        json.includes(column) ? JSON.parse(String(value)) : value,
      ]),
  )

/** The file endings of pictures, by which other programs know their type. */
export const pictureEndings: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/gif": ".gif",
  "image/webp": ".webp",
  "image/avif": ".avif",
  "image/svg+xml": ".svg",
}

export interface NamedFile {
  readonly id: string
  readonly name: string | null
}

/**
 * Selects the original names of uploaded files, of which only the ending matters for diagrams. A diagram
 * is stored as a drawing; its preview exists once somebody has opened it.
 */
export const selectNamedFiles = `SELECT coalesce(props ->> iif(kind = 'diagram', 'previewId', 'assetId'),
      props ->> 'assetId') AS id,
    CASE WHEN kind <> 'diagram' THEN props ->> 'name' WHEN props ->> 'previewId' IS NULL
      THEN '.excalidraw' ELSE '.svg' END AS name
  FROM blocks WHERE kind IN ('file', 'audio', 'diagram') AND json_valid(props)`

/** Selects the ids of all files that notes refer to: in blocks, parts of diagrams, and covers. */
export const selectNeededFiles = (blocks = "blocks", objects = "objects"): string =>
  `WITH lines AS (SELECT iif(json_valid(props), props, '{}') AS props FROM ${blocks})
  SELECT props ->> 'assetId' AS id FROM lines
  UNION SELECT props ->> 'previewId' FROM lines
  UNION SELECT value FROM lines, json_each(props, '$.fileIds')
  UNION SELECT iif(json_valid(properties), properties ->> '$.cover.assetId', NULL) FROM ${objects}`

/** The ending of each file's name, by the file's id, or an empty text. */
export const endingsByName = (files: readonly NamedFile[]): ReadonlyMap<string, string> =>
  new Map(files.map(({ id, name }) => [id, /\.[a-z\d]{1,10}$/i.exec(name ?? "")?.[0] ?? ""]))
