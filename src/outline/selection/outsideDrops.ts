/** Handles files, texts and links that are dragged onto a note from outside of the page. */
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { isCaretComing, pasteAhead } from "#editor/nextWord/comingCaret.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  elementOf,
  pageScrollers,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { isInside } from "#shared/lib/overlays.ts"
import "./fileDrop.css"
import { runClipboardEvent } from "./blockClipboardEvents.ts"
import { scrollToRow } from "./rowElements.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

// Files are inserted before or after the row under the pointer

const markName = "data-file-drop"

const outline = attributeSelector("outline")

interface DropPlace {
  /** A block, or the button that begins a page's note. */
  readonly block: Element
  readonly place: "before" | "after"
}

/** A page that has no note yet begins one for what is dropped on it. */
const startOf = ({ target }: DragEvent): Element | null =>
  elementOf(target)?.closest(pageScrollers)?.querySelector("[data-start-writing]:enabled") ?? null

/** Presses the button and pastes there. False for a block. */
const beginNote = ({ block }: DropPlace, data: DataTransfer): boolean => {
  if (!(block instanceof HTMLButtonElement)) return false
  if (!isCaretComing()) block.click()
  pasteAhead(data)
  return true
}

/** Whoever drops something on the free space below a text means its end. */
const endAbove = ({ target, clientY }: DragEvent): DropPlace | null => {
  const text = pageOfFreeSpace(target)?.querySelector(`${outline}:not([data-nested])`)
  const rows = text?.querySelectorAll(attributeSelector("blockRow")) ?? []
  const last = [...rows].findLast(row => row.closest(outline) === text)
  const block = last?.closest(attributeSelector("blockId"))
  if (!last || !block || clientY < last.getBoundingClientRect().bottom) return null
  return { block, place: "after" }
}

const placeUnder = (event: DragEvent): DropPlace | null => {
  const { target, clientY } = event
  const start = startOf(event)
  if (start) return { block: start, place: "after" }
  const block = target instanceof Element ? target.closest(attributeSelector("blockId")) : null
  if (!block) return endAbove(event)
  if (isInside(block, ["inert"])) return null
  const { top, bottom } = (block.firstElementChild ?? block).getBoundingClientRect()
  return { block, place: clientY < (top + bottom) / 2 ? "before" : "after" }
}

let marked: Element | null = null

/** Moves the mark to the new place. */
const markPlace = (found: DropPlace | null): void => {
  marked?.removeAttribute(markName)
  found?.block.setAttribute(markName, found.place)
  marked = found?.block ?? null
}

const clearMark = (): void => markPlace(null)

const hasFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes("Files") ?? false

const onOver = (event: DragEvent): void => {
  const isTaken = hasFiles(event)
  if (isTaken) event.preventDefault()
  markPlace(isTaken ? placeUnder(event) : null)
}

const onDrop = (event: DragEvent): void => {
  clearMark()
  const { dataTransfer } = event
  if (!dataTransfer?.files.length) return
  event.preventDefault()
  event.stopPropagation()
  const found = placeUnder(event)
  if (found && beginNote(found, dataTransfer)) return
  const id = readAttribute(found?.block, "blockId")
  const pane = paneOfElement(found?.block)
  const target = id && pane ? mediaTarget(id, pane) : null
  if (!found || !target || !resolvePane(outlineStore.getState(), target.pane)) return
  void importFiles(
    dataTransfer.files,
    { ...target, place: found.place },
    // The row may have been the last in sight. Its block is drawn by the next frame.
    { onInserted: newId => void requestAnimationFrame(() => scrollToRow(target.pane, newId)) },
  )
}

/** When files from the system are dragged out of the window, there is no other event for that. */
const onLeave = ({ relatedTarget }: DragEvent): void => {
  if (!relatedTarget) clearMark()
}

export const installFileDrop = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  document.addEventListener("dragover", onOver, options)
  document.addEventListener("drop", onDrop, options)
  document.addEventListener("dragleave", onLeave, options)
  document.addEventListener("dragend", clearMark, options)
  return () => {
    listening.abort()
    clearMark()
  }
}

// Texts, links and pictures from other pages. In a text that is being edited they are inserted at
// the caret; on any other row they are inserted below it, like a paste.

/** Whether something from this page is dragged, which has listeners of its own. */
let isOwnDrag = false

const isUnhandled = ({ defaultPrevented, target }: DragEvent): boolean =>
  !defaultPrevented && !isOwnDrag && !isInText(target)

const onOutsideOver = (event: DragEvent): void => {
  if (!isUnhandled(event)) return
  // Otherwise Firefox would open the link or picture in place of the notes.
  event.preventDefault()
  const found = placeUnder(event)
  markPlace(found && { ...found, place: "after" })
  if (!found && event.dataTransfer) event.dataTransfer.dropEffect = "none"
}

const pasteBelow = (block: Element, data: DataTransfer): void => {
  const id = readAttribute(block, "blockId")
  const pane = paneOfElement(block)
  if (!id || !pane || !resolvePane(outlineStore.getState(), pane)) return
  setSelection({ anchor: id, head: id }, pane)
  const selected = selectedBlocks()
  if (selected) runClipboardEvent("paste", selected, data)
}

const onOutsideDrop = (event: DragEvent): void => {
  if (isUnhandled(event)) {
    event.preventDefault()
    const { dataTransfer } = event
    const found = placeUnder(event)
    if (found && dataTransfer && !beginNote(found, dataTransfer)) {
      pasteBelow(found.block, dataTransfer)
    }
  }
  isOwnDrag = false
}

export const installPageDrop = (): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  document.addEventListener("dragover", onOutsideOver, { signal })
  document.addEventListener("drop", onOutsideDrop, { signal })
  // Firefox also reports a drag for a press that moves a little. If no drag follows, the release
  // ends it.
  for (const type of ["dragstart", "dragend", "pointerup"]) {
    const remember = () => {
      isOwnDrag = type === "dragstart"
    }
    document.addEventListener(type, remember, { capture: true, signal })
  }
  return () => listening.abort()
}
