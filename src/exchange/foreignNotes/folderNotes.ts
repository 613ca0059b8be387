/**
 * Reads the notes in a folder of another application, and tells which are too long to import. Devices ask
 * before they upload a folder, and the server before it imports a note.
 */
import { isDrawingPath } from "#model/links/mediaFiles.ts"
import { type FolderSource, maxNoteLines } from "../importSources.ts"
import { type ReadDay, readUsualDay } from "./dayNames.ts"
import { readDrawingText } from "./drawingNotes.ts"
import { countBlocks, type NoteLinks, type NoteOptions, noteBlocks } from "./noteBlocks.ts"
import { fieldsAsText } from "./noteFields.ts"
import { type NoteText, readMarkdownNote, readOutlineNote } from "./noteText.ts"

interface FolderReader {
  readonly bullets: boolean
  readonly readNote: (path: string, text: string, readDay: ReadDay) => NoteText
}

export const folderReaders: Readonly<Record<FolderSource, FolderReader>> = {
  logseq: { bullets: false, readNote: readOutlineNote },
  obsidian: { bullets: true, readNote: readMarkdownNote },
}

export const isPlainText = (path: string): boolean => /\.txt$/i.test(path)

/** Each line of a note begins with one of these, except for the first. */
const lineStart = /[\n<>!{*+.)-]/g

/** Every picture counts as a line, whether its file is there or not. Links change no lines. */
const countedLinks: NoteLinks = {
  image: () => ({ assetId: "", mime: "", bytes: 0 }),
  file: () => null,
  note: () => null,
  tag: () => null,
  titleOf: () => undefined,
  block: () => null,
  marked: () => null,
  heading: () => null,
  ownHeading: () => null,
  missing: () => {},
}

export const isNoteTooLong = (
  { fields = [], body }: NoteText,
  { bullets, markup }: NoteOptions,
): boolean => {
  const head = fieldsAsText(fields)
  // Only few notes can be too long at all, and the others needn't be read for it.
  const mostLines = 2 + ((head + body).match(lineStart)?.length ?? 0)
  if (mostLines <= maxNoteLines) return false
  const blocks = [
    ...noteBlocks(head, countedLinks, { bullets, markup: "markdown" }),
    ...noteBlocks(body, countedLinks, { bullets, markup }),
  ]
  return countBlocks(blocks) > maxNoteLines
}

/** The same for a file whose folder isn't known to the server yet. */
export const isFileTooLong = (source: FolderSource, path: string, text: string): boolean => {
  const { bullets, readNote } = folderReaders[source]
  const note = isDrawingPath(path)
    ? readDrawingText(path, text)
    : readNote(path, text, readUsualDay)
  return isNoteTooLong(note, { bullets, markup: isPlainText(path) ? "plain" : "markdown" })
}
