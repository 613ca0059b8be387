/**
 * Checks an uploaded package, and imports it once its owner agrees. Both can be broken off at any
 * moment, also by a power cut, and start again from the beginning: what is there already stays.
 */
import type { BlockSpec } from "#model/blocks/block.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ImportProgress } from "#settings/import/importSources.ts"
import { createTurns } from "../http/turns.ts"
import { createBreaks } from "../read/createBreaks.ts"
import { spacesOfUser } from "../store/accounts.ts"
import type { Store } from "../store/openStore.ts"
import { storeDrawing } from "./drawings.ts"
import { imageFinder, isImageTooLarge, storeImage } from "./importImages.ts"
import { changeJob, readJob, type StoredJob, workingJobs } from "./importJobRows.ts"
import { importLibrary, libraryReport } from "./importLibrary.ts"
import { importedId } from "./importNames.ts"
import { openLibrary } from "./libraryFiles.ts"
import type { ImportedImage } from "./noteBlocks.ts"
import {
  type ImportProblem,
  type NoteSource,
  readSource,
  type SourceContent,
} from "./noteSources.ts"
import { type ImportPackage, openPackage, PackageRefused } from "./openPackage.ts"
import { packagesOf } from "./packageStore.ts"
import { blocksOf, planImport } from "./planImport.ts"
import {
  type ImportBatch,
  type NewBody,
  type NewNote,
  type Renamed,
  writeNotes,
} from "./writeNotes.ts"

/** Thrown where the job is gone, or the server ends. */
class Cancelled extends Error {}

const mostListed = 200

/** A longer note would keep everybody waiting while it is written, and nobody could edit it. */
const mostBlocks = 10_000

const countBlocks = (specs: readonly BlockSpec[]): number =>
  specs.reduce((sum, { children = [] }) => sum + 1 + countBlocks(children), 0)

const countWebImages = (specs: readonly BlockSpec[]): number =>
  specs.reduce(
    (sum, { kind, props, children = [] }) =>
      sum + (kind === "image" && props?.src ? 1 : 0) + countWebImages(children),
    0,
  )

const html = /<(?:div|span|table|iframe|details|font|img|video|audio|center|sup|sub)\b/i

const requireJob = (store: Store, id: string): void => {
  if (!store.db.open || !readJob(store, id)) throw new Cancelled()
}

const spaceOf = (store: Store, userId: string): string => {
  const [spaceId] = spacesOfUser(store, userId)
  if (spaceId === undefined) throw new Error(`${userId} has no space`)
  return spaceId
}

const readNotes = async (opened: ImportPackage, source: NoteSource): Promise<SourceContent> => {
  const content = await readSource(opened, source)
  if (content.notes.length === 0) throw new PackageRefused("empty_package")
  return content
}

/** Reads every note, so that a damaged package is refused before anything of it is written. */
const checkNotes = async (
  store: Store,
  job: StoredJob,
  source: NoteSource,
  opened: ImportPackage,
): Promise<void> => {
  const content = await readNotes(opened, source)
  const spaceId = spaceOf(store, job.userId)
  const plan = await planImport(store, spaceId, job.source, content)
  const there = new Map(
    content.images.map(file => [file.path, { assetId: "0".repeat(64), mime: "", bytes: 0 }]),
  )
  const findImage = imageFinder<ImportedImage>(there)
  const problems: ImportProblem[] = [...content.problems]
  for (const { path, size } of content.images.filter(isImageTooLarge)) {
    problems.push({ code: "asset_too_large", detail: { path, size } })
  }
  const withHtml: string[] = []
  const counts = { notes: plan.notes.length, blocks: 0, remoteImages: 0, imagesFailed: 0 }
  for (const note of plan.notes) {
    requireJob(store, job.id)
    const { body, drawing } = await note.file.read()
    const specs = blocksOf(note, body, plan.names, findImage, {
      bullets: content.bullets,
      blockId: id => id,
      onMissing: path => {
        counts.imagesFailed++
        problems.push({ code: "image_not_moved", detail: { path } })
      },
    })
    const blocks = countBlocks(specs) + (drawing ? 1 : 0)
    if (blocks > mostBlocks) {
      problems.push({ code: "file_too_large", detail: { path: note.file.path } })
      counts.notes--
      continue
    }
    counts.blocks += blocks
    counts.remoteImages += countWebImages(specs)
    if (html.test(body)) withHtml.push(note.file.path)
  }
  const isFolder = job.source === "logseq" || job.source === "obsidian"
  if (isFolder && withHtml.length > 0) {
    const detail = { count: withHtml.length, samples: withHtml.slice(0, 20) }
    problems.unshift({ code: `${job.source}_html`, detail })
  }
  const report = {
    ...counts,
    sourceTag: content.tag,
    mergedDays: new Set(plan.notes.flatMap(({ day }) => day ?? [])).size,
    assets: content.images.length,
    droppedAliases: plan.droppedAliases.slice(0, mostListed),
    problems: problems.slice(0, mostListed),
    problemCount: problems.length,
  }
  changeJob(store, job.id, { status: "ready", report })
}

