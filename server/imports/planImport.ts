/** Reads all notes of a package and decides on their ids, titles and types, before anything is written. */
import { posix } from "node:path"
import { dailyNoteIdIn, importedId } from "#exchange/deterministicIds.ts"
import { isNoteTooLong } from "#exchange/foreignNotes/folderNotes.ts"
import {
  type ImportedImage,
  type NoteLinks,
  noteBlocks,
} from "#exchange/foreignNotes/noteBlocks.ts"
import { fieldsAsText } from "#exchange/foreignNotes/noteFields.ts"
import { lineText } from "#exchange/foreignNotes/noteHtml.ts"
import {
  type NoteText,
  usualName,
  withoutExtension,
  withoutId,
} from "#exchange/foreignNotes/noteText.ts"
import { type NoteTimes, noteTimes } from "#exchange/foreignNotes/noteTimes.ts"
import { isPicturePath } from "#exchange/importSources.ts"
import {
  exportFolder,
  type FiledObject,
  fileSteps,
  folderReader,
  isExportedLibrary,
} from "#exchange/library/noteFolders.ts"
import { anchorOf } from "#exchange/markdown/anchors.ts"
import { isFileName } from "#exchange/markdown/linkTitles.ts"
import { changeTextLines } from "#exchange/markdown/quotedLines.ts"
import { recordOf } from "#exchange/mergeRow.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { contentDisplayText, contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { joinTitlePath, splitTitleParent, splitTitleSegments } from "#model/titles/titlePaths.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { redirectTarget } from "../links/redirects.ts"
import { freeIdIn } from "../store/ownRows.ts"
import { isObjectLive } from "../upload/uploadSession.ts"
import { isLaterVersion, isOnlyTextChanged, keptShare } from "./importedLines.ts"
import type { FindImage } from "./importImages.ts"
import type { StoredJob } from "./importJobs.ts"
import { createImportNames, headingAnchor, type ImportNames } from "./importNames.ts"
import { dayOfFile } from "./journalFiles.ts"
import type { NewOptions } from "./newOptions.ts"
import { type NoteProperties, propertyReader } from "./noteProperties.ts"
import type { SourceContent, SourceNote } from "./noteSources.ts"
import type { ReadStore } from "./readStore.ts"

interface ReadNote extends Omit<NoteText, "body" | "drawing"> {
  /** The anchors of the headings in the text. */
  readonly headings: readonly string[]
  /** The marks behind blocks, such as "^1a2b3c", by which links lead to them. */
  readonly marks: readonly string[]
  /** Whether links can lead to single lines of the note. */
  readonly hasLinkedLines: boolean
  readonly file: SourceNote
}

interface FiledNote extends ReadNote {
  /** The title of the tag that stands for the file's folder. Empty if there is none. */
  readonly folder: string
}

interface NamedNote extends FiledNote {
  /** The id of the note's object, except for daily notes. */
  readonly id: string
  /** The file's id in each import of the folder. Two files can belong to one day's note. */
  readonly fileId: string
}

export interface PlannedNote extends NamedNote, NoteProperties, NoteTimes {
  /** The object that gets the text. */
  readonly objectId: string
  /** The ids of other files whose text goes there, too. */
  readonly besides: readonly string[]
  readonly classId: string
  /** Whether the note is here already and gets nothing but its text. */
  readonly keepsHead: boolean
  /** An earlier import has brought the note, and somebody has deleted it since. */
  readonly isDeleted: boolean
}

/** The same folder has the same name in each of its imports. */
type ImportedFolder = Pick<StoredJob, "source" | "fileName">

interface ImportPlan {
  readonly notes: readonly PlannedNote[]
  /** The paths of notes with too many lines. They stay out. */
  readonly tooLong: readonly string[]
  readonly names: ImportNames
  readonly droppedAliases: readonly string[]
  readonly newOptions: NewOptions
}

/** Splits a note's path into its folders and the rest. Folders that its title names itself aren't counted. */
const foldersOf = ({ title, file }: ReadNote, isExport: boolean): readonly string[] => {
  const path = isExport ? file.path.slice(exportFolder.length) : file.path
  const folders = path.split("/").slice(0, -1).map(withoutId)
  const own = splitTitleSegments(title).segments.slice(0, -1).map(usualName)
  const others = folders.slice(0, folders.length - own.length)
  return [...others, ...own].join("/") === folders.join("/") ? others : folders
}

