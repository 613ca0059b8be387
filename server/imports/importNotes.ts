/** Imports the notes of another application, after telling the user what the import will bring. */
import { blockIdFor } from "#exchange/deterministicIds.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { importedLines } from "./importedLines.ts"
import { imageFinder, isImageTooLarge, storeDrawing, storeImage } from "./importImages.ts"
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

/** The most blocks in a note. A longer one would hold up other requests, and nobody could edit it. */
const mostBlocks = 10_000

const countBlocks = (specs: readonly BlockSpec[]): number =>
  specs.reduce((sum, { children = [] }) => sum + 1 + countBlocks(children), 0)

const countWebImages = (specs: readonly BlockSpec[]): number =>
  specs.reduce(
    (sum, { kind, props, children = [] }) =>
      sum + (kind === "image" && props?.src ? 1 : 0) + countWebImages(children),
    0,
  )

/** Reads every note without writing anything, and finds the images that notes show. */
const examineNotes = async ({ store, spaceId, job }: NotesTask, content: SourceContent) => {
  const plan = await planImport(store, spaceId, job, content)
  const there = new Map(
    content.images.map(file => [file.path, { assetId: "0".repeat(64), mime: "", bytes: 0 }]),
  )
  const findAnyImage = imageFinder<ImportedImage>(there)
  const shown = new Set<ImportedImage>()
  const findImage: typeof findAnyImage = (target, from) => {
    const image = findAnyImage(target, from)
    if (image) shown.add(image)
    return image
  }
  const problems: ImportProblem[] = [...content.problems]
  for (const { path, size } of content.images.filter(isImageTooLarge)) {
    problems.push({ code: "asset_too_large", detail: { path, size } })
  }
  const counts = { notes: plan.notes.length, blocks: 0, remoteImages: 0, imagesFailed: 0 }
  for (const note of plan.notes) {
    const { body, drawing } = await note.file.read()
    const missing = new Set<string>()
    const specs = blocksOf(note, body, plan.names, findImage, {
      bullets: content.bullets,
      blockId: id => id,
      onMissing: (code, path) => {
        if (missing.has(path)) return
        missing.add(path)
        if (code === "image_not_moved") counts.imagesFailed++
        problems.push({ code, detail: { name: `${note.file.path} → ${path}`, path } })
      },
    })
    for (const target of drawing?.pictures.values() ?? []) findImage(target, note.file.path)
    if (note.isGuessed) {
      problems.push({ code: "encoding_guessed", detail: { path: note.file.path } })
    }
    const blocks = countBlocks(specs) + (drawing ? 1 : 0)
    if (blocks > mostBlocks) {
      problems.push({ code: "file_too_large", detail: { path: note.file.path } })
      counts.notes--
      continue
    }
    counts.blocks += blocks
    counts.remoteImages += countWebImages(specs)
  }
  const images = content.images.filter(({ path }) => shown.has(there.get(path)!))
  for (const { path } of content.images) {
    if (!shown.has(there.get(path)!)) problems.push({ code: "image_unused", detail: { path } })
  }
  const report = {
    ...counts,
    sourceTag: content.tag,
    mergedDays: new Set(plan.notes.flatMap(({ day }) => day ?? [])).size,
    assets: shown.size,
    droppedAliases: plan.droppedAliases.slice(0, mostListed),
    problems: problems.slice(0, mostListed),
    problemCount: problems.length,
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
  const { images } = await examineNotes(task, content)
  const findImage = imageFinder(await storeImages(images, ask, tell))
  await tell({ stage: "notes", notesDone: 0, notesTotal: content.notes.length }, true)
  const plan = await planImport(store, spaceId, job, content)
  const { notes: planned, names } = plan
  const types = optionChanges(store, spaceId, plan.newOptions)
  if (types.length > 0) await ask("writePlainRows", types)
  const sourceTag = content.tag === null ? null : names.tag(content.tag)
  const now = new Date().toISOString()
  let notes: NewNote[] = []
  let bodies: NewBody[] = []
  let blocks = 0
  let blocksDone = 0
  const flush = async (): Promise<void> => {
    // A single note can name thousands of new ones.
    const named = names.takeNew().map(object => ({ ...object, changedAt: now }))
    for (let at = 0; at < named.length; at += notesPerBatch) {
      const batch = { notes: named.slice(at, at + notesPerBatch), bodies: [] }
      await ask("writeNotes", batch)
    }
    await ask("writeNotes", { notes, bodies })
    blocksDone += blocks
    notes = []
    bodies = []
    blocks = 0
  }
  const blocksTotal = Number(job.report.blocks) || 0
  for (const [index, note] of planned.entries()) {
    const { id, title, classId, aliases, day, file } = note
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
    if (size > mostBlocks) continue
    const own = note.tags.map(names.tag).filter(tag => tag !== null)
    if (day === null) {
      const tags = sourceTag === null ? own : [...own, sourceTag]
      const properties = {
        ...note.properties,
        ...(tags.length > 0 && { tags: [...new Set(tags)] }),
        ...(aliases.length > 0 && { aliases }),
      }
      const changedAt = file.changedAt > 0 ? new Date(file.changedAt).toISOString() : now
      notes.push({ id, title, classId, properties, changedAt })
    }
    const dayTags = day === null ? [] : own
    if (specs.length > 0 || dayTags.length > 0) {
      bodies.push({ objectId, dayTags, lines: importedLines(objectId, specs, names.titleOf) })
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
  return { ...job.report, blocks: blocksDone, ...found }
}
