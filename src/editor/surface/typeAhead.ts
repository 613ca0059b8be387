/**
 * A click may begin a text that has yet to be made. Until its caret stands, a field out of sight has
 * the focus: what is typed is text from the first key on, and a phone shows its keyboard at once.
 */
import type { EditorView } from "prosemirror-view"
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
import { onOutsidePress } from "#shared/lib/overlays.ts"

let field: HTMLTextAreaElement | null = null
let isComposing = false

const drop = (): void => {
  const dropped = field
  field = null
  dropped?.remove()
}

let leave: (() => void) | null = null
/** The text to come stands on the page that is being opened. */
let isForNextPage = false

/** A note that is written in before its lines are there, or before there is a note. */
export interface AwaitedNote {
  /** For a page that is being closed, and sees no promise kept. */
  readonly idNow: () => string
  /** While the note is being made. */
  readonly id?: () => Promise<string>
  readonly part?: ObjectPart
  /** Has the text when the note can't be made. */
  readonly keep?: (text: string) => void
}

export const existingNote = (objectId: string, part: ObjectPart = "notes"): AwaitedNote => ({
  idNow: () => objectId,
  part,
})

/**
 * To be called in the event itself. Answers how to leave, for when no caret will come. What was typed
 * by then, or when the user goes elsewhere, is written into the note.
 */
export const expectCaret = (
  beside: Element,
  note: AwaitedNote,
  label: string | null = beside.textContent,
): (() => void) => {
  leave?.()
  const { left, top, width, height } = beside.getBoundingClientRect()
  const made = document.createElement("textarea")
  made.ariaLabel = label
  // Browsers of phones zoom in on smaller letters.
  made.style.cssText = `position: fixed; left: ${left}px; top: ${top}px; opacity: 0; font-size: 16px`
  // Lies over a pressed button, so that the second press of a double click doesn't take the focus.
  if (beside.matches("button")) {
    made.style.width = `${width}px`
    made.style.height = `${height}px`
  }
  made.addEventListener("keydown", event => {
    if (event.key !== "Tab") return
    event.preventDefault()
    made.setRangeText("\t", made.selectionStart, made.selectionEnd, "end")
  })
  isComposing = false
  made.addEventListener("compositionstart", () => {
    isComposing = true
  })
  made.addEventListener("compositionend", () => {
    isComposing = false
  })
  const leaveMade = () => {
    if (field !== made) return
    drop()
    if (made.value) void writeTypedText(made.value, note)
  }
  leave = leaveMade
  isForNextPage = false
  // Another text that is pressed takes the caret, but not what was typed for this one.
  const endPresses = onOutsidePress(
    () => {
      endPresses()
      leaveMade()
    },
    { ref: { current: made } },
  )
  // Whoever comes back to the window goes on in it.
  made.addEventListener("blur", () => document.hasFocus() && leaveMade())
  document.body.append(made)
  field = made
  made.focus({ preventScroll: true })
  return leaveMade
}

export const isCaretExpected = (): boolean => field !== null

/** Resolves when something is typed for the expected caret. */
export const typedAhead = (): Promise<unknown> =>
  new Promise(resolve => {
    if (field?.value) resolve(null)
    else field?.addEventListener("input", resolve, { once: true })
  })

/** For a block without text: the next keys are not for the expected one. */
export const leaveExpectedCaret = (): void => leave?.()

/**
 * `leaveCaret`, from `expectCaret`, tells which caret it is. Whoever has begun another text since wants
 * to write there, and neither the caret nor the page of this one.
 */
export const isLastBegun = (leaveCaret: () => void): boolean => leave === leaveCaret

export const takeCaretAlong = (leaveCaret: () => void): void => {
  if (isLastBegun(leaveCaret)) isForNextPage = true
}

/** The page that it goes along to is there. */
export const caretHasArrived = (): void => {
  isForNextPage = false
}

/**
 * For a page that is left. The field of a caret that goes along keeps the focus: a phone would put its
 * keyboard away, and Safari's shows itself again only when it is asked for by a press.
 */
export const leaveCaretOfPage = (): void => {
  if (!isForNextPage) leave?.()
}

// The text in the editor