/**
 * Calls each note what its file is called. Notes with the same name have their folders before it, and so do
 * those that are called like a day without being the journal's.
 */
const withTitles = (notes: readonly ReadNote[], { hasFolders, readDay }: SourceContent) => {
  const isExport = isExportedLibrary(notes.map(({ file }) => file.path))
  const namesakes = groupBy(notes, ({ title }) => titleKey(title))
  return notes.map((note): FiledNote => {
    const { title, day } = note
    if (day !== null) return { ...note, folder: "" }
    const folders = foldersOf(note, isExport)
    const isClear = namesakes.get(titleKey(title))!.length === 1 && readDay(title) === null
    const clear = isClear ? title : joinTitlePath([...folders, title])
    return { ...note, title: clear, folder: hasFolders ? joinTitlePath(folders) : "" }
  })
}

interface EarlierNote extends FiledObject {
  readonly isSameFolder: number
  readonly isDeleted: number
}

/** The last part of a title. Imports before 2 January 2027 left the ids of files in it. */
const nameOf = (title: string): string => withoutId(splitTitleParent(title).leaf)

/** The notes of earlier imports from the same application, by the keys of their titles and names. */
const earlierNotes = ({ db }: ReadStore, spaceId: string, { source, fileName }: ImportedFolder) => {
  const notes = db
    .prepare<string[], EarlierNote>(
      `SELECT objects.id, title, class_id, file_name = ? AS isSameFolder,
         objects.deleted_at IS NOT NULL OR purged_at IS NOT NULL AS isDeleted
       FROM objects JOIN import_jobs ON import_jobs.id = import_job_id
       WHERE space_id = ? AND source = ? AND class_id NOT IN (?, ?)
       ORDER BY isDeleted DESC, isSameFolder, objects.created_at DESC`,
    )
    .all(fileName, spaceId, source, classIds.tag, classIds.dailyNote)
  const tags = db
    .prepare<[string, string], FiledObject>(
      "SELECT id, title, class_id FROM objects WHERE space_id = ? AND class_id = ?",
    )
    .all(spaceId, classIds.tag)
  const live = notes.filter(note => !note.isDeleted)
  const wanted = notes.filter(note => !note.isDeleted || note.isSameFolder)
  // A note whose title was taken got a number behind it.
  const named = live.toReversed().flatMap(note => {
    const name = nameOf(note.title)
    const names = new Set([name, name.replace(/ \(\d+\)$/, "")].map(titleKey))
    return Array.from(names, key => ({ key, note }))
  })
  return {
    tags,
    ofFolder: live.filter(note => note.isSameFolder),
    byTitle: new Map(wanted.map(note => [titleKey(note.title), note])),
    byName: groupBy(named, ({ key }) => key),
  }
}

const textReader = ({ db, readRow }: ReadStore) => {
  const titleOf = (id: string): string => String(readRow("objects", id)?.title ?? "")
  const contents = db
    .prepare<[string], string>(
      "SELECT content FROM blocks WHERE object_id = ? AND deleted_at IS NULL",
    )
    .pluck()
  return (noteId: string): string =>
    contents
      .all(noteId)
      .map(content => contentDisplayText(readStoredContent(content), titleOf))
      .join("\n")
}

/** The id of a file's note, which is the same in each import of the folder. */
const idOfFile = (
  store: ReadStore,
  spaceId: string,
  { source, fileName }: ImportedFolder,
  path: string,
): string => freeIdIn(store, spaceId, "objects", importedId(spaceId, source, fileName, path))

/**
 * A file that an earlier import has put into the journal stays there, also if the folder no longer looks like a
 * journal. As a note of its own, it would bring its lines a second time.
 */
const earlierDays = (store: ReadStore, spaceId: string, folder: ImportedFolder) => {
  const wasWritten = store.db.prepare<[string]>("SELECT 1 FROM imported_files WHERE file_id = ?")
  return (path: string, day: string | null): string | null => {
    const id = idOfFile(store, spaceId, folder, path)
    const isNote = store.readRow("objects", id) !== undefined
    return !isNote && wasWritten.get(id) !== undefined ? day : null
  }
}

