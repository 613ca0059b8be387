/** Listeners for keys, clipboard and mouse on the whole page while blocks are selected. */
import { useEffect } from "react"
import { flushSync } from "react-dom"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { installLinkHandler } from "#core/navigation/links/textLinks.ts"
import { undoRedoKey } from "#editor/keys/undoRedoKey.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { keyOwner } from "#shared/lib/keyOwner.ts"
import { isInside, type OverlayName } from "#shared/lib/overlays.ts"
import { completePastes } from "#shared/lib/pastedPictures.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { writeWherePressed } from "../pane/pressToWrite.ts"
import { announceLine } from "./announceLine.ts"
import { runClipboardEvent } from "./blockClipboardEvents.ts"
import { installDragSelect } from "./dragSelect.ts"
import { installTextDrag } from "./dragText.ts"
import { isStepOfField, isStepOfSettings, watchFields } from "./fieldSteps.ts"
import { installFileDrop, installPageDrop } from "./outsideDrops.ts"
import { focusSelection, leaveField } from "./rowElements.ts"
import { type SelectedBlocks, selectedBlocks } from "./selectedBlocks.ts"
import { handleSelectionKey } from "./selectionKeys.ts"

/** In these elements the clipboard doesn't affect the selected blocks. */
const fields: readonly OverlayName[] = ["noteVisualization", "input", "textarea", "dialog"]

/** Whether keys belong to the focused control, and not to the selected lines. Undo and redo still go to the notes. */
const isOnControl = (target: EventTarget | null): boolean =>
  target !== document.body && !elementOf(target)?.matches(attributeSelector("selectionField"))

/** Escape leads from a control back to the selected blocks. */
const leaveControl = ({ key }: KeyboardEvent): boolean => {
  if (key !== "Escape" || !selectedBlocks()) return false
  leaveField()
  focusSelection()
  return true
}

/** The right arrow leads into the first cell of a selected table, as Enter makes a line below it. */
const enterTable = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const selected = name === "ArrowRight" && !ctrl && !alt && !meta ? selectedBlocks() : null
  if (selected?.ids.length !== 1) return false
  const { pane, head: id } = selected
  if (!tableCellsOf(pane.tree.blocks.get(id)!)) return false
  flushSync(() => setEditing({ id, cell: [0, 0], caret: "start", pane: pane.pane }))
  return true
}

/** Undo and redo of what was made from the focused field, or in the settings around it. */
const undoInPlace = (event: KeyboardEvent): boolean =>
  (["undo", "redo"] as const).some(
    direction =>
      matchesShortcut(direction, event) &&
      (isStepOfField(event.target, direction) || isStepOfSettings(event.target, direction)),
  )

const handleKey = (event: KeyboardEvent): void => {
  if (event.defaultPrevented) return
  const isInPlace = keyOwner(event.target) !== "page"
  const isMeant = () => !isInPlace || undoInPlace(event)
  if (!isMeant()) return
  const isTaken = isOnControl(event.target)
    ? leaveControl(event)
    : enterTable(event) || handleSelectionKey(event)
  const step = isTaken ? null : undoRedoKey(event, isMeant)
  if (isTaken || step) event.preventDefault()
  if (step) flushSync(step)
}

const selectedFor = (event: Event): SelectedBlocks | null =>
  event.defaultPrevented || isInside(event.target, fields) ? null : selectedBlocks()

const handleClipboard = (event: ClipboardEvent): void => {
  const selected = selectedFor(event)
  const { clipboardData } = event
  if (selected && clipboardData && runClipboardEvent(event.type, selected, clipboardData)) {
    event.preventDefault()
  }
}

/** Safari only copies without selected text if this event is handled. */
const offerBlocks = (event: Event): void => {
  if (selectedFor(event)) event.preventDefault()
}

/**
 * On Linux the middle button pastes the last selected text at the caret. That is only wanted when
 * the pointer is on an editable text, not when a link or tab is pressed.
 */
const keepMiddlePaste = (event: MouseEvent): void => {
  const { button, target, type } = event
  if (button !== 1) return
  // The press on a line puts its editor there, and the click then belongs to what is around both.
  const pointed = document.elementFromPoint(event.clientX, event.clientY)
  // A link inside a text can't be written in, and must open without a paste.
  const isText =
    pointed instanceof HTMLElement &&
    (pointed.isContentEditable || pointed.matches("input, textarea"))
  // Firefox pastes after the click, and the same click opens links, which must still work.
  const isLink = type === "auxclick" && elementOf(target)?.closest("a[href]")
  if (!isText && !isLink) event.preventDefault()
}

const installClipboard = (): (() => void) => {
  const listening = new AbortController()
  for (const type of ["mouseup", "auxclick"] as const) {
    document.addEventListener(type, keepMiddlePaste, { signal: listening.signal })
  }
  for (const type of ["copy", "cut", "paste"] as const) {
    document.addEventListener(type, handleClipboard, { signal: listening.signal })
    document.addEventListener(`before${type}`, offerBlocks, { signal: listening.signal })
  }
  return () => listening.abort()
}

const install = (expectPage: () => void): (() => void) => {
  const removals = [
    onKeyLayer("page", handleKey),
    completePastes(),
    installClipboard(),
    watchFields(),
    installDragSelect(),
    installTextDrag(),
    installFileDrop(),
    installPageDrop(),
    installLinkHandler(),
    announceLine(),
    writeWherePressed(expectPage),
  ]
  return () => {
    for (const remove of removals) remove()
  }
}

/**
 * Must be installed before the keyboard listener of the page, which handles the remaining keys.
 * `expectPage` keeps typed keys after a press on a page whose note isn't known yet.
 */
export const useOutlineDocumentEvents = (expectPage: () => void): void =>
  useEffect(() => install(expectPage), [expectPage])
