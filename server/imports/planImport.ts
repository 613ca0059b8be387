/** Reads all notes of a package and decides on their ids, titles and types, before anything is written. */
import { createHash } from "node:crypto"
import { posix } from "node:path"
import { isFileName } from "#exchange/markdown/linkTitles.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import { imageUrl, isImagePath } from "#model/links/httpUrl.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { isLaterVersion } from "./importedLines.ts"
import type { imageFinder } from "./importImages.ts"
import type { StoredJob } from "./importJobs.ts"
import { createImportNames, type ImportNames, importedId } from "./importNames.ts"
import type { NewOptions } from "./newOptions.ts"
import { type ImportedImage, noteBlocks } from "./noteBlocks.ts"
import { fieldsAsCode } from "./noteFields.ts"
import { type NoteProperties, propertyReader } from "./noteProperties.ts"
import type { SourceContent, SourceNote } from "./noteSources.ts"
import { headingOf, type NoteText, withoutExtension } from "./noteText.ts"
import type { ReadStore } from "./readStore.ts"

interface ReadNote extends Omit<NoteText, "body" | "drawing"> {
  /** The marks behind blocks, such as "^1a2b3c", by which links lead to them. */
  readonly marks: readonly string[]
  readonly file: SourceNote
  /** The SHA-256 of the file's text and drawing. */
  readonly digest: string
}

interface NamedNote extends ReadNote {
  /** The id of the note's object. Daily notes get theirs from `names.day`. */
  readonly id: string
  /** The id by which an earlier version of the server knew the note, also in the ids of its lines. */
  readonly oldId: string
}

interface PlannedNote extends NamedNote, NoteProperties {
  readonly classId: string
}

/** The same folder has the same name in each of its imports. */
type ImportedFolder = Pick<StoredJob, "source" | "fileName">

interface ImportPlan {
  readonly notes: readonly PlannedNote[]
  readonly names: ImportNames
  readonly droppedAliases: readonly string[]
  readonly newOptions: NewOptions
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
}

/** The notes of earlier imports from the same application, by the keys of their titles. */
const earlierNotes = ({ db }: ReadStore, spaceId: string, { source, fileName }: ImportedFolder) =>
  new Map(
    db
      .prepare<string[], EarlierNote>(
        `SELECT objects.id, title, file_name = ? AS isSameFolder
         FROM objects JOIN import_jobs ON import_jobs.id = import_job_id
         WHERE space_id = ? AND source = ? AND class_id NOT IN (?, ?)
           AND objects.deleted_at IS NULL AND purged_at IS NULL
         ORDER BY isSameFolder, objects.created_at DESC`,
      )
      .all(fileName, spaceId, source, classIds.tag, classIds.dailyNote)
      .map(note => [titleKey(note.title), note]),
  )

/** Finds the note that an earlier import has made of a file, or gives it a new id. */
const noteFinder = (store: ReadStore, spaceId: string, folder: ImportedFolder) => {
  const { source, fileName } = folder
  const earlier = earlierNotes(store, spaceId, folder)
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
   * Looks for the note by its title, since the file may have moved, or only a link to it was imported. In
   * a folder of another name, the note must also have a similar text.
   */
  const findByTitle = async ({ title, file }: ReadNote): Promise<string | undefined> => {
    const note = earlier.get(titleKey(title))
    if (!note || note.isSameFolder) return note?.id
    return isLaterVersion((await file.read()).body, textOf(note.id)) ? note.id : undefined
  }
  const taken = new Set<string>()
  return async (note: ReadNote): Promise<NamedNote> => {
    const { path } = note.file
    const usual = importedId(spaceId, source, fileName, path)
    const oldId = importedId(spaceId, source, path, note.digest)
    if (note.day !== null) return { ...note, id: usual, oldId }
    const known = [usual, oldId].find(id => store.readRow("objects", id) !== undefined)
    const found = known ?? (await findByTitle(note)) ?? usual
    const id = taken.has(found) ? usual : found
    taken.add(id)
    return { ...note, id, oldId }
  }
}

export const planImport = async (
  store: ReadStore,
  spaceId: string,
  folder: ImportedFolder,
  content: SourceContent,
): Promise<ImportPlan> => {
  const read: ReadNote[] = []
  const linkedMarks = new Set<string>()
  for (const file of content.notes) {
    const { body, drawing, ...text } = await file.read()
    const digest = createHash("sha256")
      .update(fieldsAsCode(text.fields ?? []) + body)
      .update(drawing?.scene ?? "")
      .digest("hex")
    const marks = Array.from(body.matchAll(/[ \t](\^[\w-]+)[ \t]*$/gm), ([, mark]) => mark!)
    for (const [, mark] of body.matchAll(/#(\^[\w-]+)(?=[|\]])/g)) linkedMarks.add(mark!)
    read.push({ ...text, marks, file, digest })
  }
  const names = createImportNames(store, spaceId, content.readDay)
  const findNote = noteFinder(store, spaceId, folder)
  const notes: NamedNote[] = []
  for (const note of withClearTitles(read)) notes.push(await findNote(note))
  const idOf = ({ id, day }: NamedNote) => (day === null ? id : names.day(day))
  for (const note of notes) {
    names.claimFile(note.file.path, idOf(note))
    names.claim(note.title, idOf(note), note.day ?? note.title)
    // Only marks that links refer to count: "x^2" at the end of a line is a power.
    for (const mark of note.marks) {
      if (linkedMarks.has(mark)) names.markedBlocks.add(idOf(note) + mark)
    }
  }
  // Links name a drawing without the last part of its ending.
  for (const note of notes) {
    const name = posix.basename(withoutExtension(note.file.path))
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
  // A property can tell the type of a linked note, as an author is a person. Its own type counts first.
  const expected = new Map<string, string>()
  const { readProperties, newOptions } = propertyReader(store, spaceId, names, (id, classId) => {
    if (!expected.has(id)) expected.set(id, classId)
  })
  const typed = named.map(note => ({ ...note, ...readProperties(note) }))
  const planned = typed.map(note => ({
    ...note,
    classId: note.classId ?? expected.get(note.id) ?? classIds.concept,
  }))
  return { notes: planned, names, droppedAliases, newOptions }
}

/** Cuts off the first heading if it repeats the note's title. */
export const withoutTitle = (body: string, { title }: NamedNote): string => {
  const heading = headingOf(body)
  return titleKey(heading.title) === titleKey(title) ? body.slice(heading.length) : body
}

type FindImage = ReturnType<typeof imageFinder<ImportedImage>>

/** Reads the blocks of a note. `onMissing` is called for pictures and files that aren't in the package. */
export const blocksOf = (
  { file }: NamedNote,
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
): BlockSpec[] =>
  noteBlocks(
    body,
    {
      image: target => {
        const image = findImage(target, file.path)
        const isFile = isFileName(target) && !isImagePath(target)
        if (!image && !imageUrl(target)) {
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
    },
    { bullets },
  )
