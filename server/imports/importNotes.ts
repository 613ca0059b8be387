/** Imports the notes of another application, after telling the user what the import will bring. */
import { importedId } from "#exchange/deterministicIds.ts"
import { countBlocks, type ImportedImage } from "#exchange/foreignNotes/noteBlocks.ts"
import { noonOf } from "#exchange/foreignNotes/noteTimes.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { titlePathSteps } from "#model/titles/titlePaths.ts"
import { finish } from "../fairness/groupCommit.ts"
import { redirectTarget } from "../links/redirects.ts"
import { createRowDraft } from "../upload/rowDraft.ts"
import { type AssetWriter, createAssetWriter } from "./assetWriter.ts"
import { type ImportedLine, importedLines, recogniseLines } from "./importedLines.ts"
import {
  type FindImage,
  type ImageFile,
  imageFinder,
  isImageTooLarge,
  storeDrawing,
  storeImage,
  writtenImage,
} from "./importImages.ts"
import type { StoredJob } from "./importJobs.ts"
import {
  collectRenamed,
  listProblems,
  mostListed,
  progressTeller,
  withShortNames,
} from "./importReport.ts"
import { keptImages } from "./keptImages.ts"
import { optionChanges } from "./newOptions.ts"
import type { ImportProblem, SourceContent } from "./noteSources.ts"
import { blocksOf, type PlannedNote, planImport } from "./planImport.ts"
import type { ReadStore } from "./readStore.ts"
import type { ImportTask } from "./runImport.ts"
import type { Ask } from "./serverCalls.ts"
import type { NewBody, NewNote } from "./writeNotes.ts"

type NotesTask = ImportTask & { readonly store: ReadStore }

const countWebImages = (specs: readonly BlockSpec[]): number =>
  specs.reduce(
    (sum, { kind, props, children = [] }) =>
      sum + (kind === "image" && props?.src ? 1 : 0) + countWebImages(children),
    0,
  )

/** Whether the user wants notes back that were deleted here. */
const bringsBack = ({ report }: StoredJob): boolean => report.bringsBack === true

/**
 * Reads every note without writing anything. A damaged package is refused as a whole, before the user is
 * asked.
 */
export const checkNotes = async ({ store, spaceId, job }: NotesTask, content: SourceContent) => {
  const plan = await planImport(store, spaceId, job, content)
  const newImage = (): ImportedImage => ({ assetId: "0".repeat(64), mime: "", bytes: 0 })
  const images = new Map(content.images.map(file => [file.path, newImage()]))
  const findImage = imageFinder<ImportedImage>(images, content.linksByName)
  const kept = await keptImages(store, spaceId, job, plan.notes)
  const findKept = imageFinder(kept, content.linksByName)
  const shown = new Set<ImportedImage>()
  const shownByDeleted = new Set<ImportedImage>()
  const problems: ImportProblem[] = [...content.problems]
  for (const path of plan.tooLong) problems.push({ code: "note_too_long", detail: { path } })
  const days = new Set<string>()
  const counts = { notes: 0, deletedNotes: 0, blocks: 0, remoteImages: 0, imagesFailed: 0 }
  for (const note of plan.notes) {
    const found = note.isDeleted ? shownByDeleted : shown
    const findShown: typeof findImage = (target, from, isName) => {
      const image = writtenImage(target) ? newImage() : findImage(target, from, isName)
      if (image) found.add(image)
      return image ?? findKept(target, from, isName)
    }
    const { body, drawing } = await note.file.read()
    const missing = new Map<string, ImportProblem>()
    const { blocks } = blocksOf(note, body, plan.names, findShown, {
      bullets: content.bullets,
      blockId: id => id,
      onMissing: (code, path) =>
        missing.set(path, { code, detail: { name: `${note.file.path} → ${path}`, path } }),
    })
    for (const target of drawing?.pictures.values() ?? []) findShown(target, note.file.path, true)
    if (note.isDeleted) {
      counts.deletedNotes++
      continue
    }
    for (const problem of missing.values()) {
      if (problem.code === "image_not_moved") counts.imagesFailed++
      // At once, since a thousand long names could take more memory than there is.
      problems.push(withShortNames(problem))
    }
    if (note.isGuessed) {
      problems.push({ code: "encoding_guessed", detail: { path: note.file.path } })
    }
    for (const tag of note.tags) plan.names.tag(tag)
    counts.notes++
    if (note.day !== null) days.add(note.day)
    counts.blocks += countBlocks(blocks) + (drawing ? 1 : 0)
    counts.remoteImages += countWebImages(blocks)
  }
  for (const name of plan.names.tooLong) problems.push({ code: "item_too_long", detail: { name } })
  for (const file of content.images) {
    const { path, size } = file
    const image = images.get(path)!
    if (isImageTooLarge(file)) {
      problems.push({ code: "asset_too_large", detail: { path, size } })
      shown.delete(image)
    } else if (!shown.has(image) && !shownByDeleted.has(image)) {
      problems.push({ code: "image_unused", detail: { path } })
    }
  }
  return {
    ...counts,
    sourceTag: content.tag,
    mergedDays: days.size,
    assets: shown.size,
    droppedAliases: plan.droppedAliases.slice(0, mostListed),
    ...listProblems(problems),
  }
}

