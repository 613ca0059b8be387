/** Chooses what to import from a folder of notes, by names and sizes only. */

import {
  type FolderSource,
  isDrawingPath,
  isImagePath,
  maxDrawingBytes,
  maxNoteBytes,
} from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { formatStorageSize } from "#model/links/mediaFiles.ts"
import { nfc } from "#model/titles/titleKeys.ts"

export interface FolderFile {
  /** From the picked folder on. */
  readonly path: string
  readonly file: File
}

export interface ImportFolder {
  readonly source: FolderSource
  readonly name: string
  readonly notes: readonly FolderFile[]
  readonly images: readonly FolderFile[]
  /** Says how the application was set up. */
  readonly config: FolderFile | null
  /** Notes that are too large. */
  readonly skipped: readonly { readonly path: string; readonly size: number }[]
  /**
   * The sizes of the notes, images and config together. Skipped notes don't count, so whoever
   * drops a note later must subtract its size.
   */
  readonly bytes: number
}

const configPaths: Readonly<Record<FolderSource, string>> = {
  logseq: "logseq/config.edn",
  obsidian: ".obsidian/daily-notes.json",
}

/**
 * Takes the picked folder off the path: "Vault/Daily/a.md" gives top "Vault" and path
 * "Daily/a.md". A file without a folder has its own name as both. NFC makes paths comparable
 * however their accents were stored.
 */
const splitPath = (file: File) => {
  const [top = "", ...rest] = nfc(file.webkitRelativePath || file.name).split("/")
  return { top, path: rest.length > 0 ? rest.join("/") : top }
}

/**
 * Hidden and `node_modules` segments exclude a file at any depth, but `logseq` only as the first
 * segment: "pages/logseq/a.md" stays.
 */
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

/**
 * Any note will do for Obsidian. Logseq also needs its config, or a note directly in or below a
 * top-level `pages` or `journals`.
 */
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
  // Searched among all files, since `isKept` drops both config paths: one starts with a dot, the
  // other lies in `logseq`.
  const config = files.find(({ path }) => path === configPaths[source]) ?? null
  const kept = files.filter(({ path }) => isKept(source, path))
  const candidates = kept.filter(({ path }) => isNotePath(source, path))
  if (!isOfSource(source, candidates, config)) {
    throw new AppError(source === "logseq" ? "imports.notLogseqGraph" : "imports.notObsidianVault")
  }
  const isLarge = ({ path, file }: FolderFile) => isTooLarge({ path, size: file.size })
  const notes = candidates.filter(candidate => !isLarge(candidate))
  // There was at least one candidate, or `isOfSource` would have failed, so here all of them are
  // too large.
  if (notes.length === 0) {
    throw new AppError("imports.allNotesTooLarge", { v0: formatStorageSize(maxNoteBytes) })
  }
  // Pictures have no size limit at this step; their bytes only add to the sum.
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