/** The most notes of one name that are compared with a file. */
const mostNamesakes = 10

/** Finds the notes that an earlier import has made of the files, and gives new ids to all others. */
const findNotes = async (
  store: ReadStore,
  spaceId: string,
  folder: ImportedFolder,
  { byTitle, byName }: ReturnType<typeof earlierNotes>,
  notes: readonly FiledNote[],
): Promise<NamedNote[]> => {
  const taken = new Set<string>()
  const known = notes.map(note => {
    const { path } = note.file
    const usual = idOfFile(store, spaceId, folder, path)
    const isKnown = note.day !== null || store.readRow("objects", usual) !== undefined
    if (isKnown) taken.add(usual)
    return { note, usual, isKnown }
  })
  const textOf = textReader(store)
  /**
   * Looks for the note by its title or name, since the file may have moved, or only a link to it was
   * imported. In a folder of another name, or in another place, it must also have a similar text.
   */
  const findByTitle = async (wanted: FiledNote): Promise<string | undefined> => {
    const { title, file } = wanted
    const same = byTitle.get(titleKey(title))
    const namesakes = (byName.get(titleKey(nameOf(title))) ?? []).map(({ note }) => note)
    const free = [...new Set([same, ...namesakes])]
      .filter(note => note !== undefined)
      .filter(note => !taken.has(note.id))
    if (free.length === 0) return undefined
    const { body } = await file.read()
    let found: string | undefined
    let mostAlike = -1
    for (const note of free.slice(0, mostNamesakes)) {
      const earlier = textOf(note.id)
      const isLink = note.isSameFolder && earlier === ""
      if (!isLink && !isLaterVersion(body, earlier)) continue
      if (note === same) return note.id
      // A long text can have all words of a short one without being its later version.
      const alike = keptShare(earlier, body) ?? 0
      if (alike > mostAlike) [found, mostAlike] = [note.id, alike]
    }
    return found
  }
  const named: NamedNote[] = []
  for (const { note, usual, isKnown } of known) {
    const found = (isKnown ? undefined : await findByTitle(note)) ?? usual
    taken.add(found)
    // A note that was alone with its name keeps it when the folder gets another one of that name.
    const name = nameOf(note.title)
    const title = store.readRow("objects", found)?.title === name ? name : note.title
    named.push({ ...note, title, id: found, fileId: note.day === null ? found : usual })
  }
  return named
}

const deletionReader = (store: ReadStore, spaceId: string) => {
  const isGone = (id: string): boolean => {
    const note = store.readRow("objects", id)
    return (
      note !== undefined &&
      !isObjectLive(note) &&
      redirectTarget({ read: store.readRow }, id) === null
    )
  }
  const lines = store.db.prepare<[string]>(
    "SELECT 1 FROM imported_files WHERE file_id = ? AND lines <> '[]'",
  )
  return ({ day, fileId }: NamedNote, objectId: string): boolean => {
    if (day === null) return isGone(objectId)
    const isLiveDay = isObjectLive(store.readRow("objects", objectId))
    // The application also deletes days on which nothing was written.
    return (
      !isLiveDay &&
      lines.get(fileId) !== undefined &&
      [objectId, dailyNoteIdIn(spaceId, day)].some(isGone)
    )
  }
}