/** Stores the images of a package as soon as a note shows them. `kept` are those of earlier imports. */
const createImageStoring = (
  { images, linksByName }: SourceContent,
  assets: AssetWriter,
  kept: ReadonlyMap<string, ImportedImage>,
) => {
  const findKept = imageFinder(kept, linksByName)
  const findInFolder = imageFinder(new Map(images.map(file => [file.path, file])), linksByName)
  const findFile: FindImage<ImageFile> = (target, from, isName) =>
    writtenImage(target) ?? findInFolder(target, from, isName)
  /** By their paths. Null for files that are no pictures, or too large. */
  const stored = new Map<string, ImportedImage | null>()
  let stores = 0
  const findStored: FindImage<ImportedImage> = (target, from, isName) => {
    const file = findFile(target, from, isName)
    return file ? (stored.get(file.path) ?? null) : findKept(target, from, isName)
  }
  /** Reads a text again if it shows images that weren't stored yet. */
  const read = async <Content>(
    readContent: (find: FindImage<ImportedImage>) => Content,
  ): Promise<Content> => {
    const wanted = new Map<string, ImageFile>()
    const content = readContent((target, from, isName) => {
      const file = findFile(target, from, isName)
      if (file && !stored.has(file.path)) wanted.set(file.path, file)
      return findStored(target, from, isName)
    })
    for (const [path, file] of wanted) {
      const isStored = !isImageTooLarge(file)
      stored.set(path, isStored ? await storeImage(assets, file) : null)
      if (isStored) stores++
    }
    return wanted.size > 0 ? readContent(findStored) : content
  }
  const count = () => stores
  const all = () =>
    [...new Map([...kept, ...stored])].flatMap(([path, image]) =>
      image ? [[path, image] as const] : [],
    )
  return { read, findStored, count, all }
}

type ReadLines = (
  note: PlannedNote,
  lineIds?: ReadonlyMap<string, string>,
) => Promise<{ readonly lines: readonly ImportedLine[]; readonly layout: "document" | null }>

/**
 * Finds the present ids of lines, by those that links to them have. They differ if the line was imported
 * before there was a link. All are needed at once, since links also lead to later notes.
 */
const findLineIds = async (
  { store, spaceId, job: { userId } }: NotesTask,
  notes: Iterable<PlannedNote>,
  readLines: ReadLines,
): Promise<ReadonlyMap<string, string>> => {
  const lineIds = new Map<string, string>()
  for (const note of notes) {
    if (!note.hasLinkedLines || !store.readRow("objects", note.objectId)) continue
    const rows = createRowDraft(store, { userId, spaces: new Set([spaceId]) })
    const objectId = redirectTarget(rows, note.objectId) ?? note.objectId
    const { lines } = await readLines(note)
    const file = { objectId, lines, fileId: note.fileId, besides: note.besides }
    for (const [{ id }, row] of finish(recogniseLines({ rows, store }, file)).known) {
      // Two files can have lines with the same id. The first one keeps it.
      if (id !== undefined && !lineIds.has(id)) lineIds.set(id, row.id)
    }
  }
  return lineIds
}

/** The size of a batch. Other requests wait while it is written. */
const blocksPerBatch = 200
const notesPerBatch = 50

