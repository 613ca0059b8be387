/** Reads all notes of a package and decides on their ids, titles and types, before anything is written. */
import { createHash } from "node:crypto"
import { posix } from "node:path"
import { dailyNoteIdIn } from "#exchange/deterministicIds.ts"
import { isNoteTooLong } from "#exchange/foreignNotes/folderNotes.ts"
import {
  type ImportedImage,
  type NoteLinks,
  noteBlocks,
} from "#exchange/foreignNotes/noteBlocks.ts"
import { fieldsAsCode, fieldsAsText } from "#exchange/foreignNotes/noteFields.ts"
import { type NoteText, usualName, withoutExtension } from "#exchange/foreignNotes/noteText.ts"
import { isPicturePath } from "#exchange/importSources.ts"
import { isFileName } from "#exchange/markdown/linkTitles.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { joinTitlePath, splitTitleParent, splitTitleSegments } from "#model/titles/titlePaths.ts"
import { redirectTarget } from "../links/redirects.ts"
import { isObjectLive } from "../upload/uploadSession.ts"
import { isLaterVersion } from "./importedLines.ts"
import type { imageFinder } from "./importImages.ts"
import type { StoredJob } from "./importJobs.ts"
import { createImportNames, type ImportNames, importedId } from "./importNames.ts"
import type { NewOptions } from "./newOptions.ts"
import { type NoteProperties, propertyReader } from "./noteProperties.ts"
import type { SourceContent, SourceNote } from "./noteSources.ts"
import type { ReadStore } from "./readStore.ts"

interface ReadNote extends Omit<NoteText, "body" | "drawing"> {
  /** The marks behind blocks, such as "^1a2b3c", by which links lead to them. */
  readonly marks: readonly string[]
  /** Whether links can lead to single lines of the note. */
  readonly hasLinkedLines: boolean
  readonly file: SourceNote
  /** The SHA-256 of the file's text and drawing. */
  readonly digest: string
}

interface NamedNote extends ReadNote {
  /** The id of the note's object, except for daily notes. */
  readonly id: string
  /** The file's id in each import of the folder. Two files can belong to one day's note. */
  readonly fileId: string
  /** The id that the note had in imports before 25 December 2026, also in the ids of its lines. */
  readonly oldId: string
}

