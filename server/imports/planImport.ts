/** Reads a whole package to know what an import will bring, before anything is written. */
import { createHash } from "node:crypto"
import { posix } from "node:path"
import type { BlockSpec } from "#model/blocks/block.ts"
import { imageUrl } from "#model/links/httpUrl.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import type { imageFinder } from "./importImages.ts"
import type { StoredJob } from "./importJobRows.ts"
import { createImportNames, type ImportNames, importedId } from "./importNames.ts"
import { type ImportedImage, noteBlocks } from "./noteBlocks.ts"
import { fieldsAsCode } from "./noteFields.ts"
import { type NoteProperties, propertyReader } from "./noteProperties.ts"
import type { SourceContent, SourceNote } from "./noteSources.ts"
import { firstHeading, type NoteText, withoutExtension } from "./noteText.ts"
import type { ReadStore } from "./readStore.ts"

interface ReadNote extends Omit<NoteText, "body" | "drawing"> {
  /** Behind its blocks, such as "^1a2b3c". */
  readonly marks: readonly string[]
  readonly file: SourceNote
  /** Of its file with everything in it. */
  readonly digest: string
}

interface NamedNote extends ReadNote {
  /** Of the object; a day's journal has that of its date. */
  readonly id: string
  /** What an earlier version of the server made the ids of a note and its lines of. */
  readonly oldId: string
}

interface PlannedNote extends NamedNote, NoteProperties {
  readonly classId: string
}

/** The same folder has the same name each time. */
type ImportedFolder = Pick<StoredJob, "source" | "fileName">

interface ImportPlan {
  readonly notes: readonly PlannedNote[]
  readonly names: ImportNames
  readonly droppedAliases: readonly string[]
}

/** Notes of one name in several folders go by their paths. */
const withClearTitles = (notes: readonly ReadNote[]): ReadNote[] => {
  const counts = new Map<string, number>()
  for (const { title } of notes) counts.set(titleKey(title), (counts.get(titleKey(title)) ?? 0) + 1)
  return notes.map(note =>
    note.day === null && counts.get(titleKey(note.title))! > 1
      ? { ...note, title: withoutExtension(note.file.path) }
      : note,
  )
}

/**
 * The notes that earlier imports of the same folder brought, by their titles: a file may have moved, and
 * of a note that was only linked there may be a file by now.
 */
const earlierNotes = ({ db }: ReadStore, spaceId: string, { source, fileName }: ImportedFolder) =>
  new Map(
    db
      .prepare<string[], { id: string; title: string }>(
        `SELECT objects.id, title FROM objects JOIN import_jobs ON import_jobs.id = import_job_id
         WHERE space_id = ? AND source = ? AND file_name = ? AND class_id NOT IN (?, ?)
           AND objects.deleted_at IS NULL AND purged_at IS NULL ORDER BY objects.created_at DESC`,
      )
      .all(spaceId, source, fileName, classIds.tag, classIds.dailyNote)
      .map(({ id, title }) => [titleKey(title), id]),
  )

/** The note that an earlier import made of the file, or an id for a new one. */
const noteFinder = (store: ReadStore, spaceId: string, folder: ImportedFolder) => {
  const { source, fileName } = folder
  const earlier = earlierNotes(store, spaceId, folder)
  const taken = new Set<string>()
  return (note: ReadNote): NamedNote => {
    const { path } = note.file
    const usual = importedId(spaceId, source, fileName, path)
    const oldId = importedId(spaceId, source, path, note.digest)
    const known = [usual, oldId].find(id => store.readRow("objects", id) !== undefined)
    const found = known ?? earlier.get(titleKey(note.title)) ?? usual
    const id = taken.has(found) ? usual : found
    if (note.day === null) taken.add(id)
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
  const notes = withClearTitles(read).map(noteFinder(store, spaceId, folder))
  const idOf = ({ id, day }: NamedNote) => (day === null ? id : names.day(day))
  for (const note of notes) {
    names.claimFile(note.file.path, idOf(note))
    names.claim(note.title, idOf(note), note.day ?? note.title)
    // A power at the end of a line is no mark.
    for (const mark of note.marks) {
      if (linkedMarks.has(mark)) names.markedBlocks.add(idOf(note) + mark)
    }
  }
  // Drawings are linked with a part of their ending.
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
  // Whoever is somebody's author is a person, unless the note itself says something else.
  const expected = new Map<string, string>()
  const readProperties = propertyReader(store, spaceId, names, (id, classId) => {
    if (!expected.has(id)) expected.set(id, classId)
  })
  const typed = named.map(note => ({ ...note, ...readProperties(note) }))
  const planned = typed.map(note => ({
    ...note,
    classId: note.classId ?? expected.get(note.id) ?? classIds.concept,
  }))
  return { notes: planned, names, droppedAliases }
}

/** Many files begin with their own name, which stands above the note already. */
export const withoutTitle = (body: string, { title }: NamedNote): string => {
  const [whole = "", heading = ""] = firstHeading.exec(body) ?? []
  return titleKey(heading) === titleKey(title) ? body.slice(whole.length) : body
}

type FindImage = ReturnType<typeof imageFinder<ImportedImage>>

/** Hears of pictures that the package doesn't have. */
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
    readonly onMissing?: (target: string) => void
  },
): BlockSpec[] =>
  noteBlocks(
    body,
    {
      image: target => {
        const image = findImage(target, file.path)
        if (!image && !imageUrl(target)) onMissing(target)
        return image
      },
      file: target => names.file(target, file.path),
      note: name => names.note(name, file.path),
      tag: names.tag,
      titleOf: names.titleOf,
      block: blockId,
      marked: (noteId, mark) =>
        names.markedBlocks.has(noteId + mark) ? blockId(noteId + mark) : null,
    },
    { bullets },
  )
