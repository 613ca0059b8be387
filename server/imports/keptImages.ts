/**
 * Keeps the pictures that a folder's imports have brought. The next one can lack them, since people import a
 * large folder in parts, or clear up the old one.
 */
import type { ImportedImage } from "#exchange/foreignNotes/noteBlocks.ts"
import type { Store } from "../store/openStore.ts"
import type { StoredJob } from "./importJobs.ts"
import { importedId } from "./importNames.ts"
import type { ReadStore } from "./readStore.ts"

/** The id under which the pictures of a folder are kept for its next imports. */
const keptId = (spaceId: string, source: unknown, fileName: unknown): string =>
  importedId(spaceId, "images", String(source), String(fileName))

type KeptImages = readonly (readonly [path: string, image: ImportedImage])[]

/**
 * The pictures by their paths. `notes` are those of the folder: if it is a part of another one, they came with
 * that one's pictures.
 */
export const keptImages = (
  store: ReadStore,
  spaceId: string,
  { source, fileName }: StoredJob,
  notes: readonly { readonly objectId: string }[],
): Map<string, ImportedImage> => {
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
