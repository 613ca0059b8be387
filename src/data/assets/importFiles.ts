/** Files that the user picks, pastes or drops become blocks. */

import { imageMimeOf } from "#exchange/imageType.ts"
import { fileSizeLimit } from "#exchange/serverTerms.ts"
import {
  type Block,
  type BlockSpec,
  normalizePart,
  type ObjectPart,
  treeKey,
} from "#model/blocks/block.ts"
import { AppError, type Issue, toIssue } from "#model/errors/appError.ts"
import { formatMegabytes, isDrawingPath, maxImageBytes } from "#model/links/mediaFiles.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { isEmptyLine } from "#model/ops/blockContent.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { currentPane, paneToWriteIn } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  dispatchAndSelect,
  outlineStore,
} from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { storeAsset } from "./assetFiles.ts"

const imageSizeLimit = Math.min(maxImageBytes, fileSizeLimit)

/** A place in an outline, kept while a dialog is open or files are being read. */
export interface InsertTarget {
  /** The block beside or in which to insert. */
  readonly id: string
  readonly pane: string
  readonly objectId: string
  readonly part: ObjectPart
  readonly scope: string | null
  readonly place?: TreeOpOf<"insertMedia">["place"]
}

export interface MediaInsertState {
  /** How many imports are running. */
  readonly pending: number
  /** Why the last one failed, until the user has seen it. */
  readonly error: Issue | string | null
  /** For each insert dialog the place for its block; null while the dialog is closed. */
  readonly embedTarget: InsertTarget | null
  readonly databaseTarget: InsertTarget | null
  readonly templateTarget: InsertTarget | null
  readonly linkTarget: {
    readonly kind: "bookmark" | "webembed" | "video"
    readonly target: InsertTarget
  } | null
}

export const mediaInsertStore = createStateStore<MediaInsertState>({
  pending: 0,
  error: null,
  embedTarget: null,
  databaseTarget: null,
  templateTarget: null,
  linkTarget: null,
})

export const reportMediaError = (error: unknown): void =>
  mediaInsertStore.setState({ error: toIssue(error) })

// Inserting

/** Null when the pane shows nothing. */
export const mediaTarget = (
  blockId: string,
  paneOfBlock: string = currentPane(outlineStore.getState()),
): InsertTarget | null => {
  const state = outlineStore.getState()
  const pane = paneToWriteIn(state, paneOfBlock)
  const shown = state.panes.get(pane)
  if (!shown) return null
  const { objectId, scope } = shown
  return { id: blockId, pane, objectId, part: normalizePart(shown.part), scope }
}

const blockAt = ({ id, objectId, part }: InsertTarget) =>
  outlineStore.getState().trees.get(treeKey(objectId, part))?.blocks.get(id)

/**
 * Where the user is when the new blocks arrive: writing at their place, selecting blocks, or
 * elsewhere. Reading the files may have taken a while.
 */
type Hand = "writes" | "selects" | "elsewhere"

const handAt = (
  { id }: InsertTarget,
  block: Block,
  /** The block at that place as it was when the files were picked. */
  known: Block | undefined,
): Hand => {
  const { editing, selection } = outlineStore.getState()
  // Someone who has written in the line meanwhile keeps the caret there, and so does a table's cell.
  if (editing) {
    const isWaiting = editing.id === id && !editing.cell && (block === known || isEmptyLine(block))
    return isWaiting ? "writes" : "elsewhere"
  }
  if (selection) return "selects"
  const { activeElement, body } = globalThis.document ?? {}
  return activeElement === body ? "writes" : "elsewhere"
}

const insertBlocks = (
  target: InsertTarget,
  blocks: readonly BlockSpec[],
  findHand: (block: Block) => Hand,
  /** The block at that place as it was when the files were picked. */
  known?: Block,
): string | undefined => {
  const { id, pane, objectId, part, scope } = target
  const { mergeBusy, objects, panes } = outlineStore.getState()
  if (mergeBusy) throw new AppError("merge.busy")
  const object = objects.get(objectId)
  const block = blockAt(target)
  if (!object || !isLive(object) || !block) throw new AppError("errors.insertTarget")
  const shown = panes.get(pane)
  const isShown =
    shown?.objectId === objectId && normalizePart(shown.part) === part && shown.scope === scope
  const hand = isShown ? findHand(block) : "elsewhere"
  // Whoever writes on in the empty line while the files are read writes below them.
  const isBegun = known && isEmptyLine(known) && !isEmptyLine(block)
  const place = target.place ?? (isBegun ? "before" : undefined)
  const op = { type: "insertMedia", id, blocks, place, scope } as const
  // A new block isn't selected while the user writes, since letters are commands for selected
  // blocks: "d" deletes them.
  if (hand === "writes")
    return dispatchAndFocus({ ...op, writeOn: true }, null, pane).select?.anchor
  if (hand === "selects") return dispatchAndSelect(op, pane).select?.anchor
  return dispatch(op, undefined, { objectId, part }).select?.anchor
}

