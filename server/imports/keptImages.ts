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
const keptId = (spaceId: string, { source, fileName }: StoredJob): string =>
  importedId(spaceId, "images", source, fileName)

type KeptImages = readonly (readonly [path: string, image: ImportedImage])[]

/** The pictures by their paths. */
export const keptImages = ({ db }: ReadStore, spaceId: string, job: StoredJob) => {
  const stored = db
    .prepare<[string], string>("SELECT lines FROM imported_files WHERE file_id = ?")
    .pluck()
    .get(keptId(spaceId, job))
  return new Map(JSON.parse(stored ?? "[]") as KeptImages)
}

export const keepImages = (
  { db }: Store,
  spaceId: string,
  job: StoredJob,
  images: KeptImages,
): void => {
  db.prepare("INSERT OR REPLACE INTO imported_files (file_id, lines) VALUES (?, ?)").run(
    keptId(spaceId, job),
    JSON.stringify(images),
  )
}
