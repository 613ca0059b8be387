/**
 * Prepares an import for upload: a single file as it is, or the notes of a folder in a zip file.
 */

import type { Entry } from "@zip.js/zip.js"
import {
  type FolderSource,
  type ImportSourceId,
  isPicturePath,
  maxDrawingBytes,
  maxImportBytes,
  maxManifestBytes,
  maxNoteBytes,
} from "#exchange/importSources.ts"
import { packageFormat } from "#exchange/library/libraryFormat.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { isImagePath } from "#model/links/httpUrl.ts"
import { formatStorageSize, isDrawingPath, maxImageBytes } from "#model/links/mediaFiles.ts"
import { nfc, uniqueTitle } from "#model/titles/titleKeys.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { loadZip } from "#shared/lib/zipLibrary.ts"

// Chooses the files to import from a folder, only by their names and sizes

export interface FolderFile {
  /** The path from the chosen folder on. */
  readonly path: string
  readonly file: File
}

export interface SkippedFile {
  readonly path: string
  readonly size: number
}

/** The files that aren't imported, by their reason. */
export interface SkippedFiles {
  /** Larger than a note can be. */
  readonly notes: readonly SkippedFile[]
  /** Notes with too many lines. Only their texts tell. */
  readonly longNotes: readonly SkippedFile[]
  readonly drawings: readonly SkippedFile[]
  readonly images: readonly SkippedFile[]
  /** Neither notes nor pictures. */
  readonly others: readonly SkippedFile[]
}

const noneSkipped: SkippedFiles = {
  notes: [],
  longNotes: [],
  drawings: [],
  images: [],
  others: [],
}

export interface ImportFolder {
  readonly source: FolderSource
  readonly name: string
  readonly notes: readonly FolderFile[]
  readonly images: readonly FolderFile[]
  /** The settings file of the other application. */
  readonly config: FolderFile | null
  /** Its settings for how notes are shown. */
  readonly appSettings: FolderFile | null
  readonly skipped: SkippedFiles
  readonly bytes: number
}

/** A chosen file that isn't imported as a whole. */
export interface ImportFile {
  readonly source: ImportSourceId
  readonly file: File
  readonly skipped: SkippedFiles
}

interface FolderRules {
  /** Where the application keeps its settings. */
  readonly config: string
  readonly appSettings?: string
  /** A folder of files that are no notes. */
  readonly ownFolder?: string
  readonly notes: RegExp
  /** Without the settings file, one note has to lie here, or else another folder was chosen. */
  readonly usualPlace: RegExp
  readonly refusal: MessageKey
}

const folderRules: Readonly<Record<FolderSource, FolderRules>> = {
  logseq: {
    config: "logseq/config.edn",
    ownFolder: "logseq",
    notes: /\.(?:md|markdown)$/i,
    usualPlace: /^(?:pages|journals)\//,
    refusal: "imports.notLogseqGraph",
  },
  obsidian: {
    config: ".obsidian/daily-notes.json",
    appSettings: ".obsidian/app.json",
    notes: /\.(?:md|markdown|txt|excalidraw)$/i,
    usualPlace: /^/,
    refusal: "imports.notObsidianVault",
  },
}

const settingsOf = ({ config, appSettings }: Pick<ImportFolder, "config" | "appSettings">) =>
  [config, appSettings].filter(file => file !== null)

const splitPath = (file: File) => {
  const [top = "", ...rest] = nfc(file.webkitRelativePath || file.name).split("/")
  return { top, path: rest.length > 0 ? rest.join("/") : top }
}

const isHidden = (path: string): boolean =>
  path.split("/").some(name => /^(?:\..*|node_modules|__MACOSX)$/.test(name))

const isTooLarge = ({ path, size }: SkippedFile): boolean =>
  size > (isDrawingPath(path) ? maxDrawingBytes : maxNoteBytes)

export const skippedFiles = (files: readonly FolderFile[]): SkippedFile[] =>
  files.map(({ path, file }) => ({ path, size: file.size }))

