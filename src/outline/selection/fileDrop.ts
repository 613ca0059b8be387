/** Files that are dragged onto a note land before or after the row under the pointer. */
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { attributeSelector, paneOfElement, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import "./fileDrop.css"

const markName = "data-file-drop"

interface DropPlace {
  readonly block: Element
  readonly place: "before" | "after"
}

export const placeUnder = ({ target, clientY }: DragEvent): DropPlace | null => {
  const block = target instanceof Element ? target.closest(attributeSelector("blockId")) : null
  if (!block || isInside(block, ["inert"])) return null
  // Only the first child is measured, if there is one, and its middle decides. From 100 to 140, a
  // pointer at 119 means before and one at 120 means after.
  const { top, bottom } = (block.firstElementChild ?? block).getBoundingClientRect()
  return { block, place: clientY < (top + bottom) / 2 ? "before" : "after" }
}

let marked: Element | null = null

/** Takes the mark off where it was. */
export const markPlace = (found: DropPlace | null): void => {
  // The old mark goes first, because both places may be on the same block, which would otherwise
  // lose its new mark. At most one block is marked.
  marked?.removeAttribute(markName)
  found?.block.setAttribute(markName, found.place)
  marked = found?.block ?? null
}

const clearMark = (): void => markPlace(null)

const hasFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes("Files") ?? false

const onOver = (event: DragEvent): void => {
  const isTaken = hasFiles(event)
  // Files are claimed even where no block is found, so that the drop arrives here and the browser
  // doesn't open them.
  if (isTaken) event.preventDefault()
  markPlace(isTaken ? placeUnder(event) : null)
}

const onDrop = (event: DragEvent): void => {
  clearMark()
  const files = event.dataTransfer?.files
  // A drop without files is left untouched for other listeners.
  if (!files?.length) return
  event.preventDefault()
  // As this runs in the capture phase, the elements under the pointer never receive the drop.
  event.stopPropagation()
  const found = placeUnder(event)
  const id = readAttribute(found?.block, "blockId")
  const pane = paneOfElement(found?.block)
  const target = id && pane ? mediaTarget(id, pane) : null
  // The pane that mediaTarget returned is checked, not the one read from the element.
  if (!found || !target || !resolvePane(outlineStore.getState(), target.pane)) return
  void importFiles(files, { ...target, place: found.place })
}

/** Files of the system's that leave the window end their drag without an event of its own. */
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
    // Aborting only removes the listeners. A mark from a drag still under way would stay on its
    // block.
    clearMark()
  }
}