export interface PlannedNote extends NamedNote, NoteProperties {
  /** The object that gets the text. */
  readonly objectId: string
  readonly classId: string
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

/** The folder of the notes in our own exports. */
const exportFolder = "notes/"

/**
 * Puts the folders of a note into its title, so that "Travel/Japan.md" becomes "Travel/Japan", which stands
 * under "Travel" here, too.
 */
const withFolders = (notes: readonly ReadNote[]): ReadNote[] => {
  const isExport = notes.every(({ file }) => file.path.startsWith(exportFolder))
  return notes.map(note => {
    const path = isExport ? note.file.path.slice(exportFolder.length) : note.file.path
    const folders = path.split("/").slice(0, -1)
    // A title in the text can already have the last folders, with signs that folders can't have.
    const own = splitTitleSegments(note.title).segments.slice(0, -1).map(usualName)
    const others = folders.slice(0, folders.length - own.length)
    const hasFolders = [...others, ...own].join("/") === folders.join("/")
    const title = joinTitlePath([...(hasFolders ? others : folders), note.title])
    return note.day === null ? { ...note, title } : note
  })
}

/** Uses the whole path as the title of notes that share their name with others. */
const withClearTitles = (notes: readonly ReadNote[]): ReadNote[] => {
  const counts = new Map<string, number>()
  for (const { title } of notes) counts.set(titleKey(title), (counts.get(titleKey(title)) ?? 0) + 1)
  return notes.map(note =>
    note.day === null && counts.get(titleKey(note.title))! > 1
      ? { ...note, title: withoutExtension(note.file.path) }
      : note,
  )
}

interface EarlierNote {
  readonly id: string
  readonly title: string
  readonly isSameFolder: number
  readonly isDeleted: number
}

const nameOf = (title: string): string => splitTitleParent(title).leaf

/** The notes of earlier imports from the same application, by the keys of their titles and names. */
const earlierNotes = ({ db }: ReadStore, spaceId: string, { source, fileName }: ImportedFolder) => {
  const notes = db
    .prepare<string[], EarlierNote>(
      `SELECT objects.id, title, file_name = ? AS isSameFolder,
         objects.deleted_at IS NOT NULL OR purged_at IS NOT NULL AS isDeleted
       FROM objects JOIN import_jobs ON import_jobs.id = import_job_id
       WHERE space_id = ? AND source = ? AND class_id NOT IN (?, ?)
       ORDER BY isDeleted DESC, isSameFolder, objects.created_at DESC`,
    )
    .all(fileName, spaceId, source, classIds.tag, classIds.dailyNote)
  const live = notes.filter(note => !note.isDeleted)
  const wanted = notes.filter(note => !note.isDeleted || note.isSameFolder)
  return {
    ofFolder: live.filter(note => note.isSameFolder),
    byTitle: new Map(wanted.map(note => [titleKey(note.title), note])),
    byName: new Map(live.map(note => [titleKey(nameOf(note.title)), note])),
  }
}

/** Finds the notes that an earlier import has made of the files, and gives new ids to all others. */
const findNotes = async (
  store: ReadStore,
  spaceId: string,
  folder: ImportedFolder,
  { byTitle, byName }: ReturnType<typeof earlierNotes>,
  notes: readonly ReadNote[],
): Promise<NamedNote[]> => {
  const { source, fileName } = folder
  const taken = new Set<string>()
  const known = notes.map(note => {
    const { path } = note.file
    const usual = importedId(spaceId, source, fileName, path)
    const oldId = importedId(spaceId, source, path, note.digest)
    const id = [usual, oldId].find(
      each => note.day !== null || store.readRow("objects", each) !== undefined,
    )
    if (id !== undefined) taken.add(id)
    return { note, usual, oldId, id }
  })
  const contents = store.db
    .prepare<[string], string>(
      "SELECT content FROM blocks WHERE object_id = ? AND deleted_at IS NULL",
    )
    .pluck()
  const textOf = (noteId: string): string =>
    contents
      .all(noteId)
      .map(content => contentPlainText(readStoredContent(content)))
      .join("\n")
  /**
   * Looks for the note by its title or name, since the file may have moved, or only a link to it was
   * imported. In a folder of another name, or in another place, it must also have a similar text.
   */
  const findByTitle = async ({ title, file }: ReadNote): Promise<string | undefined> => {
    const same = byTitle.get(titleKey(title))
    if (same?.isSameFolder && !taken.has(same.id)) return same.id
    for (const note of [same, byName.get(titleKey(nameOf(title)))]) {
      if (!note || taken.has(note.id)) continue
      const earlier = textOf(note.id)
      const isLink = note.isSameFolder && earlier === ""
      if (isLink || isLaterVersion((await file.read()).body, earlier)) return note.id
    }
    return undefined
  }
  const named: NamedNote[] = []
  for (const { note, usual, oldId, id } of known) {
    const found = id ?? (await findByTitle(note)) ?? usual
    taken.add(found)
    named.push({ ...note, id: found, fileId: note.day === null ? found : usual, oldId })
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

export const planImport = async (
  store: ReadStore,
  spaceId: string,
  folder: ImportedFolder,
  content: SourceContent,
): Promise<ImportPlan> => {
  const read: ReadNote[] = []
  const tooLong: string[] = []
  const linkedMarks = new Set<string>()
  for (const file of content.notes) {
    const note = await file.read()
    if (isNoteTooLong(note, { bullets: content.bullets, markup: file.markup })) {
      tooLong.push(file.path)
      continue
    }
    const { body, drawing, ...text } = note
    const digest = createHash("sha256")
      .update(fieldsAsCode(text.fields ?? []) + body)
      .update(drawing?.scene ?? "")
      .digest("hex")
    const marks = Array.from(body.matchAll(/[ \t](\^[\w-]+)[ \t]*$/gm), ([, mark]) => mark!)
    for (const [, mark] of body.matchAll(/#(\^[\w-]+)(?=[|\]])/g)) linkedMarks.add(mark!)
    read.push({ ...text, marks, hasLinkedLines: linkedLine.test(body), file, digest })
  }
  const names = createImportNames(store, spaceId, content.readDay)
  const titled = content.hasFolders ? withFolders(read) : withClearTitles(read)
  const earlier = earlierNotes(store, spaceId, folder)
  const notes = await findNotes(store, spaceId, folder, earlier, titled)
  const idOf = ({ id, day }: NamedNote) => (day === null ? id : names.day(day))
  for (const note of notes) {
    names.claimFile(note.file.path, idOf(note))
    names.claim(note.title, idOf(note), note.day ?? note.title)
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
  const droppedAliases: string[] = []
  const named = notes.map(note => {
    const aliases = note.aliases.filter(alias =>
      names.claim(alias, idOf(note), note.day ?? note.title),
    )
    droppedAliases.push(...note.aliases.filter(alias => !aliases.includes(alias)))
    return { ...note, aliases }
  })
  // What the folder has lost since its last import is still here, with the links to it.
  for (const { id, title } of earlier.ofFolder) {
    if (present.has(id) || present.has(titleKey(nameOf(title)))) continue
    names.claimFile(title, id)
    names.claim(nameOf(title), id, title)
  }
  // A property can tell the type of a linked note, as an author is a person. Its own type counts first.
  const expected = new Map<string, string>()
  const { readProperties, newOptions } = propertyReader(store, spaceId, names, (id, classId) => {
    if (!expected.has(id)) expected.set(id, classId)
  })
  const typed = named.map(note => ({ ...note, ...readProperties(note) }))
  const isDeleted = deletionReader(store, spaceId)
  const planned = typed.map(note => ({
    ...note,
    objectId: idOf(note),
    isDeleted: isDeleted(note, idOf(note)),
    classId: note.classId ?? expected.get(note.id) ?? classIds.concept,
  }))
  return { notes: planned, tooLong, names, droppedAliases, newOptions }
}

type FindImage = ReturnType<typeof imageFinder<ImportedImage>>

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

/** Reads the blocks of a note. `onMissing` is called for pictures and files that aren't in the package. */
export const blocksOf = (
  note: PlannedNote,
  body: string,
  names: ImportNames,
  findImage: FindImage,
  {
    bullets,
    blockId,
    onMissing = () => {},
  }: {
    readonly bullets: boolean
    readonly blockId: (id: string) => string | null
    readonly onMissing?: (code: "image_not_moved" | "file_not_moved", target: string) => void
  },
): BlockSpec[] => {
  const { file } = note
  const links: NoteLinks = {
    image: target => {
      const image = findImage(target, file.path)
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
    missing: target => onMissing("file_not_moved", target),
  }
  const fields = noteBlocks(fieldsAsText(note.rest), links, { bullets, markup: "markdown" })
  const text = noteBlocks(body, links, { bullets, markup: file.markup })
  return [...fields, ...withoutTitle(text, note)]
}
