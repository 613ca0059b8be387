/**
 * What was typed for a note before its lines were there, and for which no caret came: it is written into
 * the note as soon as that is there, or the page is closed.
 */
import { loadPart } from "#data/bodies/bodyLoading.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { firstLineOf, isPlainEmpty } from "#model/ops/blockContent.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"

/** A note that is written in before its lines are there, or before there is a note. */
export interface AwaitedNote {
  /** For a page that is being closed, and sees no promise kept. */
  readonly idNow: () => string
  /** While the note is being made. */
  readonly id?: () => Promise<string>
  readonly part?: ObjectPart
  /** Behind the lines that are there, and not behind the first. */
  readonly atEnd?: boolean
  /** Has the text when the note can't be made. */
  readonly keep?: (text: string) => void
}

export const existingNote = (objectId: string, part: ObjectPart = "notes"): AwaitedNote => ({
  idNow: () => objectId,
  part,
})

const linesOf = (text: string) => text.split("\n").map(line => ({ content: textToContent(line) }))

/**
 * Adds it to a note that has yet to be read, at once: that may take days on a new device, and the page may
 * be closed long before.
 */
export const writeUnread = async (
  objectId: string,
  text: string,
  part: ObjectPart = "notes",
): Promise<void> => {
  const now = Date.now()
  const tree = treeFromSpecs(linesOf(text), now)
  // The note may have lines elsewhere, which these follow and are not mixed with.
  const upserts = childrenOf(tree, null).map((id, index) => {
    const sortKey = keyOfMoment(now + index)
    return blockToRow({ ...tree.blocks.get(id)!, sortKey }, objectId, part)
  })
  await dataStore.apply({ objectId, upserts, deletes: [] })
}

/**
 * Puts it into the first lines of a note that was read. A caret that stands there goes behind it, as it
 * does when that line took none and was selected. False where there are no lines.
 */
const writeInLines = (objectId: string, text: string, note: AwaitedNote): boolean => {
  const { part = "notes", atEnd = false } = note
  const lines = linesOf(text)
  const key = treeKey(objectId, part)
  const tree = outlineStore.getState().trees.get(key)
  const line = tree && firstLineOf(tree)
  if (!tree || line === undefined) return false
  const isEmpty = isPlainEmpty(tree.blocks.get(line)!)
  const first = isEmpty ? line : childrenOf(tree, null).at(atEnd ? -1 : 0)!
  const blocks = isEmpty ? lines.slice(1) : lines
  if (isEmpty) {
    dispatch({ type: "setContent", id: first, ...lines[0]! }, undefined, { objectId, part })
  }
  if (blocks.length) {
    dispatch({ type: "insertAfter", afterId: first, blocks }, undefined, { objectId, part })
  }
  const { editing, selection, trees } = outlineStore.getState()
  const written = trees.get(key)!
  const beside = childrenOf(written, written.blocks.get(first)?.parentId ?? null)
  const last = beside[beside.indexOf(first) + blocks.length]
  const pane = editing?.id === first ? editing.pane : selection?.head === first && selection.pane
  if (pane && last) setEditing({ pane, id: last, caret: "end" })
  return true
}

const isBusy = (): boolean => outlineStore.getState().mergeBusy

const read = async (objectId: string, part: ObjectPart): Promise<void> => {
  // While notes are being merged no line takes anything.
  await new Promise<void>(resolve => onceState(outlineStore, () => !isBusy(), resolve))
  const { saveState, trees } = outlineStore.getState()
  if (saveState === "loading" && !trees.has(treeKey(objectId, part))) return
  // What can't be read takes the text all the same.
  await loadPart(objectId, part).catch(error => console.error(error))
}

interface TypedText {
  readonly text: string
  readonly note: AwaitedNote
  /** Runs once the next page would find it without the field that it was typed in. */
  readonly onKept?: (() => void) | undefined
}

/** What has yet to be written, and would be gone with the page. */
const unwritten = new Set<TypedText>()

const keepElsewhere = ({ text, note: { keep }, onKept }: TypedText): boolean => {
  if (!keep) return false
  keep(text)
  onKept?.()
  return true
}

/** Once, whether its note is there or the page is closed before. */
const write = async (typed: TypedText, noteId: () => string): Promise<void> => {
  if (!unwritten.delete(typed)) return
  const { text, note, onKept } = typed
  const { part = "notes" } = note
  try {
    const objectId = noteId()
    const isWritten = !isBusy() && writeInLines(objectId, text, note)
    const writing = isWritten ? undefined : writeUnread(objectId, text, part)
    onKept?.()
    await writing
  } catch (error) {
    if (keepElsewhere(typed)) return
    console.error(error)
    // The next page may have room for it.
    unwritten.add(typed)
  }
}

/** Writes what was typed for a note before it was there, as soon as it is or the page is closed. */
export const writeTypedText = async (
  text: string,
  note: AwaitedNote,
  onKept?: TypedText["onKept"],
): Promise<void> => {
  const typed = { text, note, onKept }
  unwritten.add(typed)
  try {
    const objectId = note.id ? await note.id() : note.idNow()
    await read(objectId, note.part ?? "notes")
    await write(typed, () => objectId)
  } catch {
    if (unwritten.delete(typed)) keepElsewhere(typed)
  }
}

/** For a page that may end at any moment. */
export const writeAtOnce = (
  text: string,
  note: AwaitedNote,
  onKept?: TypedText["onKept"],
): void => {
  const typed = { text, note, onKept }
  unwritten.add(typed)
  void write(typed, note.idNow)
}

const writeWhileLeaving = (): void => {
  for (const typed of [...unwritten]) void write(typed, typed.note.idNow)
}
atPageEnd("take", writeWhileLeaving)