/**
 * Inserts blocks for a user who writes there, and puts the caret behind them. Works for notes that
 * are no longer on screen, and fails when the place itself is gone. Returns the id of the first
 * block.
 */
export const insertMediaBlocks = (
  target: InsertTarget,
  blocks: readonly BlockSpec[],
): string | undefined => insertBlocks(target, blocks, () => "writes")

// Reading files

const imageSize = async (file: Blob) => {
  // A file may begin like an image and still be damaged.
  const picture = await createImageBitmap(file).catch(() => {
    throw new AppError("errors.imageFormat")
  })
  const { width, height } = picture
  picture.close()
  return { width, height }
}

const checkSize = (
  file: File,
  limit: number,
  code: "errors.imageTooLarge" | "errors.fileTooLarge",
) => {
  if (file.size > limit) throw new AppError(code, { v0: formatMegabytes(limit) })
}

export const imageAssetProps = async (file: File) => {
  const mime = await imageMimeOf(file)
  if (!mime) throw new AppError("errors.imageFormat")
  checkSize(file, imageSizeLimit, "errors.imageTooLarge")
  const size = await imageSize(file)
  const assetId = await storeAsset(new Blob([file], { type: mime }))
  return { assetId, mime, ...size, bytes: file.size }
}

export const fileAssetProps = async (file: File) => {
  if (file.size === 0) throw new AppError("errors.emptyFile")
  checkSize(file, fileSizeLimit, "errors.fileTooLarge")
  const assetId = await storeAsset(file)
  const mime = file.type || "application/octet-stream"
  return { assetId, name: file.name, mime, bytes: file.size }
}

/**
 * Kinds of files that other parts of the application turn into blocks of their own. Without a
 * registered importer they become files like any other.
 */
const importerNames = { excalidraw: isDrawingPath }

type FileImporters = Readonly<
  Record<keyof typeof importerNames, (file: File) => Promise<BlockSpec>>
>

let importers: FileImporters | null = null

export const registerFileImporters = (next: FileImporters): void => {
  importers = next
}

const importerOf = (file: File) => {
  const names = Object.keys(importerNames) as (keyof typeof importerNames)[]
  const name = names.find(each => importerNames[each](file.name))
  return name ? importers?.[name] : undefined
}

const blockOf = async (file: File, isImage: boolean): Promise<BlockSpec> => {
  const importer = importerOf(file)
  if (importer) return importer(file)
  if (isImage) return { kind: "image", content: [], props: await imageAssetProps(file) }
  const kind = file.type.startsWith("audio/") ? "audio" : "file"
  return { kind, content: [], props: await fileAssetProps(file) }
}

// Importing

export interface ImportOptions {
  readonly imagesOnly?: boolean
  /** Gets the id of the first new block. */
  readonly onInserted?: (id: string) => void
}

/**
 * If some of the files can't be taken, the others are inserted all the same, and the first failure
 * is shown.
 */
const importNow = async (
  files: readonly File[],
  target: InsertTarget,
  { imagesOnly = false, onInserted }: ImportOptions,
  known: Block | undefined,
) => {
  const blocks: BlockSpec[] = []
  const failures: unknown[] = []
  for (const file of files) {
    try {
      const isImage = (await imageMimeOf(file)) !== null
      if (imagesOnly && !isImage) throw new AppError("errors.imageFormat")
      blocks.push(await blockOf(file, isImage))
    } catch (error) {
      failures.push(error)
    }
  }
  const first =
    blocks.length && insertBlocks(target, blocks, block => handAt(target, block, known), known)
  if (first) onInserted?.(first)
  if (failures.length) throw failures[0]
}

const inTurn = createQueue()

/** Whether blocks of files are still to come. */
export const isImporting = (): boolean => mediaInsertStore.getState().pending > 0

/** Resolves when all imports that have begun are over, whether they succeeded or failed. */
export const importsSettled = (): Promise<void> => inTurn(() => {})

/** Inserts blocks for the files, in the order of the calls. Shows failures and never throws. */
export const importFiles = (
  files: Iterable<File>,
  target: InsertTarget,
  options: ImportOptions = {},
): Promise<void> => {
  const given = [...files]
  const known = blockAt(target)
  mediaInsertStore.setState(({ pending }) => ({ pending: pending + 1 }))
  return inTurn(async () => {
    try {
      await importNow(given, target, options, known)
    } catch (error) {
      reportMediaError(error)
    } finally {
      mediaInsertStore.setState(({ pending }) => ({ pending: pending - 1 }))
    }
  })
}

export const imageAccept = "image/png,image/jpeg,image/gif,image/webp,image/avif"

/** Opens the system's dialog for choosing files. */
export const pickFiles = (target: InsertTarget, accept: string, options?: ImportOptions): void => {
  const chooser = document.createElement("input")
  Object.assign(chooser, { type: "file", accept, multiple: true, hidden: true })
  chooser.addEventListener("change", () => {
    if (chooser.files?.length) void importFiles(chooser.files, target, options)
    chooser.remove()
  })
  chooser.addEventListener("cancel", () => chooser.remove())
  document.body.append(chooser)
  chooser.click()
}
