/** Imports an exported library into another one, or back into the same one. */
import { sniffImageMime } from "#exchange/imageType.ts"
import { fileSizeLimit } from "#exchange/serverTerms.ts"
import { sceneMime } from "#model/kinds/diagramScene.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { RowOp } from "../upload/checkRowOp.ts"
import { createAssetWriter } from "./assetWriter.ts"
import { collectRenamed, listProblems, progressTeller } from "./importReport.ts"
import type { LibraryFiles } from "./libraryFiles.ts"
import { PackageRefused } from "./openPackage.ts"
import {
  linesToWrite,
  objectsToWrite,
  plainRowsToWrite,
  planLibrary,
  unsentToWrite,
} from "./planLibrary.ts"
import type { ReadStore } from "./readStore.ts"
import type { ImportTask } from "./runImport.ts"
import type { Ask } from "./serverCalls.ts"

/**
 * Counts what a package holds, reading its rows one by one. Tags don't count as notes, but notes
 * in the trash do: Home, Plan, a trashed Old and a tag give 3 notes, 1 of them trashed.
 */
export const libraryReport = async (library: LibraryFiles) => {
  const counts = { notes: 0, trashed: 0, blocks: 0, classes: 0, settings: false }
  for await (const { class_id: classId, deleted_at: deletedAt } of library.rows("objects")) {
    if (classId === classIds.tag) continue
    counts.notes++
    if (deletedAt) counts.trashed++
  }
  for await (const _ of library.rows("blocks")) counts.blocks++
  for await (const _ of library.rows("object_classes")) counts.classes++
  for await (const _ of library.rows("space_settings")) counts.settings = true
  return { ...counts, assets: library.assets.size }
}

/**
 * A type known from the library wins over a look at the bytes. Otherwise image signatures are
 * tried, then the start of a drawing's JSON. Latin-1 makes one character of each byte, so the cut
 * at 200 bytes can't split one.
 */
const mimeOf = (bytes: Buffer, known: string | undefined): string => {
  const start = bytes.subarray(0, 200).toString("latin1").trimStart()
  if (known !== undefined) return known
  const isScene = start.startsWith("{") && start.includes("excalidraw")
  return sniffImageMime(bytes) ?? (isScene ? sceneMime : "application/octet-stream")
}

/** The largest batch, in characters. The server reads a batch in one go, while other requests wait. */
const mostCharacters = 1024 ** 2

const lengthOf = ({ values, before }: RowOp): number =>
  [...Object.values(values), ...Object.values(before)].reduce<number>(
    (sum, value) => sum + String(value).length,
    0,
  )

/**
 * Groups items until there are as many as allowed or their text reaches the limit: with a most of
 * 100, 250 short items come as 100, 100 and 50. The item that reaches the limit is still included,
 * so a batch can exceed it by that item. No items give no batch.
 */
async function* inBatches<T extends { readonly op: RowOp }>(
  items: AsyncIterable<T>,
  most: number,
): AsyncGenerator<T[]> {
  let batch: T[] = []
  let length = 0
  for await (const item of items) {
    batch.push(item)
    length += lengthOf(item.op)
    if (batch.length < most && length < mostCharacters) continue
    yield batch
    batch = []
    length = 0
  }
  if (batch.length > 0) yield batch
}

/** Writes each batch while the next one is read. */
const writeWhileReading = async <T>(
  batches: AsyncIterable<T>,
  write: (batch: T) => Promise<void>,
): Promise<void> => {
  // At most one write runs at a time, and batches are written in order. A failed write is thrown
  // at the next await, before another batch is written.
  let writing = Promise.resolve()
  for await (const batch of batches) {
    await writing
    writing = write(batch)
  }
  await writing
}

/**
 * Writes in a fixed order: files, objects, lines, unsent changes, then the remaining rows. The
 * plan is made before anything is written.
 */
export const importLibrary = async (
  task: ImportTask & { readonly store: ReadStore },
  files: LibraryFiles,
  ask: Ask,
) => {
  const { store, spaceId, job } = task
  const tell = progressTeller(ask)
  const notesTotal = Number(job.report.notes) || 0
  const blocksTotal = Number(job.report.blocks) || 0
  const plan = await planLibrary(store, spaceId, files)

  let assetsDone = 0
  await tell({ stage: "assets", assetsDone, assetsTotal: files.assets.size }, true)
  const assets = await createAssetWriter(task, ask)
  for (const [id, file] of files.assets) {
    // Empty and too large files are skipped but still counted, so the progress reaches its total.
    const isFile = file.size > 0 && file.size <= fileSizeLimit
    if (isFile && !assets.has(id)) {
      const bytes = await file.read()
      const stored = await assets.add(bytes, mimeOf(bytes, plan.mimes.get(id)))
      if (stored !== id) throw new PackageRefused("corrupt_package")
    }
    await tell({ assetsDone: ++assetsDone })
  }
  await assets.flush()

  // Filled from the answers while objects are written, and then used to choose the lines. The
  // objects must therefore be finished first.
  const newNotes = new Set<string>()
  let notesDone = 0
  await tell({ stage: "notes", assetsDone, notesDone, notesTotal }, true)
  await writeWhileReading(inBatches(objectsToWrite(plan), 100), async objects => {
    for (const id of await ask("writeLibraryObjects", objects)) newNotes.add(id)
    notesDone += objects.length
    // The total leaves out tags and is 0 without a usable report, so the count is capped.
    await tell({ notesDone: Math.min(notesDone, notesTotal) })
  })

  let blocksDone = 0
  await tell({ stage: "blocks", notesDone: notesTotal, blocksDone, blocksTotal }, true)
  await writeWhileReading(inBatches(linesToWrite(plan, newNotes), 200), async lines => {
    await ask("writeLibraryLines", lines)
    blocksDone += lines.length
    await tell({ blocksDone })
  })
  for await (const changes of inBatches(unsentToWrite(plan), 200)) {
    await ask("writeUnsent", changes)
  }
  for await (const rows of inBatches(plainRowsToWrite(plan), 200)) {
    await ask("writePlainRows", rows)
  }
  // Fewer lines may have been written than the report counted, so the progress is set to its end.
  await tell({ blocksDone: blocksTotal }, true)
  const home = plan.objects.get(files.homeObjectId ?? "")
  const { add, found } = collectRenamed(store, job.id, home?.takes === "additions" ? home.id : null)
  for await (const { id, title } of files.rows("objects")) {
    add(plan.idOf(String(id)) ?? "", String(title))
  }
  const tooLarge = plan.tooLarge.map(name => ({ code: "item_too_long", detail: { name } }))
  return { ...found, ...listProblems(tooLarge) }
}