/** The pictures that are too large, and the files that are neither pictures nor notes. */
const skippedBeside = (files: readonly SkippedFile[], isNote: (path: string) => boolean) => ({
  images: files.filter(({ path, size }) => isPicturePath(path) && size > maxImageBytes),
  others: files.filter(({ path }) => !isPicturePath(path) && !isNote(path)),
})

export const scanImportFolder = (source: FolderSource, picked: readonly File[]): ImportFolder => {
  const rules = folderRules[source]
  const files = picked.map(file => ({ path: splitPath(file).path, file }))
  const find = (wanted: string | undefined) => files.find(({ path }) => path === wanted) ?? null
  const [config, appSettings] = [find(rules.config), find(rules.appSettings)]
  const kept = files.filter(
    ({ path }) => !isHidden(path) && path.split("/", 1)[0] !== rules.ownFolder,
  )
  const candidates = kept.filter(({ path }) => rules.notes.test(path))
  if (!candidates.some(({ path }) => config || rules.usualPlace.test(path))) {
    throw new AppError(rules.refusal)
  }
  const large = skippedFiles(candidates).filter(isTooLarge)
  const notes = candidates.filter(({ path, file }) => !isTooLarge({ path, size: file.size }))
  if (notes.length === 0) {
    throw new AppError("imports.allNotesTooLarge", { v0: formatStorageSize(maxNoteBytes) })
  }
  const images = kept.filter(({ path }) => isPicturePath(path))
  const packed = [...notes, ...images, ...settingsOf({ config, appSettings })]
  return {
    source,
    name: picked[0] ? splitPath(picked[0]).top : "",
    notes,
    images,
    config,
    appSettings,
    skipped: {
      ...noneSkipped,
      notes: large.filter(({ path }) => !isDrawingPath(path)),
      drawings: large.filter(({ path }) => isDrawingPath(path)),
      ...skippedBeside(skippedFiles(kept), path => rules.notes.test(path)),
    },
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

const packFiles = async (
  name: string,
  entries: readonly FolderFile[],
  manifest: FolderManifest | null,
  onProgress: (done: number, total: number) => void,
): Promise<File> => {
  // Pictures can't be compressed further, so the package would be refused after minutes of packing.
  const images = entries.filter(({ path }) => isPicturePath(path))
  if (images.reduce((sum, { file }) => sum + file.size, 0) > maxImportBytes) {
    throw new AppError(manifest ? "imports.errorPicturesTooLarge" : "imports.errorTooLarge")
  }
  const { BlobReader, BlobWriter, TextReader, ZipWriter } = await loadZip()
  const zip = new ZipWriter(new BlobWriter("application/zip"))
  if (manifest) await zip.add("plenk-os-folder.json", new TextReader(JSON.stringify(manifest)))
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
  return new File([content], `${name}.zip`, { type: "application/zip" })
}

export const packImportFolder = (
  folder: ImportFolder,
  onProgress: (done: number, total: number) => void,
): Promise<File> => {
  const { source, name, notes, images } = folder
  const entries = withOwnPaths([...settingsOf(folder), ...notes, ...images])
  const files = Object.fromEntries(entries.map(({ path, file }) => [path, file.lastModified]))
  const manifest: FolderManifest = { format: "plenk-os-folder", source, name, files }
  return packFiles(name || source, entries, manifest, onProgress)
}

/** The time of an exported library by its manifest, in epoch milliseconds; null for any other text. */
const libraryTime = (manifest: string): number | null => {
  const content = parseJsonText(manifest)
  if (!isRecord(content) || content.format !== packageFormat) return null
  return Date.parse(String(content.exportedAt)) || 0
}

/** Writing the files of a library takes a while after the time in its manifest. */
const exportMs = 60_000

/**
 * Packs an exported library again whose zip file was unpacked, as some browsers do by themselves. Null for
 * any other folder, and if somebody has written in the notes since, which only stands in their Markdown.
 */
export const packUnpackedLibrary = async (picked: readonly File[]): Promise<File | null> => {
  const files = picked
    .map(file => ({ path: splitPath(file).path, file }))
    .filter(({ path }) => !isHidden(path))
  const manifest = files.find(({ path }) => path === "manifest.json")?.file
  if (!manifest || manifest.size > maxManifestBytes) return null
  const time = libraryTime(await manifest.text())
  const isEdited = ({ path, file }: FolderFile) =>
    path.startsWith("notes/") && file.lastModified > (time ?? 0) + exportMs
  if (time === null || files.some(isEdited)) return null
  const needed = files.filter(({ path }) =>
    /^(?:manifest\.json$|data\/|notes\/assets\/)/.test(path),
  )
  return packFiles(splitPath(manifest).top, needed, null, () => {})
}

// Checks a chosen file, so that a wrong one is refused before the upload, and names what stays out

const sniffedBytes = 65_536

const checkJson = async (file: Blob): Promise<SkippedFiles> => {
  const text = (await file.slice(0, sniffedBytes).text()).replace(/^\uFEFF/, "").trimStart()
  const isExport = text.startsWith("[") && text.includes('"_id"') && text.includes('"noteContent"')
  if (!isExport) throw new AppError("errors.notQwdExport")
  return noneSkipped
}

/** A check for zip files that fails with `refusal` if `read` returns null: then it is no export. */
const zipCheck =
  (
    refusal: MessageKey,
    read: (entries: readonly Entry[]) => SkippedFiles | null | Promise<SkippedFiles | null>,
  ) =>
  async (file: Blob): Promise<SkippedFiles> => {
    const [first, second] = new Uint8Array(await file.slice(0, 2).arrayBuffer())
    if (first !== 0x50 || second !== 0x4b) throw new AppError(refusal)
    const { BlobReader, ZipReader } = await loadZip()
    const zip = new ZipReader(new BlobReader(file))
    try {
      const skipped = await read(await zip.getEntries())
      if (!skipped) throw new AppError(refusal)
      return skipped
    } catch (error) {
      throw error instanceof AppError ? error : new AppError("imports.badZip")
    } finally {
      await zip.close().catch(() => {})
    }
  }

/** Everything in an exported library is imported. */
const readLibrary = async (entries: readonly Entry[]): Promise<SkippedFiles | null> => {
  const manifest = entries.find(({ filename }) => /(?:^|\/)manifest\.json$/.test(filename))
  if (!manifest || manifest.directory || manifest.uncompressedSize > maxManifestBytes) return null
  const { TextWriter } = await loadZip()
  return libraryTime(await manifest.getData(new TextWriter())) === null ? null : noneSkipped
}

const readMemos = (entries: readonly Entry[]): SkippedFiles | null => {
  const files = entries
    .filter(({ directory, filename }) => !directory && !isHidden(filename))
    .map(({ filename: path, uncompressedSize: size }) => ({ path, size }))
  if (!files.some(({ path }) => /\.html?$/i.test(path))) return null
  const isPage = (path: string) => /\.(?:html?|css|js)$/i.test(path)
  return { ...noneSkipped, ...skippedBeside(files, isPage) }
}

const fileChecks: Readonly<
  Record<Exclude<ImportSourceId, FolderSource>, (file: Blob) => Promise<SkippedFiles>>
> = {
  "plenk-os": zipCheck("imports.notPlenkOsExport", readLibrary),
  tamblesorin: checkJson,
  flomo: zipCheck("imports.notFlomoExport", readMemos),
}

/** Returns null if the whole file is imported. */
export const checkImportFile = async (
  source: Exclude<ImportSourceId, FolderSource>,
  file: File,
): Promise<ImportFile | null> => {
  if (file.size > maxImportBytes) throw new AppError("imports.errorTooLarge")
  const skipped = await fileChecks[source](file)
  const isWhole = Object.values(skipped).every(files => files.length === 0)
  return isWhole ? null : { source, file, skipped }
}