/** Does what the rules of the keys say, where no key was pressed. False when none of them took it. */
export const pressKey = (view: EditorView, key: string, shiftKey = false): boolean => {
  const event = new KeyboardEvent("keydown", { key, shiftKey })
  return view.someProp("handleKeyDown", handle => handle(view, event)) ?? false
}

const keys: Readonly<Record<string, string>> = { "\n": "Enter", "\t": "Tab" }

/** As if every character came from its key, with all that keys do. */
const typeText = (view: EditorView, text: string): void => {
  for (const character of text) {
    if (pressKey(view, keys[character] ?? character)) continue
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(character, from, to).scrollIntoView()
    if (!view.someProp("handleTextInput", handle => handle(view, from, to, character, insert))) {
      view.dispatch(insert())
    }
  }
}

/** Focuses the editor, once an input method has finished in the field, and types what stands there. */
export const focusWithKeys = (view: EditorView, focus: () => void): void => {
  const taken = field
  if (!taken) {
    focus()
    return
  }
  const takeOver = () => {
    if (field !== taken) return
    // The next word may have begun since the last one ended.
    if (isComposing) {
      taken.addEventListener("compositionend", () => setTimeout(takeOver, 0), { once: true })
      return
    }
    const { value } = taken
    field = null
    focus()
    taken.remove()
    // Blocks are drawn right now, and keys may draw others.
    if (value) queueMicrotask(() => typeText(view, value))
  }
  takeOver()
}

// The text in its note, where no caret came for it

const linesOf = (text: string) => text.split("\n").map(line => ({ content: textToContent(line) }))

/**
 * Adds it to a note that has yet to be read, at once: that may take days on a new device, and the page may
 * be closed long before.
 */
const writeUnread = async (objectId: string, text: string, part: ObjectPart): Promise<void> => {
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
const writeInLines = (objectId: string, text: string, part: ObjectPart): boolean => {
  const lines = linesOf(text)
  const key = treeKey(objectId, part)
  const tree = outlineStore.getState().trees.get(key)
  const line = tree && firstLineOf(tree)
  if (!tree || line === undefined) return false
  const isEmpty = isPlainEmpty(tree.blocks.get(line)!)
  const first = isEmpty ? line : childrenOf(tree, null)[0]!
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

const read = async (objectId: string, part: ObjectPart): Promise<void> => {
  const { saveState, trees } = outlineStore.getState()
  if (saveState === "loading" && !trees.has(treeKey(objectId, part))) return
  // What can't be read takes the text all the same.
  await loadPart(objectId, part).catch(error => console.error(error))
}

interface TypedText {
  readonly text: string
  readonly note: AwaitedNote
}

/** What has yet to be written, and would be gone with the page. */
const unwritten = new Set<TypedText>()

/** Once, whether its note is there or the page is closed before. */
const write = async (typed: TypedText, noteId: () => string): Promise<void> => {
  if (!unwritten.delete(typed)) return
  const { text, note } = typed
  const { part = "notes", keep } = note
  try {
    const objectId = noteId()
    if (!writeInLines(objectId, text, part)) await writeUnread(objectId, text, part)
  } catch (error) {
    if (keep) return keep(text)
    console.error(error)
    // The next page may have room for it.
    unwritten.add(typed)
  }
}

/** Writes what was typed for a note before it was there, as soon as it is or the page is closed. */
export const writeTypedText = async (text: string, note: AwaitedNote): Promise<void> => {
  const typed = { text, note }
  unwritten.add(typed)
  try {
    const objectId = note.id ? await note.id() : note.idNow()
    await read(objectId, note.part ?? "notes")
    await write(typed, () => objectId)
  } catch {
    if (unwritten.delete(typed)) note.keep?.(text)
  }
}

/** For a page that may end at any moment. */
export const writeAtOnce = (text: string, note: AwaitedNote): void => {
  const typed = { text, note }
  unwritten.add(typed)
  void write(typed, note.idNow)
}

const writeWhileLeaving = (): void => {
  leave?.()
  for (const typed of [...unwritten]) void write(typed, typed.note.idNow)
}
// Before the page writes what is left to be saved.
globalThis.addEventListener?.("pagehide", writeWhileLeaving, { capture: true })