/** Ids and marks of lines, and links to a heading in the same note. */
const linkedLine = /\bid:: |[ \t]\^[\w-]+[ \t]*$|\]\(<?#|\[\[#/m

/** The most files of one day that are told apart. Nobody has more, and each is compared with all others. */
const mostFiles = 100

/** Links to a heading in another note: "[[Costs#Winter]]" and "[costs](Costs.md#winter)". */
const headingLink = /(?:\[\[[^[\]|#\n]+|\]\(<?[^()<>\s#]+)(#[^[\]()<>|\n]+)/g

const heading = /^[ \t]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?#{1,6}[ \t]+(.+)$/

/** A text without markup, which needn't be read as Markdown. */
const simpleText = /^[\p{L}\p{N} .,;:()/-]*$/u

/**
 * The anchors of a text's headings. Those with links or marks are left out, since their text or their id
 * can be another one here.
 */
const headingsIn = (body: string, title: string): string[] => {
  const found: string[] = []
  changeTextLines(body, line => {
    const text = heading.exec(line)?.[1]?.trim()
    const isPlain = text !== undefined && !/\[|\s\^[\w-]+\s*$/.test(text)
    // The title above a text isn't imported.
    if (isPlain && titleKey(text) !== titleKey(title))
      found.push(anchorOf(simpleText.test(text) ? text : lineText(text)))
    return [line]
  })
  return found
}

export const planImport = async (
  store: ReadStore,
  spaceId: string,
  folder: ImportedFolder,
  content: SourceContent,
): Promise<ImportPlan> => {
  const read: ReadNote[] = []
  const tooLong: string[] = []
  const linkedMarks = new Set<string>()
  const linkedHeadings = new Set<string>()
  const earlier = earlierNotes(store, spaceId, folder)
  const dayBefore = earlierDays(store, spaceId, folder)
  // Earlier imports didn't read as many names of days. A note that one made of such a file has its lines.
  const isNoteHere = (path: string, title: string): boolean =>
    earlier.byTitle.has(titleKey(title)) ||
    store.readRow("objects", idOfFile(store, spaceId, folder, path)) !== undefined
  for (const file of content.notes) {
    const note = await file.read()
    if (isNoteTooLong(note, { bullets: content.bullets, markup: file.markup })) {
      tooLong.push(file.path)
      continue
    }
    const { body, drawing: _, ...text } = note
    const day = isNoteHere(file.path, text.title)
      ? null
      : (note.day ?? dayBefore(file.path, dayOfFile(file.path, content.readDay)))
    const marks = Array.from(body.matchAll(/[ \t](\^[\w-]+)[ \t]*$/gm), ([, mark]) => mark!)
    for (const [, mark] of body.matchAll(/#(\^[\w-]+)(?=[|\]])/g)) linkedMarks.add(mark!)
    for (const [, target] of body.matchAll(headingLink)) linkedHeadings.add(headingAnchor(target!))
    const headings = content.bullets ? headingsIn(body, text.title) : []
    read.push({
      ...text,
      day,
      marks,
      headings,
      hasLinkedLines: linkedLine.test(body),
      file,
    })
  }
  const names = createImportNames(store, spaceId, content.readDay)
  const titled = withTitles(read, content)
  const notes = await findNotes(store, spaceId, folder, earlier, titled)
  const idOf = ({ id, day }: NamedNote) => (day === null ? id : names.day(day))
  for (const note of notes) {
    names.claimFile(note.file.path, idOf(note))
    names.claim(note.title, idOf(note), note.day ?? note.title)
    const headings = note.headings.filter(anchor => linkedHeadings.has(anchor))
    for (const anchor of headings) names.headings.add(`${idOf(note)}#${anchor}`)
    // Only marks that links refer to count: "x^2" at the end of a line is a power.
    for (const mark of note.marks) {
      if (linkedMarks.has(mark)) names.markedBlocks.add(idOf(note) + mark)
    }
  }
  const present = new Set(notes.map(({ id }) => id))
  // Links name a drawing without the last part of its ending.
  for (const note of notes) {
    const name = posix.basename(withoutExtension(note.file.path))
    present.add(titleKey(name))
    if (note.day === null) names.claim(name, note.id, note.title)
  }
  // Other applications link to notes by the time in their names: "[[202701021300]]" for "202701021300 Sails".
  for (const { day, id, title, file } of notes) {
    const time = /^\d{12,14}(?=\D)/.exec(posix.basename(withoutExtension(file.path)))?.[0]
    if (time && day === null) names.claim(time, id, title)
  }
  const droppedAliases: string[] = []
  const named = notes.map(note => {
    const aliases = note.aliases.filter(alias =>
      names.claim(alias, idOf(note), note.day ?? note.title),
    )
    droppedAliases.push(...note.aliases.filter(alias => !aliases.includes(alias)))
    return { ...note, aliases }
  })
  // What the folder has lost since its last import is still here, with the links to it.
  const propertiesOf = (id: string) => recordOf(store.readRow("objects", id)?.properties)
  const folderOf = folderReader(earlier.tags, propertiesOf)
  for (const note of earlier.ofFolder) {
    const { id, title } = note
    if (present.has(id) || present.has(titleKey(nameOf(title)))) continue
    names.claimFile(fileSteps(title, folderOf(note)).join("/"), id)
    names.claim(nameOf(title), id, title)
  }
  // A property can tell the type of a linked note, as an author is a person. Its own type counts first.
  const expected = new Map<string, string>()
  const { readProperties, newOptions } = propertyReader(store, spaceId, names, (id, classId) => {
    if (!expected.has(id)) expected.set(id, classId)
  })
  const typed = named.map(note => {
    const read = readProperties(note)
    const times = noteTimes(read.rest, note.day)
    const here = store.readRow("objects", note.id)
    const keepsHead = isObjectLive(here) && isOnlyTextChanged(store, note.id)
    // A time that such a note lacks stays in the text.
    const isLacking =
      keepsHead && times.createdAt !== undefined && times.createdAt !== here.created_at
    return { ...note, keepsHead, ...read, ...(isLacking ? {} : times) }
  })
  for (const { file, folder } of typed) {
    if (folder) names.claimFolder(posix.dirname(file.path), folder)
  }
  const isDeleted = deletionReader(store, spaceId)
  const together = groupBy(notes, idOf)
  const besides = (note: NamedNote) =>
    together
      .get(idOf(note))!
      .slice(0, mostFiles)
      .flatMap(({ fileId }) => (fileId === note.fileId ? [] : fileId))
  const planned = typed.map(note => ({
    ...note,
    hasLinkedLines: note.hasLinkedLines || note.headings.some(anchor => linkedHeadings.has(anchor)),
    objectId: idOf(note),
    besides: besides(note),
    isDeleted: isDeleted(note, idOf(note)),
    classId: note.classId ?? expected.get(note.id) ?? classIds.concept,
  }))
  return { notes: planned, tooLong, names, droppedAliases, newOptions }
}

/** Drops the first heading if it repeats the note's title. */
const withoutTitle = ([first, ...others]: readonly BlockSpec[], { title }: PlannedNote) => {
  const isTitle =
    first?.kind === "h1" &&
    !first.children &&
    [title, nameOf(title)].some(
      name => titleKey(name) === titleKey(contentPlainText(first.content)),
    )
  return first && !isTitle ? [first, ...others] : others
}

interface NoteContent {
  readonly blocks: readonly BlockSpec[]
  /** Null for lists, which are outlines. */
  readonly layout: "document" | null
}

/** Reads the blocks of a note. `onMissing` is called for pictures and files that aren't in the package. */
export const blocksOf = (
  note: PlannedNote,
  body: string,
  names: ImportNames,
  findImage: FindImage<ImportedImage>,
  {
    bullets,
    blockId,
    onMissing = () => {},
  }: {
    readonly bullets: boolean
    readonly blockId: (id: string) => string | null
    readonly onMissing?: (code: "image_not_moved" | "file_not_moved", target: string) => void
  },
): NoteContent => {
  const { file } = note
  const links: NoteLinks = {
    image: (target, isName) => {
      const image = findImage(target, file.path, isName)
      const isFile = isFileName(target) && !isPicturePath(target)
      if (!image) {
        onMissing(isFile ? "file_not_moved" : "image_not_moved", target)
      }
      return image
    },
    file: target => names.file(target, file.path),
    note: name => names.note(name, file.path),
    tag: names.tag,
    titleOf: names.titleOf,
    block: blockId,
    marked: (noteId, mark) =>
      names.markedBlocks.has(noteId + mark) ? blockId(noteId + mark) : null,
    heading: (target, isName) => {
      const found = names.heading(target, file.path, isName)
      const id = found && blockId(found.key)
      return id ? { noteId: found!.noteId, blockId: id } : null
    },
    ownHeading: anchor => {
      const key = `${note.objectId}#${anchor}`
      return names.headings.has(key) ? blockId(key) : null
    },
    missing: target => onMissing("file_not_moved", target),
  }
  const fields = noteBlocks(fieldsAsText(note.rest), links, { bullets, markup: "markdown" })
  const text = withoutTitle(noteBlocks(body, links, { bullets, markup: file.markup }), note)
  const isList = text.every(({ kind }) => kindCaps(kind).documentList)
  return { blocks: [...fields, ...text], layout: bullets && !isList ? "document" : null }
}
