/** Imports the notes of another application, after telling the user what the import will bring. */
import { blockIdFor } from "#exchange/deterministicIds.ts"
import { maxNoteLines } from "#exchange/importSources.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { importedLines } from "./importedLines.ts"
import { imageFinder, isImageTooLarge, storeDrawing, storeImage } from "./importImages.ts"
import type { StoredJob } from "./importJobs.ts"
import { importedId } from "./importNames.ts"
import { collectRenamed, progressTeller } from "./importReport.ts"
import type { Ask } from "./mainThreadCalls.ts"
import { optionChanges } from "./newOptions.ts"
import type { ImportedImage } from "./noteBlocks.ts"
import type { ImportProblem, SourceContent } from "./noteSources.ts"
import { blocksOf, planImport } from "./planImport.ts"
import type { ReadStore } from "./readStore.ts"
import type { ImportTask } from "./runImport.ts"
import type { NewBody, NewNote } from "./writeNotes.ts"

type NotesTask = ImportTask & { readonly store: ReadStore }

/** The most entries of a list in the report, which is synced to each device at every step. */
const mostListed = 1000

/** Counts all problems, and lists the first ones of each kind. */
const listProblems = (problems: readonly ImportProblem[]) => {
  const problemCounts: Record<string, number> = {}
  const places = problems.map(problem => {
    const place = (problemCounts[problem.code] ?? 0) + 1
    problemCounts[problem.code] = place
    return { problem, place }
  })
  const first = places.sort((a, b) => a.place - b.place).slice(0, mostListed)
  return {
    problems: first.map(({ problem }) => problem),
    problemCounts,
    problemCount: problems.length,
  }
}

const countBlocks = (specs: readonly BlockSpec[]): number =>
  specs.reduce((sum, { children = [] }) => sum + 1 + countBlocks(children), 0)

const countWebImages = (specs: readonly BlockSpec[]): number =>
  specs.reduce(
    (sum, { kind, props, children = [] }) =>
      sum + (kind === "image" && props?.src ? 1 : 0) + countWebImages(children),
    0,
  )

/** Whether the user wants notes back that were deleted here. */
const bringsBack = ({ report }: StoredJob): boolean => report.bringsBack === true

/** Reads every note without writing anything, and finds the images that notes show. */
const examineNotes = async ({ store, spaceId, job }: NotesTask, content: SourceContent) => {
  const plan = await planImport(store, spaceId, job, content)
  const there = new Map(
    content.images.map(file => [file.path, { assetId: "0".repeat(64), mime: "", bytes: 0 }]),
  )
  const findAnyImage = imageFinder<ImportedImage>(there)
  const shown = new Set<ImportedImage>()
  const shownByDeleted = new Set<ImportedImage>()
  const problems: ImportProblem[] = [...content.problems]
  for (const { path, size } of content.images.filter(isImageTooLarge)) {
    problems.push({ code: "asset_too_large", detail: { path, size } })
  }
  const days = new Set<string>()
  const counts = { notes: 0, deletedNotes: 0, blocks: 0, remoteImages: 0, imagesFailed: 0 }
  for (const note of plan.notes) {
    const isAway = note.isDeleted && !bringsBack(job)
    if (note.isDeleted) counts.deletedNotes++
    const found = isAway ? shownByDeleted : shown
    const findImage: typeof findAnyImage = (target, from) => {
      const image = findAnyImage(target, from)
      if (image) found.add(image)
      return image
    }
    const { body, drawing } = await note.file.read()
    const missing = new Map<string, ImportProblem>()
    const specs = blocksOf(note, body, plan.names, findImage, {
      bullets: content.bullets,
      blockId: id => id,
      onMissing: (code, path) =>
        missing.set(path, { code, detail: { name: `${note.file.path} → ${path}`, path } }),
    })
    for (const target of drawing?.pictures.values() ?? []) findImage(target, note.file.path)
    if (isAway) continue
    for (const problem of missing.values()) {
      if (problem.code === "image_not_moved") counts.imagesFailed++
      problems.push(problem)
    }
    if (note.isGuessed) {
      problems.push({ code: "encoding_guessed", detail: { path: note.file.path } })
    }
    const blocks = countBlocks(specs) + (drawing ? 1 : 0)
    if (blocks > maxNoteLines) {
      problems.push({ code: "note_too_long", detail: { path: note.file.path } })
      continue
    }
    counts.notes++
    if (note.day !== null) days.add(note.day)
    counts.blocks += blocks
    counts.remoteImages += countWebImages(specs)
  }
  const images = content.images.filter(({ path }) => shown.has(there.get(path)!))
  for (const { path } of content.images) {
    const image = there.get(path)!
    if (!shown.has(image) && !shownByDeleted.has(image)) {
      problems.push({ code: "image_unused", detail: { path } })
    }
  }
  const report = {
    ...counts,
    sourceTag: content.tag,
    mergedDays: days.size,
    assets: shown.size,
    droppedAliases: plan.droppedAliases.slice(0, mostListed),
    ...listProblems(problems),
  }
  return { report, images }
}

