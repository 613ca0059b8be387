/**
 * Writes text into a note that was typed before its lines were loaded, once they are there or the page
 * closes. Used if no caret has taken the text over.
 */
import { importFiles } from "#data/assets/importFiles.ts"
import { loadPart } from "#data/bodies/bodyLoading.ts"
import type { UnfinishedText } from "#data/saving/textRecords.ts"
import { keepWhileHidden, recordTexts } from "#data/saving/unfinishedTexts.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { type BlockSpec, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { firstLineOf, isPlainEmpty } from "#model/ops/blockContent.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { type HeldText, partsOf, plainTextOfHeld } from "./heldText.ts"

/** A note that somebody writes in before its lines are loaded, or before it is made. */
export interface AwaitedNote {
  /** The note's id, also while the page is closing and promises are no longer kept. */
  readonly idNow: () => string
  /** The id, while the note is being made. */
  readonly id?: () => Promise<string>
  readonly part?: ObjectPart
  /** Whether the text goes behind the existing lines, and not behind the first one. */
  readonly atEnd?: boolean
  /** Takes the text if the note can't be made. */
  readonly keep?: (text: string) => void
}

export const existingNote = (objectId: string, part: ObjectPart = "notes"): AwaitedNote => ({
  idNow: () => objectId,
  part,
})

/** Pastes come as plain text, since the code that reads them is large. */
const blocksOf = (held: HeldText): BlockSpec[] =>
  plainTextOfHeld(held)
    .split("\n")
    .map(line => ({ content: textToContent(line) }))

/** Adds text to a note that isn't loaded yet. The page may close before it is loaded. */
export const writeBeforeLoading = async (
  objectId: string,
  held: HeldText,
  part: ObjectPart = "notes",
): Promise<void> => {
  const now = Date.now()
  const tree = treeFromSpecs(blocksOf(held), now)
  // The note can have lines on other devices. The new ones come behind them.
  const keys = new Map(childrenOf(tree, null).map((id, index) => [id, keyOfMoment(now + index)]))
  const upserts = [...tree.blocks.values()].map(block =>
    blockToRow({ ...block, sortKey: keys.get(block.id) ?? block.sortKey }, objectId, part),
  )
  await dataStore.apply({ objectId, upserts, deletes: [] })
}

/**
 * Writes the text into the first lines of a loaded note, and moves a caret that was there behind it. False
 * if the note has no lines.
 */
const writeInLines = (objectId: string, held: HeldText, note: AwaitedNote): boolean => {
  const { part = "notes", atEnd = false } = note
  const key = treeKey(objectId, part)
  const tree = outlineStore.getState().trees.get(key)
  const line = tree && firstLineOf(tree)
  if (!tree || line === undefined) return false
  const blocks = blocksOf(held)
  const isEmpty = isPlainEmpty(tree.blocks.get(line)!)
  const first = isEmpty ? line : childrenOf(tree, null).at(atEnd ? -1 : 0)!
  dispatch(
    isEmpty
      ? { type: "paste", id: first, before: [], after: [], blocks }
      : { type: "insertAfter", afterId: first, blocks },
    undefined,
    { objectId, part },
  )
  const { editing, selection, trees } = outlineStore.getState()
  const written = trees.get(key)!
  const beside = childrenOf(written, written.blocks.get(first)?.parentId ?? null)
  const last = beside[beside.indexOf(first) + blocks.length - (isEmpty ? 1 : 0)] ?? first
  for (const piece of partsOf(held)) {
    const target = { id: last, pane: "main", objectId, part, scope: null }
    if (typeof piece !== "string" && piece.files.length) void importFiles(piece.files, target)
  }
  const pane = editing?.id === first ? editing.pane : selection?.head === first && selection.pane
  if (pane) setEditing({ pane, id: last, caret: "end" })
  return true
}

const isBusy = (): boolean => outlineStore.getState().mergeBusy

const read = async (objectId: string, part: ObjectPart): Promise<void> => {
  // While notes are being merged, no line can be changed.
  await new Promise<void>(resolve => onceState(outlineStore, () => !isBusy(), resolve))
  const { saveState, trees } = outlineStore.getState()
  if (saveState === "loading" && !trees.has(treeKey(objectId, part))) return
  // If the note can't be read, the text is added anyway.
  await loadPart(objectId, part).catch(error => console.error(error))
}

interface TypedText {
  readonly held: HeldText
  readonly note: AwaitedNote
  /**
   * Set if the next page would find the text in its first field. Called once the text is stored
   * elsewhere.
   */
  readonly onKept?: (() => void) | undefined
}

/** Texts that aren't written yet and would be lost with the page. */
const unwritten = new Set<TypedText>()

/** What the next page needs to write the text. */
interface UnwrittenText {
  readonly objectId: string
  readonly part: ObjectPart | undefined
  readonly text: string
}

/** A hidden page can end without notice. The next page then writes this text. */
export const unfinishedText = ({ held, note, onKept }: TypedText): UnfinishedText | null => {
  // Words from the first field have a record of their own.
  if (!held.text || onKept) return null
  try {
    const text = plainTextOfHeld(held)
    const data: UnwrittenText = { objectId: note.idNow(), part: note.part, text }
    return { kind: "typedText", data }
  } catch {
    // The notes are still being read.
    return null
  }
}
keepWhileHidden(() => [...unwritten].flatMap(typed => unfinishedText(typed) ?? []))

export const writeUnwrittenText = ({ objectId, part, text }: UnwrittenText): Promise<void> =>
  writeBeforeLoading(objectId, { text }, part)

const keepElsewhere = ({ held, note: { keep }, onKept }: TypedText): boolean => {
  if (!keep) return false
  keep(plainTextOfHeld(held))
  onKept?.()
  return true
}

/** Writes a text once, when its note is loaded or the page closes. */
const write = async (typed: TypedText, noteId: () => string): Promise<void> => {
  if (!unwritten.delete(typed)) return
  const { held, note, onKept } = typed
  const { part = "notes" } = note
  try {
    const objectId = noteId()
    const isWritten = !isBusy() && writeInLines(objectId, held, note)
    const writing = isWritten ? undefined : writeBeforeLoading(objectId, held, part)
    onKept?.()
    recordTexts()
    await writing
  } catch (error) {
    if (keepElsewhere(typed)) return
    console.error(error)
    // The next page may have room for it.
    unwritten.add(typed)
  }
}

/** Writes a typed text as soon as its note is loaded or the page is closed. */
export const writeTypedText = async (
  held: HeldText,
  note: AwaitedNote,
  onKept?: TypedText["onKept"],
): Promise<void> => {
  const typed = { held, note, onKept }
  unwritten.add(typed)
  try {
    const objectId = note.id ? await note.id() : note.idNow()
    await read(objectId, note.part ?? "notes")
    await write(typed, () => objectId)
  } catch {
    if (unwritten.delete(typed)) keepElsewhere(typed)
  }
}

/** Writes the text at once, for a page that can close at any moment. */
export const writeAtOnce = (
  held: HeldText,
  note: AwaitedNote,
  onKept?: TypedText["onKept"],
): void => {
  const typed = { held, note, onKept }
  unwritten.add(typed)
  void write(typed, note.idNow)
}

const writeWhileLeaving = (): void => {
  for (const typed of [...unwritten]) void write(typed, typed.note.idNow)
}
atPageEnd("take", writeWhileLeaving)
