/**
 * Keeps the pictures that a folder's imports have brought. The next one can lack them, since people import a
 * large folder in parts, or clear up the old one.
 */
import { importedId } from "#exchange/deterministicIds.ts"
import {
  type ImportedImage,
  type NoteLinks,
  noteBlocks,
} from "#exchange/foreignNotes/noteBlocks.ts"
import { isPicturePath } from "#exchange/importSources.ts"
import type { Store } from "../store/openStore.ts"
import type { StoredJob } from "./importJobs.ts"
import { pathFrom } from "./importNames.ts"
import type { SourceNote } from "./noteSources.ts"
import type { ReadStore } from "./readStore.ts"

/** The id under which the pictures of a folder are kept for its next imports. */
const keptId = (spaceId: string, source: unknown, fileName: unknown): string =>
  importedId(spaceId, "images", String(source), String(fileName))

interface FiledNote {
  readonly objectId: string
  readonly fileId: string
  readonly file: SourceNote
}

type KeptImages = readonly (readonly [path: string, image: ImportedImage])[]

/** The addresses of the pictures in a note's file, in their order. */
const picturesIn = async ({ file }: FiledNote): Promise<string[]> => {
  const found: string[] = []
  const none = () => null
  const links: NoteLinks = {
    image: target => {
      if (isPicturePath(target)) found.push(target)
      return null
    },
    file: none,
    note: none,
    tag: none,
    titleOf: () => undefined,
    block: none,
    marked: none,
    heading: none,
    ownHeading: none,
    missing: none,
  }
  const { body } = await file.read()
  noteBlocks(body, links, { bullets: true, markup: file.markup })
  return found
}

/**
 * Imports before 2 January 2027 didn't keep the paths of pictures. The file names them in the order in which its
 * last import has brought them.
 */
const addEarlierImages = async (
  { db }: ReadStore,
  notes: readonly FiledNote[],
  images: Map<string, ImportedImage>,
): Promise<void> => {
  const lastImages = db
    .prepare<[string], string>(
      `SELECT props FROM imported_files, json_each(lines) AS line
       JOIN blocks ON blocks.id = iif(line.type = 'array', line.value ->> 1, line.value)
       WHERE file_id = ? AND kind = 'image' AND props ->> 'assetId' IS NOT NULL ORDER BY line.key`,
    )
    .pluck()
  const textOf = db
    .prepare<[string], string | null>(
      "SELECT group_concat(content) FROM blocks WHERE object_id = ? AND kind <> 'image'",
    )
    .pluck()
  const known = new Set(Array.from(images.values(), ({ assetId }) => assetId))
  for (const note of notes) {
    const brought = lastImages.all(note.fileId).map(props => JSON.parse(props) as ImportedImage)
    if (brought.every(({ assetId }) => known.has(assetId))) continue
    const text = textOf.get(note.objectId) ?? ""
    // Those that were missing then are named in the text.
    const named = (await picturesIn(note)).filter(target => !text.includes(target))
    if (named.length !== brought.length) continue
    for (const [at, target] of named.entries()) {
      const path = pathFrom(note.file.path, target)
      if (!images.has(path)) images.set(path, brought[at]!)
    }
  }
}

/**
 * The pictures by their paths. `notes` are those of the folder: if it is a part of another one, they came with
 * that one's pictures.
 */
export const keptImages = async (
  store: ReadStore,
  spaceId: string,
  { source, fileName }: StoredJob,
  notes: readonly FiledNote[],
): Promise<ReadonlyMap<string, ImportedImage>> => {
  const stored = store.db
    .prepare<[string], string>("SELECT lines FROM imported_files WHERE file_id = ?")
    .pluck()
  const jobs = new Set(
    notes.map(({ objectId }) => store.readRow("objects", objectId)?.import_job_id),
  )
  const folders = new Set([keptId(spaceId, source, fileName)])
  for (const id of jobs) {
    const job = id ? store.readRow("import_jobs", String(id)) : undefined
    if (job) folders.add(keptId(spaceId, job.source, job.file_name))
  }
  const images = new Map<string, ImportedImage>()
  for (const folder of folders) {
    for (const [path, image] of JSON.parse(stored.get(folder) ?? "[]") as KeptImages) {
      if (!images.has(path)) images.set(path, image)
    }
  }
  await addEarlierImages(store, notes, images)
  return images
}

export const keepImages = (
  { db }: Store,
  spaceId: string,
  { source, fileName }: StoredJob,
  images: KeptImages,
): void => {
  db.prepare("INSERT OR REPLACE INTO imported_files (file_id, lines) VALUES (?, ?)").run(
    keptId(spaceId, source, fileName),
    JSON.stringify(images),
  )
}
