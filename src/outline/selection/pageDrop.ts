/**
 * Texts, links and pictures that are dragged here from other pages. In a text that is being written
 * they land at the caret; on any other row of a note they go in below it, as a paste does.
 */
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { paneOfElement, readAttribute } from "#shared/lib/domAttributes.ts"
import { editableKinds, isInside } from "#shared/lib/overlays.ts"
import { runClipboardEvent } from "./blockClipboardEvents.ts"
import { markPlace, placeUnder } from "./fileDrop.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

/** Whether what is dragged comes from this page, whose own drags go only where they are expected. */
let isOwnDrag = false

const isLeft = ({ defaultPrevented, target }: DragEvent): boolean =>
  !defaultPrevented && !isOwnDrag && !isInside(target, editableKinds)

const onOver = (event: DragEvent): void => {
  if (!isLeft(event)) return
  // Firefox opens a link or picture that nobody takes in place of the notes.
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

const onDrop = (event: DragEvent): void => {
  if (isLeft(event)) {
    event.preventDefault()
    const found = placeUnder(event)
    if (found && event.dataTransfer) pasteBelow(found.block, event.dataTransfer)
  }
  isOwnDrag = false
}

export const installPageDrop = (): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  document.addEventListener("dragover", onOver, { signal })
  document.addEventListener("drop", onDrop, { signal })
  // Firefox begins one with every press that moves; what becomes of none ends with the press.
  for (const type of ["dragstart", "dragend", "pointerup"]) {
    const note = () => {
      isOwnDrag = type === "dragstart"
    }
    document.addEventListener(type, note, { capture: true, signal })
  }
  return () => listening.abort()
}