/** A damaged package is refused as a whole, before anything is written. */
export const checkNotes = async (task: NotesTask, content: SourceContent) =>
  (await examineNotes(task, content)).report

const storeImages = async (
  images: SourceContent["images"],
  ask: Ask,
  tell: ReturnType<typeof progressTeller>,
): Promise<Map<string, ImportedImage>> => {
  const stored = new Map<string, ImportedImage>()
  let assetsDone = 0
  await tell({ stage: "assets", assetsDone, assetsTotal: images.length }, true)
  for (const file of images) {
    const image = isImageTooLarge(file) ? null : await storeImage(ask, file)
    if (image) stored.set(file.path, image)
    await tell({ assetsDone: ++assetsDone })
  }
  return stored
}

/**
 * Whether an earlier version of the server, which made ids from the lines' places, has imported this text.
 */
const isSettled = (store: ReadStore, objectId: string, oldId: string): boolean => {
  const context = { objectId, part: "notes", templateLabel: "import", salt: oldId }
  return store.readRow("blocks", blockIdFor(context, "0")) !== undefined
}

/** The size of a batch. Other requests wait while it is written. */
const blocksPerBatch = 200
const notesPerBatch = 50

export const importNotes = async (task: NotesTask, content: SourceContent, ask: Ask) => {
  const { store, spaceId, job } = task
  const tell = progressTeller(ask)
  const { images, report } = await examineNotes(task, content)
  const findImage = imageFinder(await storeImages(images, ask, tell))
  await tell({ stage: "notes", notesDone: 0, notesTotal: content.notes.length }, true)
  const plan = await planImport(store, spaceId, job, content)
  const { notes: planned, names } = plan
  const types = optionChanges(store, spaceId, plan.newOptions)
  if (types.length > 0) await ask("writePlainRows", types)
  const sourceTag = content.tag === null ? null : names.tag(content.tag)
  const now = new Date().toISOString()
  /** Deleted notes and tags that the texts name. */
  const deleted = new Map<string, NewNote>()
  let notes: NewNote[] = []
  let bodies: NewBody[] = []
  let blocks = 0
  let blocksDone = 0
  const flush = async (): Promise<void> => {
    // A single note can name thousands of new ones.
    const named: NewNote[] = []
    for (const object of names.takeNew()) {
      const note = { ...object, changedAt: now }
      if (store.readRow("objects", object.id)) deleted.set(object.id, note)
      else named.push(note)
    }
    for (let at = 0; at < named.length; at += notesPerBatch) {
      const batch = { notes: named.slice(at, at + notesPerBatch), bodies: [] }
      await ask("writeNotes", batch)
    }
    await ask("writeNotes", { notes, bodies, linked: [...deleted.values()] })
    blocksDone += blocks
    notes = []
    bodies = []
    blocks = 0
  }
  const blocksTotal = Number(job.report.blocks) || 0
  for (const [index, note] of planned.entries()) {
    const { id, title, classId, aliases, day, file, isDeleted } = note
    if (isDeleted && !bringsBack(job)) continue
    const objectId = day === null ? id : names.day(day)
    if (isSettled(store, objectId, note.oldId)) continue
    const { body, drawing } = await file.read()
    const specs = blocksOf(note, body, names, findImage, {
      bullets: content.bullets,
      blockId: blockId => importedId(spaceId, "block", blockId),
    })
    const drawn =
      drawing && (await storeDrawing(ask, drawing, target => findImage(target, file.path)))
    if (drawn) specs.unshift(drawn)
    const size = countBlocks(specs)
    if (size > maxNoteLines) continue
    const own = note.tags.map(names.tag).filter(tag => tag !== null)
    if (day === null) {
      const tags = sourceTag === null ? own : [...own, sourceTag]
      const properties = {
        ...note.properties,
        ...(tags.length > 0 && { tags: [...new Set(tags)] }),
        ...(aliases.length > 0 && { aliases }),
      }
      const changedAt = file.changedAt > 0 ? new Date(file.changedAt).toISOString() : now
      notes.push({ id, title, classId, properties, changedAt, comesBack: isDeleted })
    } else if (isDeleted) {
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
    const dayTags = day === null ? [] : own
    if (specs.length > 0 || dayTags.length > 0) {
      const lines = importedLines(objectId, specs, names.titleOf)
      bodies.push({ objectId, dayTags, lines, fileId: note.fileId })
    }
    blocks += size
    if (blocks < blocksPerBatch && notes.length < notesPerBatch) continue
    await flush()
    await tell({ stage: "blocks", notesDone: index + 1, blocksDone, blocksTotal })
  }
  await flush()
  await tell({ notesDone: planned.length, blocksDone, blocksTotal: blocksDone }, true)
  const { add, found } = collectRenamed(store, job.id)
  for (const { id, title } of planned) add(id, title)
  return { ...job.report, ...(bringsBack(job) && report), blocks: blocksDone, ...found }
}
