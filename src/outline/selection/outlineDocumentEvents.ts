/** What the outlines need of the whole page: keys, clipboard and mouse while blocks are selected. */
import { useEffect } from "react"
import { flushSync } from "react-dom"
import { installLinkHandler } from "#core/navigation/links/textLinks.ts"
import { undoRedoKey } from "#editor/keys/undoRedoKey.ts"
import { elementOf } from "#shared/lib/domAttributes.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInside, type OverlayName, onOutsidePress } from "#shared/lib/overlays.ts"
import { writeWherePressed } from "../pane/pressToWrite.ts"
import { runClipboardEvent } from "./blockClipboardEvents.ts"
import { installDragSelect } from "./dragSelect.ts"
import { installFileDrop, installPageDrop } from "./outsideDrops.ts"
import { leaveField, rowElement } from "./rowElements.ts"
import { type SelectedBlocks, selectedBlocks } from "./selectedBlocks.ts"
import { focusRow, isSelectedRow } from "./selectedRow.ts"
import { handleSelectionKey } from "./selectionKeys.ts"
import { tellLine } from "./toldLine.ts"

/** Their keys and their clipboard are their own. */
const fields: readonly OverlayName[] = ["noteVisualization", "input", "textarea", "dialog"]
const ownKeys: readonly OverlayName[] = [
  ...fields,
  "select",
  "alertdialog",
  "menu",
  "formatToolbar",
  "inert",
]

const controls: readonly OverlayName[] = ["tablist", "findBar", "properties", "objectView"]

/** Browsers show the focus also on a control that was pressed, as soon as a key comes. */
let isTabbing = false

/**
 * Here keys lead from control to control, but undo and redo are meant for the notes. So they do on any
 * control that the keyboard has reached; one that was only pressed leaves them to the selected blocks.
 */
const isOnControl = (target: EventTarget | null): boolean =>
  isInside(target, controls) ||
  (isTabbing &&
    target instanceof Element &&
    target.matches(":focus-visible") &&
    !isSelectedRow(target))

/** Escape leads back to the selected blocks. */
const leaveControl = ({ key }: KeyboardEvent): boolean => {
  const selected = key === "Escape" ? selectedBlocks() : null
  if (!selected) return false
  leaveField()
  focusRow(rowElement(selected.pane.pane, selected.head))
  return true
}

const handleKey = (event: KeyboardEvent): void => {
  if (event.defaultPrevented || isInside(event.target, ownKeys)) return
  const isTaken = isOnControl(event.target) ? leaveControl(event) : handleSelectionKey(event)
  const step = isTaken ? null : undoRedoKey(event)
  if (isTaken || step) event.preventDefault()
  if (step) flushSync(step)
}

/** A Tab that has indented something leads to no control. */
const watchTabbing = (): (() => void) => {
  const endPresses = onOutsidePress(
    () => {
      isTabbing = false
    },
    { event: "pointerdown" },
  )
  const endKeys = onKeyLayer("last", ({ key, defaultPrevented }) => {
    isTabbing ||= key === "Tab" && !defaultPrevented
  })
  return () => {
    endPresses()
    endKeys()
  }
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

/** Without a text selection Safari asks first whether there is anything to copy. */
const offerBlocks = (event: Event): void => {
  if (selectedFor(event)) event.preventDefault()
}

/**
 * On Linux the middle button pastes the text that was selected last, wherever the caret or the
 * selected blocks are. It is meant only for a text that one points at, not for links and tabs.
 */
const keepMiddlePaste = (event: MouseEvent): void => {
  const { button, target, type } = event
  const isText =
    target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"))
  // Firefox pastes after the click, with which it also opens links.
  const isLink = type === "auxclick" && elementOf(target)?.closest("a[href]")
  if (button === 1 && !isText && !isLink) event.preventDefault()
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

const install = (expectNote: () => void): (() => void) => {
  const removals = [
    onKeyLayer("page", handleKey),
    watchTabbing(),
    installClipboard(),
    installDragSelect(),
    installFileDrop(),
    installPageDrop(),
    installLinkHandler(),
    tellLine(),
    writeWherePressed(expectNote),
  ]
  return () => {
    for (const remove of removals) remove()
  }
}

/**
 * Called once, before the keyboard of the page, which takes what is left. `expectNote` takes what is typed
 * for a page that was pressed before anybody knew its note.
 */
export const useOutlineDocumentEvents = (expectNote: () => void): void =>
  useEffect(() => install(expectNote), [expectNote])
