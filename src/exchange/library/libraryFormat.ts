/**
 * A whole library as one zip file: everything that it takes to make the same library again, and the
 * notes as Markdown for people and other programs. An import reads the first three only.
 *
 * - `manifest.json`: a `LibraryManifest`.
 * - `data/<table>.jsonl`: the rows of one table, one JSON record a line, with the columns of
 *   `packageTables`. What is JSON in the table is JSON here, not text. Ids are those of the library and
 *   hold the rows together; whoever reads them into another one gives each a new id, everywhere.
 *   Objects in the trash are there and have a `deleted_at`.
 * - `data/unsent.jsonl`: the changes that the device still had to send, when a device has made the package.
 * - `notes/assets/<id>`: the files, by the SHA-256 of their bytes, as blocks and covers name them.
 *   Since version 2 they have their ending behind it, by which other programs know them.
 * - `notes/<title>.md`: the notes to read. Their pictures are those of `notes/assets`.
 *
 * Readers pass over tables, columns and files that they don't know. Whatever an older reader would
 * misunderstand gets a new `version`.
 */
export const packageFormat = "plenk-os-export"
export const packageVersion = 2

export interface LibraryManifest {
  readonly format: typeof packageFormat
  readonly version: typeof packageVersion
  /** ISO text. */
  readonly exportedAt: string
  /** The library's home note. */
  readonly homeObjectId: string | null
  /** Comes from a device into the account that its owner has made in the place of a lost one. */
  readonly keepsIds?: boolean
  readonly counts: LibraryCounts
}

export interface LibraryCounts {
  readonly objects: number
  readonly assets: number
  /** Files that notes have and the server hasn't, or not yet. */
  readonly missingAssets: number
}

export interface PackageTable {
  readonly columns: readonly string[]
  /** Columns that hold JSON. */
  readonly json?: readonly string[]
  /** The column that names the row's object: rows stand object by object, in the order of these. */
  readonly objectBy?: "id" | "object_id"
}

export const packageTables = {
  object_classes: { columns: ["class_id", "definition", "updated_at"], json: ["definition"] },
  objects: {
    columns: ["id", "title", "class_id", "properties", "deleted_at", "created_at", "updated_at"],
    json: ["properties"],
    objectBy: "id",
  },
  blocks: {
    columns: [
      "id",
      "object_id",
      "parent_id",
      "sort_key",
      "part",
      "kind",
      "content",
      "props",
      "created_at",
      "updated_at",
    ],
    json: ["content", "props"],
    objectBy: "object_id",
  },
  /** Where notes went that were merged into others; `id` is the old one. */
  object_redirects: { columns: ["id", "target_id", "created_at"] },
  task_log: { columns: ["task_id", "day", "action", "at"] },
  /** Views, favourites, default templates and layouts. */
  space_settings: { columns: ["key", "item", "value"], json: ["value"] },
} as const satisfies Readonly<Record<string, PackageTable>>

/** A row as the package has it. `json` names its columns of `packageTables` that hold JSON. */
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

/** By which other programs know a picture. */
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
 * The names that files had when they came here. A diagram's preview has none, nor has the drawing itself,
 * which stands for it until somebody has seen it.
 */
export const namedFiles = `SELECT coalesce(props ->> iif(kind = 'diagram', 'previewId', 'assetId'),
      props ->> 'assetId') AS id,
    CASE WHEN kind <> 'diagram' THEN props ->> 'name' WHEN props ->> 'previewId' IS NULL
      THEN '.excalidraw' ELSE '.svg' END AS name
  FROM blocks WHERE kind IN ('file', 'audio', 'diagram') AND json_valid(props)`

/** The ids of all files that notes have: in their blocks, as previews and parts of diagrams, as covers. */
export const neededFiles = (blocks = "blocks", objects = "objects"): string =>
  `WITH lines AS (SELECT iif(json_valid(props), props, '{}') AS props FROM ${blocks})
  SELECT props ->> 'assetId' AS id FROM lines
  UNION SELECT props ->> 'previewId' FROM lines
  UNION SELECT value FROM lines, json_each(props, '$.fileIds')
  UNION SELECT iif(json_valid(properties), properties ->> '$.cover.assetId', NULL) FROM ${objects}`

/** By which other programs know them. */
export const endingsByName = (files: readonly NamedFile[]): ReadonlyMap<string, string> =>
  new Map(files.map(({ id, name }) => [id, /\.[a-z\d]{1,10}$/i.exec(name ?? "")?.[0] ?? ""]))