/** Devices needn't hear of every single note. */
const progressOf = (store: Store, jobId: string) => {
  let progress: ImportProgress = {}
  let toldAt = 0
  return (change: ImportProgress, isLast = false): void => {
    progress = { ...progress, ...change }
    if (!isLast && Date.now() - toldAt < 700) return
    toldAt = Date.now()
    requireJob(store, jobId)
    changeJob(store, jobId, { progress })
  }
}

const storeImages = async (
  store: Store,
  job: StoredJob,
  { images }: SourceContent,
  tell: ReturnType<typeof progressOf>,
): Promise<Map<string, ImportedImage>> => {
  const stored = new Map<string, ImportedImage>()
  let assetsDone = 0
  tell({ stage: "assets", assetsDone, assetsTotal: images.length }, true)
  for (const file of images) {
    const image = isImageTooLarge(file) ? null : await storeImage(store, job.userId, file)
    if (image) stored.set(file.path, image)
    tell({ assetsDone: ++assetsDone })
  }
  return stored
}

const renamedPart = (renamed: readonly Renamed[]) => ({
  renamed: renamed.slice(0, mostListed),
  renamedCount: renamed.length,
})

const blocksPerBatch = 600
const notesPerBatch = 100

const writeAllNotes = async (
  store: Store,
  job: StoredJob,
  source: NoteSource,
  opened: ImportPackage,
): Promise<void> => {
  const content = await readNotes(opened, source)
  const tell = progressOf(store, job.id)
  const spaceId = spaceOf(store, job.userId)
  const findImage = imageFinder(await storeImages(store, job, content, tell))
  tell({ stage: "notes", notesDone: 0, notesTotal: content.notes.length }, true)
  const { notes: planned, names } = await planImport(store, spaceId, job.source, content)
  const sourceTag = content.tag === null ? null : names.tag(content.tag)
  const now = new Date().toISOString()
  const renamed: Renamed[] = []
  let notes: NewNote[] = []
  let bodies: NewBody[] = []
  let blocks = 0
  let blocksDone = 0
  const takeBreak = createBreaks()
  const add = async (part: Pick<ImportBatch, "notes" | "bodies">): Promise<void> => {
    requireJob(store, job.id)
    renamed.push(...writeNotes(store, job.userId, { jobId: job.id, spaceId, ...part }))
    await takeBreak()
  }
  const flush = async (): Promise<void> => {
    // One note can name thousands of others.
    const named = names.takeNew().map(object => ({ ...object, changedAt: now }))
    for (let at = 0; at < named.length; at += notesPerBatch) {
      await add({ notes: named.slice(at, at + notesPerBatch), bodies: [] })
    }
    await add({ notes, bodies })
    blocksDone += blocks
    notes = []
    bodies = []
    blocks = 0
  }
  const blocksTotal = Number(job.report.blocks) || 0
  for (const [index, note] of planned.entries()) {
    const { id, title, aliases, day, file } = note
    const { body, drawing } = await file.read()
    const specs = blocksOf(note, body, names, findImage, {
      bullets: content.bullets,
      blockId: blockId => importedId(spaceId, "block", blockId),
    })
    const drawn =
      drawing &&
      (await storeDrawing(store, job.userId, drawing, target => findImage(target, file.path)))
    if (drawn) specs.unshift(drawn)
    const size = countBlocks(specs)
    if (size > mostBlocks) continue
    const tags = [...note.tags.map(names.tag), sourceTag].filter(tag => tag !== null)
    if (day === null) {
      const properties = {
        ...(tags.length > 0 && { tags: [...new Set(tags)] }),
        ...(aliases.length > 0 && { aliases }),
      }
      const changedAt = file.changedAt > 0 ? new Date(file.changedAt).toISOString() : now
      notes.push({ id, title, classId: classIds.concept, properties, changedAt })
    }
    const objectId = day === null ? id : names.day(day)
    if (specs.length > 0) bodies.push({ objectId, origin: id, isDay: day !== null, blocks: specs })
    blocks += size
    if (blocks < blocksPerBatch && notes.length < notesPerBatch) continue
    await flush()
    tell({ stage: "blocks", notesDone: index + 1, blocksDone, blocksTotal })
  }
  await flush()
  tell({ notesDone: planned.length, blocksDone, blocksTotal: blocksDone }, true)
  const report = {
    ...job.report,
    blocks: blocksDone,
    ...renamedPart(renamed),
  }
  changeJob(store, job.id, { status: "done", report, error: null })
}

