/** Makes one zip file of a folder of notes. */

import { isImagePath, maxImportBytes } from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { uniqueTitle } from "#model/titles/titleKeys.ts"
import type { FolderFile, ImportFolder } from "./scanImportFolder.ts"
import { loadZip } from "./zipFiles.ts"

/** The first file of the package. */
interface FolderManifest {
  readonly format: "plenk-os-folder"
  readonly source: string
  readonly name: string
  /** When each file was last changed, in epoch milliseconds. */
  readonly files: Readonly<Record<string, number>>
}

/** Names that differ only in how their accents are written have become one. */
const withOwnPaths = (files: readonly FolderFile[]): FolderFile[] => {
  const taken = new Set<string>()
  return files.map(({ path, file }) => {
    const [, stem = path, extension = ""] = /^(.*?)(\.[^./]+)?$/s.exec(path) ?? []
    const own = `${uniqueTitle(stem, name => taken.has(name + extension))}${extension}`
    taken.add(own)
    return { path: own, file }
  })
}

/** Several at a time, since most of the time goes into waiting for the disk. */
const atOnce = 8

export const packImportFolder = async (
  folder: ImportFolder,
  onProgress: (done: number, total: number) => void,
): Promise<File> => {
  const { source, name, config, notes, images } = folder
  // Pictures don't get smaller, so that this would fail after minutes of packing.
  if (images.reduce((sum, { file }) => sum + file.size, 0) > maxImportBytes) {
    throw new AppError("imports.errorTooLarge")
  }
  const entries = withOwnPaths([...(config ? [config] : []), ...notes, ...images])
  const { BlobReader, BlobWriter, TextReader, ZipWriter } = await loadZip()
  const zip = new ZipWriter(new BlobWriter("application/zip"))
  const manifest: FolderManifest = {
    format: "plenk-os-folder",
    source,
    name,
    files: Object.fromEntries(entries.map(({ path, file }) => [path, file.lastModified])),
  }
  await zip.add("plenk-os-folder.json", new TextReader(JSON.stringify(manifest)))
  let next = 0
  let done = 0
  onProgress(done, entries.length)
  const work = async () => {
    while (next < entries.length) {
      const { path, file } = entries[next++]!
      await zip.add(path, new BlobReader(file), {
        level: isImagePath(path) ? 0 : 6,
        lastModDate: new Date(file.lastModified || Date.now()),
      })
      onProgress(++done, entries.length)
    }
  }
  await Promise.all(Array.from({ length: atOnce }, work))
  const content = await zip.close()
  return new File([content], `${name || source}.zip`, { type: "application/zip" })
}
