/** Finds the notes of a chosen folder that have too many lines to be imported. */
import { type FolderSource, maxNoteBytes, maxNoteLines } from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { formatStorageSize } from "#model/links/mediaFiles.ts"
import { type FolderFile, type ImportFolder, skippedFiles } from "./importPackage.ts"

export interface LongNotesRequest {
  readonly source: FolderSource
  readonly files: readonly FolderFile[]
}

/** The place of a long note in the request, or null at the end. */
export type LongNotesReply = number | null

/** The server also looks for long notes, so that an upload needn't wait forever for a slow disk. */
const longestMs = 30_000

/** A worker reads the notes, since a long one takes seconds. */
const findLong = (source: FolderSource, files: readonly FolderFile[]) =>
  new Promise<ReadonlySet<FolderFile>>(resolve => {
    const found = new Set<FolderFile>()
    const worker = new Worker(new URL("./longNotesWorker.ts", import.meta.url), {
      type: "module",
      name: "long notes",
    })
    const finish = () => {
      clearTimeout(timeout)
      worker.terminate()
      resolve(found)
    }
    const timeout = setTimeout(finish, longestMs)
    worker.onerror = ({ message }) => {
      console.warn("[import] the worker for long notes", message)
      finish()
    }
    worker.onmessage = ({ data }: MessageEvent<LongNotesReply>) => {
      if (data === null) finish()
      else found.add(files[data]!)
    }
    worker.postMessage({ source, files } satisfies LongNotesRequest)
  })

export const withoutLongNotes = async (folder: ImportFolder): Promise<ImportFolder> => {
  const { source, notes, skipped, bytes } = folder
  // Each line has at least one byte.
  const large = notes.filter(({ file }) => file.size >= maxNoteLines)
  if (large.length === 0) return folder
  const long = await findLong(source, large)
  if (long.size === notes.length) {
    const limits = { v0: formatStorageSize(maxNoteBytes), v1: maxNoteLines }
    throw new AppError("imports.allNotesTooLong", limits)
  }
  const longNotes = skippedFiles([...long])
  return {
    ...folder,
    notes: notes.filter(note => !long.has(note)),
    skipped: { ...skipped, longNotes },
    bytes: longNotes.reduce((left, { size }) => left - size, bytes),
  }
}