const checkLibrary = async (store: Store, job: StoredJob, opened: ImportPackage): Promise<void> => {
  const report = await libraryReport(await openLibrary(opened))
  changeJob(store, job.id, { status: "ready", report })
}

const writeLibrary = async (store: Store, job: StoredJob, opened: ImportPackage): Promise<void> => {
  const { id: jobId, userId, report } = job
  const target = {
    store,
    userId,
    jobId,
    spaceId: spaceOf(store, userId),
    tell: progressOf(store, jobId),
  }
  const totals = { notes: Number(report.notes) || 0, blocks: Number(report.blocks) || 0 }
  const renamed = await importLibrary(target, await openLibrary(opened), totals)
  changeJob(store, jobId, {
    status: "done",
    report: { ...report, ...renamedPart(renamed) },
    error: null,
  })
}

const work = async (store: Store, job: StoredJob): Promise<void> => {
  const { source } = job
  const isCheck = job.status === "checking"
  // Nothing is known of what its files hold beyond two names.
  if (source === "tamblesorin") throw new PackageRefused("format_unknown")
  const opened = await openPackage(packagesOf(store).pathOf(job.id), job.size)
  try {
    if (source === "plenk-os") await (isCheck ? checkLibrary : writeLibrary)(store, job, opened)
    else await (isCheck ? checkNotes : writeAllNotes)(store, job, source, opened)
  } finally {
    opened.close()
  }
  if (!isCheck) await packagesOf(store).remove(job.id)
}

/** One at a time: reading a large package takes all that the server has. */
const turns = createTurns()

const run = async (store: Store, jobId: string): Promise<void> => {
  const job = store.db.open ? readJob(store, jobId) : null
  if (!job || (job.status !== "checking" && job.status !== "importing")) return
  const isCheck = job.status === "checking"
  try {
    await work(store, job)
  } catch (error) {
    // The next start goes on with it.
    if (error instanceof Cancelled || !store.db.open) return
    const isRefused = error instanceof PackageRefused
    if (!isRefused) console.error("[import]", jobId, error)
    changeJob(store, jobId, {
      status: isCheck ? "rejected" : "failed",
      error: isRefused ? error.reason : "server_error",
    })
  }
}

export const startImportWork = (store: Store, jobId: string): void => {
  void turns.take("all", () => run(store, jobId))
}

/** Goes on with what the server was doing when it ended. */
export const resumeImports = (store: Store): void => {
  for (const { id } of workingJobs(store)) startImportWork(store, id)
}