export const importNotes = async (task: NotesTask, content: SourceContent, ask: Ask) => {
  const { store, spaceId, job } = task
  const tell = progressTeller(ask)
  const assets = await createAssetWriter(task, ask)
  const assetsTotal = Number(job.report.assets) || 0
  const start = { assetsDone: 0, assetsTotal, notesDone: 0, notesTotal: content.notes.length }
  await tell({ stage: "notes", ...start }, true)
  const plan = await planImport(store, spaceId, job, content)
  const { notes: planned, names } = plan
  const kept = [...(await keptImages(store, spaceId, job, planned))]
  const present = kept.filter(([, { assetId }]) => assets.has(assetId))
  const images = createImageStoring(content, assets, new Map(present))
  const readLines: ReadLines = async (note, lineIds) => {
    const { file } = note
    const { body, drawing } = await file.read()
    const { blocks, layout } = await images.read(findImage => {
      for (const target of drawing?.pictures.values() ?? []) findImage(target, file.path, true)
      return blocksOf(note, body, names, findImage, {
        bullets: content.bullets,
        blockId: blockId => importedId(spaceId, "block", blockId),
      })
    })
    const drawn =
      drawing &&
      (await storeDrawing(assets, drawing, target => images.findStored(target, file.path, true)))
    const specs = drawn ? [drawn, ...blocks] : blocks
    return { layout, lines: importedLines(note.objectId, specs, names.titleOf, lineIds) }
  }
  /** The notes to write. The others aren't even read, since that would make notes for their links. */
  const wanted = new Set(planned.filter(({ isDeleted }) => !isDeleted || bringsBack(job)))
  // Links to lines of notes that stay away lead to the note, unless an earlier import has made the line.
  for (const { objectId, marks, headings } of planned.filter(note => !wanted.has(note))) {
    const isMissing = (key: string): boolean =>
      store.readRow("blocks", importedId(spaceId, "block", key)) === undefined
    for (const mark of marks.map(each => objectId + each)) {
      if (isMissing(mark)) names.markedBlocks.delete(mark)
    }
    for (const heading of headings.map(anchor => `${objectId}#${anchor}`)) {
      if (isMissing(heading)) names.headings.delete(heading)
    }
  }
  const lineIds = await findLineIds(task, wanted, readLines)
  const types = optionChanges(store, spaceId, plan.newOptions)
  if (types.length > 0) await ask("writePlainRows", types)
  const sourceTag = content.tag === null ? null : names.tag(content.tag)
  const now = new Date().toISOString()
  /** Deleted notes and tags that the texts name. */
  const deleted = new Map<string, NewNote>()
  let notes: NewNote[] = []
  let bodies: NewBody[] = []
  /** The ids of the tags that stand for folders. */
  const folders = new Set<string>()
  let blocks = 0
  let blocksDone = 0
  const blocksTotal = Number(job.report.blocks) || 0
  let writing = Promise.resolve()
  /** Begins to write all notes that were read, once the ones before them are written. */
  const flush = async (notesDone: number): Promise<void> => {
    await assets.flush()
    const named: NewNote[] = []
    for (const object of names.takeNew()) {
      const { date } = object.properties
      const isPast = isDayString(date) && noonOf(date) < now
      const note = { ...object, changedAt: isPast ? noonOf(date) : now }
      const isDeleted = store.readRow("objects", object.id)
      if (isDeleted) deleted.set(object.id, note)
      else named.push(note)
    }
    const batch = { notes, bodies, linked: [...deleted.values()], folders: [...folders] }
    const size = blocks
    const assetsDone = images.count()
    notes = []
    bodies = []
    folders.clear()
    blocks = 0
    const write = async () => {
      // A single note can name thousands of new ones.
      for (let at = 0; at < named.length; at += notesPerBatch) {
        await ask("writeNotes", { notes: named.slice(at, at + notesPerBatch), bodies: [] })
      }
      await ask("writeNotes", batch)
      blocksDone += size
      await tell({ stage: "blocks", assetsDone, notesDone, blocksDone, blocksTotal })
    }
    await writing
    writing = write()
  }
  for (const [index, note] of planned.entries()) {
    if (!wanted.has(note)) continue
    // What another file has brought into the same day is only known once that is written.
    const isShared = note.besides.length > 0
    if (isShared && bodies.some(({ objectId }) => objectId === note.objectId)) await flush(index)
    const { id, objectId, title, classId, aliases, day, file, isDeleted, keepsHead } = note
    // Also without any lines, as the file can have had some in its last import.
    const { lines, layout } = await readLines(note, lineIds)
    const ownTags = keepsHead ? [] : note.tags
    const own = ownTags.map(tag => names.tag(tag)).filter(tag => tag !== null)
    if (day === null && !keepsHead) {
      const above = note.folder ? titlePathSteps(note.folder).map(step => names.tag(step.path)) : []
      for (const tag of above) if (tag !== null) folders.add(tag)
      // An export uses the first folder among the tags.
      const tags = [above.at(-1), ...own, sourceTag].filter(tag => tag != null)
      const properties = {
        ...note.properties,
        ...(tags.length > 0 && { tags: [...new Set(tags)] }),
        ...(aliases.length > 0 && { aliases }),
        ...(layout && { layout }),
      }
      const { createdAt } = note
      const fileTime = file.changedAt > 0 ? new Date(file.changedAt).toISOString() : now
      const written = note.changedAt ?? fileTime
      const changedAt = createdAt && createdAt > written ? createdAt : written
      const object = { id, title, classId, properties }
      notes.push({ ...object, createdAt, changedAt, comesBack: isDeleted })
    } else if (day !== null && isDeleted) {
      const properties = { date: day }
      notes.push({
        id: objectId,
        title: day,
        classId: classIds.dailyNote,
        properties,
        changedAt: now,
        comesBack: true,
      })
    }
    const ofDay = day !== null && { dayTags: own, dayLayout: layout }
    bodies.push({ objectId, ...ofDay, lines, fileId: note.fileId, besides: note.besides })
    blocks += countBlocks(lines)
    if (blocks < blocksPerBatch && notes.length < notesPerBatch) continue
    await flush(index + 1)
  }
  await flush(planned.length)
  await writing
  if (images.count() > 0) await ask("keepImages", images.all())
  const end = { assetsDone: assetsTotal, notesDone: planned.length, blocksTotal: blocksDone }
  await tell({ ...end, blocksDone }, true)
  const { add, found } = collectRenamed(store, job.id)
  for (const { id, title } of planned) add(id, title)
  const { notes: others, deletedNotes } = job.report
  const total = Number(others) + (bringsBack(job) ? Number(deletedNotes) : 0)
  return { ...job.report, notes: total, blocks: blocksDone, ...found }
}
