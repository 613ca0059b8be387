/**
 * Text that was typed for a note, and that no caret has taken over, comes behind the lines of the note, as if
 * another device had written it: at once, or as soon as the note is made.
 */
import { importFiles } from "#data/assets/importFiles.ts"
import { loadPart } from "#data/bodies/bodyLoading.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { keyOfMoment } from "#model/blocks/orderKeys.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { filesOfHeld, type HeldText, plainTextOfHeld } from "./heldText.ts"

/** A note that somebody writes in before its lines are loaded, or before it is made. */
export interface AwaitedNote {
  /** The note's id, also while the page is closing and promises are no longer kept. */
  readonly idNow: () => string
  /** The id, while the note is being made. */
  readonly id?: () => Promise<string>
  readonly part?: ObjectPart
  /** Takes the text if the note can't be made. */
  readonly keep?: (text: string) => void
}

export const existingNote = (objectId: string, part: ObjectPart = "notes"): AwaitedNote => ({
  idNow: () => objectId,
  part,
})

const writeLines = async (objectId: string, text: string, part: ObjectPart): Promise<void> => {
  const now = Date.now()
  const tree = treeFromSpecs(
    text.split("\n").map(line => ({ content: textToContent(line) })),
    now,
  )
  // The keys of this moment also come behind the lines that the note has on other devices.
  const upserts = childrenOf(tree, null).map((id, index) =>
    blockToRow({ ...tree.blocks.get(id)!, sortKey: keyOfMoment(now + index) }, objectId, part),
  )
  await dataStore.apply({ objectId, upserts, deletes: [] })
}

const insertFiles = async (objectId: string, files: readonly File[], part: ObjectPart) => {
  await loadPart(objectId, part)
  const tree = outlineStore.getState().trees.get(treeKey(objectId, part))
  const last = tree && childrenOf(tree, null).at(-1)
  if (last) await importFiles(files, { id: last, pane: "main", objectId, part, scope: null })
}

/** Pastes come as plain text, since the code that reads them is large, and with their files. */
export const writeBehind = async (
  objectId: string,
  held: HeldText,
  part: ObjectPart = "notes",
): Promise<void> => {
  const text = plainTextOfHeld(held)
  const files = filesOfHeld(held)
  if (text) await writeLines(objectId, text, part)
  if (files.length) await insertFiles(objectId, files, part)
}

interface TypedText {
  readonly held: HeldText
  readonly note: AwaitedNote
  /** Called once the text is stored. */
  readonly onKept: (() => void) | undefined
}

/** Texts whose note is still being made. They would be lost with the page. */
const unwritten = new Set<TypedText>()

const keepElsewhere = (typed: TypedText, error: unknown): void => {
  const { held, note, onKept } = typed
  if (note.keep) {
    note.keep(plainTextOfHeld(held))
    onKept?.()
    return
  }
  console.error(error)
  // The disk may have room again when the page closes.
  unwritten.add(typed)
}

const write = async (typed: TypedText, noteId: () => string): Promise<void> => {
  if (!unwritten.delete(typed)) return
  const { held, note, onKept } = typed
  try {
    const writing = writeBehind(noteId(), held, note.part)
    onKept?.()
    await writing
  } catch (error) {
    keepElsewhere(typed, error)
  }
}

export const writeTypedText = async (
  held: HeldText,
  note: AwaitedNote,
  onKept?: () => void,
): Promise<void> => {
  const typed = { held, note, onKept }
  unwritten.add(typed)
  try {
    const made = note.id && (await note.id())
    await write(typed, () => made ?? note.idNow())
  } catch (error) {
    if (unwritten.delete(typed)) keepElsewhere(typed, error)
  }
}

const writeWhileLeaving = (): void => {
  for (const typed of [...unwritten]) void write(typed, typed.note.idNow)
}
// After the fields have given their text. Phones end hidden pages without notice.
atPageEnd("save", writeWhileLeaving, writeWhileLeaving)
