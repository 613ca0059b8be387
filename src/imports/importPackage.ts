/**
 * Prepares an import for upload: a single file as it is, or the notes of a folder in a zip file.
 */

import {
  type FolderSource,
  type ImportSourceId,
  isFolderSource,
  maxDrawingBytes,
  maxImportBytes,
  maxManifestBytes,
  maxNoteBytes,
} from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { isImagePath } from "#model/links/httpUrl.ts"
import { formatStorageSize, isDrawingPath } from "#model/links/mediaFiles.ts"
import { nfc, uniqueTitle } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { loadZip } from "#shared/lib/zipLibrary.ts"

// Chooses the files to import from a folder, only by their names and sizes

interface FolderFile {
  /** The path from the chosen folder on. */
  readonly path: string
  readonly file: File
}

export interface ImportFolder {
  readonly source: FolderSource
  readonly name: string
  readonly notes: readonly FolderFile[]
  readonly images: readonly FolderFile[]
  /** The settings file of the other application. */
  readonly config: FolderFile | null
  /** Notes that are too large to import. */
  readonly skipped: readonly { readonly path: string; readonly size: number }[]
  readonly bytes: number
}

const configPaths: Readonly<Record<FolderSource, string>> = {
  logseq: "logseq/config.edn",
  obsidian: ".obsidian/daily-notes.json",
}

const splitPath = (file: File) => {
  const [top = "", ...rest] = nfc(file.webkitRelativePath || file.name).split("/")
  return { top, path: rest.length > 0 ? rest.join("/") : top }
}

const isKept = (source: FolderSource, path: string): boolean => {
  const segments = path.split("/")
  return (
    !segments.some(segment => segment.startsWith(".") || segment === "node_modules") &&
    !(source === "logseq" && segments[0] === "logseq")
  )
}

const isNotePath = (source: FolderSource, path: string): boolean =>
  /\.md$/i.test(path) || (source === "obsidian" && /\.excalidraw$/i.test(path))

const isTooLarge = ({ path, size }: { path: string; size: number }): boolean =>
  size > (isDrawingPath(path) ? maxDrawingBytes : maxNoteBytes)

const isOfSource = (
  source: FolderSource,
  candidates: readonly FolderFile[],
  config: FolderFile | null,
): boolean => {
  if (candidates.length === 0) return false
  if (source === "obsidian") return true
  return config !== null || candidates.some(({ path }) => /^(?:pages|journals)\//.test(path))
}

export const scanImportFolder = (source: FolderSource, picked: readonly File[]): ImportFolder => {
  const files = picked.map(file => ({ path: splitPath(file).path, file }))
  const config = files.find(({ path }) => path === configPaths[source]) ?? null
  const kept = files.filter(({ path }) => isKept(source, path))
  const candidates = kept.filter(({ path }) => isNotePath(source, path))
  if (!isOfSource(source, candidates, config)) {
    throw new AppError(source === "logseq" ? "imports.notLogseqGraph" : "imports.notObsidianVault")
  }
  const isLarge = ({ path, file }: FolderFile) => isTooLarge({ path, size: file.size })
  const notes = candidates.filter(candidate => !isLarge(candidate))
  if (notes.length === 0) {
    throw new AppError("imports.allNotesTooLarge", { v0: formatStorageSize(maxNoteBytes) })
  }
  const images = kept.filter(({ path }) => isImagePath(path))
  const packed = [...notes, ...images, ...(config ? [config] : [])]
  return {
    source,
    name: picked[0] ? splitPath(picked[0]).top : "",
    notes,
    images,
    config,
    skipped: candidates.filter(isLarge).map(({ path, file }) => ({ path, size: file.size })),
    bytes: packed.reduce((sum, { file }) => sum + file.size, 0),
  }
}

/** The content of the first file in the package. */
interface FolderManifest {
  readonly format: "plenk-os-folder"
  readonly source: string
  readonly name: string
  /** The time of the last change of each file, in epoch milliseconds. */
  readonly files: Readonly<Record<string, number>>
}

/** Numbers paths that are equal now. They differed only in the encoding of their accents. */
const withOwnPaths = (files: readonly FolderFile[]): FolderFile[] => {
  const taken = new Set<string>()
  return files.map(({ path, file }) => {
    const [, stem = path, extension = ""] = /^(.*?)(\.[^./]+)?$/s.exec(path) ?? []
    const own = `${uniqueTitle(stem, name => taken.has(name + extension))}${extension}`
    taken.add(own)
    return { path: own, file }
  })
}

/** How many files are read at the same time, since the disk takes most of the time. */
const atOnce = 8

export const packImportFolder = async (
  folder: ImportFolder,
  onProgress: (done: number, total: number) => void,
): Promise<File> => {
  const { source, name, config, notes, images } = folder
  // Pictures can't be compressed further, so the package would be refused after minutes of packing.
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

// Checks the beginning of a chosen file, so that a wrong one is refused before the upload

const sniffedBytes = 65_536

const checkJson = async (file: Blob): Promise<void> => {
  const text = (await file.slice(0, sniffedBytes).text()).replace(/^\uFEFF/, "").trimStart()
  const isExport = text.startsWith("[") && text.includes('"_id"') && text.includes('"noteContent"')
  if (!isExport) throw new AppError("errors.notQwdExport")
}

const checkZip = async (source: "plenk-os" | "flomo", file: Blob): Promise<void> => {
  const wrongFile = () =>
    new AppError(source === "flomo" ? "imports.notFlomoExport" : "imports.notPlenkOsExport")
  const [first, second] = new Uint8Array(await file.slice(0, 2).arrayBuffer())
  if (first !== 0x50 || second !== 0x4b) throw wrongFile()
  const { BlobReader, TextWriter, ZipReader } = await loadZip()
  const zip = new ZipReader(new BlobReader(file))
  try {
    const entries = await zip.getEntries()
    if (source === "flomo") {
      const isPage = (name: string) => /\.html?$/i.test(name) && !name.includes("__MACOSX/")
      if (!entries.some(entry => !entry.directory && isPage(entry.filename))) throw wrongFile()
      return
    }
    const manifest = entries.find(({ filename }) => /(?:^|\/)manifest\.json$/.test(filename))
    if (!manifest || manifest.directory) throw wrongFile()
    if (manifest.uncompressedSize > maxManifestBytes) throw wrongFile()
    const content = parseJsonText(await manifest.getData(new TextWriter()))
    if (!isRecord(content) || content.format !== "plenk-os-export") throw wrongFile()
  } catch (error) {
    throw error instanceof AppError ? error : new AppError("imports.badZip")
  } finally {
    await zip.close().catch(() => {})
  }
}

const precheckImportFile = async (source: ImportSourceId, file: Blob): Promise<void> => {
  if (isFolderSource(source)) return
  await (source === "tamblesorin" ? checkJson(file) : checkZip(source, file))
}

export const checkImportFile = async (source: ImportSourceId, file: Blob): Promise<void> => {
  if (file.size > maxImportBytes) throw new AppError("imports.errorTooLarge")
  await precheckImportFile(source, file)
}
