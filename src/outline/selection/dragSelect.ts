/**
 * Selects whole blocks when the mouse is dragged from one block into another. The press can also be beside
 * the text, or on the free space above or below all lines.
 */
import { TextSelection } from "prosemirror-state"
import { flushSync } from "react-dom"
import { clickTolerance, textLinkAt } from "#core/navigation/links/textLinks.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { positionAtPoint } from "#editor/surface/caret.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { extendSelection } from "#model/blocks/treeSelection.ts"
import type { CellPlace } from "#model/kinds/table.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import {
  attributeSelector,
  cellOf,
  elementOf,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { scrollParentOf, scrolls } from "#shared/lib/scrollParent.ts"
import { isOnSelectedText } from "./dragText.ts"
import { createEdgeScroller, type EdgeScroller, edgeScrollStep } from "./edgeScroll.ts"
import { distanceTo, leaveField } from "./rowElements.ts"

interface BlockPlace {
  readonly id: string
  readonly pane: string
  /** The pressed cell, if the block is a table. */
  readonly cell?: CellPlace
}

const outline = attributeSelector("outline")
const editor = attributeSelector("blockEditor")
const rowLine = attributeSelector("blockRow")
const childList = "[data-children]"
const texts = `${attributeSelector("blockText")}, [data-cell]`

const placeOf = (element: Element | null | undefined): BlockPlace | null => {
  const block = element?.closest(attributeSelector("blockId"))
  const id = readAttribute(block, "blockId")
  const pane = paneOfElement(block)
  return id && pane ? { id, pane } : null
}

/** Whether the element is the space between two rows, which belongs to no block. */
const isBetweenRows = (element: Element): boolean =>
  element.closest(`${attributeSelector("blockId")}, ${childList}`)?.matches(childList) ?? false

/**
 * For an element in an outline that is nested in this pane: the row that contains the nested
 * outline.
 */
const climbToPane = (element: Element | null, pane: string): Element | null => {
  let inPane = element
  let around = element?.closest(outline)
  while (around && readAttribute(around, "pane") !== pane) {
    inPane = around.parentElement
    around = inPane?.closest(outline)
  }
  return around ? inPane : element
}

/** Beside the rows, this is the block of the row at the same height. */
const blockAtPoint = (x: number, y: number, pane: string): BlockPlace | null => {
  const element = climbToPane(document.elementFromPoint(x, y), pane)
  const around = element?.closest(outline)
  if (!element || !around || element.closest(rowLine)) return placeOf(element)
  const edge = around.getBoundingClientRect().right - 4
  const beside = climbToPane(document.elementFromPoint(edge, y), pane)
  if (beside?.closest(rowLine)) return placeOf(beside)
  return isBetweenRows(element) ? null : placeOf(element)
}

/** Elements that react to dragging themselves. */
const ownDrags = [
  "video",
  "audio",
  "input",
  ...["image", "video", "pdf", "frame", "column", "diagram", "code-diagram"].map(
    name => `[data-${name}-resize]`,
  ),
].join(", ")

/** Elements that handle the selection themselves. */
const ownPresses = "button, [role=toolbar], .row-divider"

/** Pressing a scroll bar must not end the selection. */
const isOnScrollbar = ({ offsetX }: MouseEvent, target: Element): boolean =>
  scrolls(target) && offsetX >= target.clientWidth

interface Press {
  /** Whether the press was on selected text, which the browser then drags. */
  readonly dragsText: boolean
  readonly on: "text" | "margin" | "space above or below"
  /** The block in which the drag began. */
  readonly anchor: BlockPlace
  readonly outline: Element
  readonly scroller: EdgeScroller
  readonly container: Element | null
  /**
   * The browser selects text only if the editor was already there before the press. Otherwise this
   * code does.
   */
  readonly selectsText: boolean
  /**
   * Whether text was selected when the mouse first moved, by a double click. Such a selection stays.
   */
  hadText: boolean | null
  /** The pressed point, if it is a link or the margin. These open no editor until the press becomes a drag. */
  start: { readonly x: number; readonly y: number } | null
  /**
   * Whether whole blocks are selected. Once they are, dragging back to the first block still
   * selects that block, not its text.
   */
  hasBlocks: boolean
  x: number
  y: number
}

let press: Press | null = null

/** Selects the blocks up to the pointer. Returns whether whole blocks are selected. */
const selectToPointer = (current: Press): boolean => {
  const { anchor, container } = current
  const sides = current.outline.getBoundingClientRect()
  const x = clamp(current.x, sides.left + 1, sides.right - 4)
  const ends = container?.getBoundingClientRect()
  const y = ends ? clamp(current.y, ends.top + 2, ends.bottom - 2) : current.y
  const place = blockAtPoint(x, y, anchor.pane)
  if (place?.pane !== anchor.pane) return current.hasBlocks
  const isInText = place.id === anchor.id && current.on !== "space above or below"
  if (isInText && !current.hasBlocks) return false
  current.hasBlocks = true
  const { selection } = outlineStore.getState()
  const isSame =
    selection?.pane === anchor.pane && selection.anchor === anchor.id && selection.head === place.id
  if (!isSame) setSelection({ anchor: anchor.id, head: place.id, word: "inPlace" }, anchor.pane)
  return true
}

/**
 * The press opened the editor and prevented the browser's own selection, so the text is selected
 * here.
 */
const selectText = (current: Press): void => {
  const { anchor, start, x, y } = current
  if (start) {
    if (Math.hypot(x - start.x, y - start.y) <= clickTolerance) return
    current.start = null
    flushSync(() => setEditing({ ...anchor, caret: start }))
  }
  const { editing } = outlineStore.getState()
  if (!activeEditor || editing?.id !== anchor.id || editing.pane !== anchor.pane) return
  const { view } = activeEditor
  const head = positionAtPoint(view, x, y)
  if (head === undefined) return
  const { doc, selection, tr } = view.state
  const text = TextSelection.between(selection.$anchor, doc.resolve(head))
  if (!text.eq(selection)) view.dispatch(tr.setSelection(text))
}

type PressStart = Pick<
  Press,
  "on" | "anchor" | "outline" | "selectsText" | "hadText" | "start" | "hasBlocks"
>

const startPress = (event: MouseEvent, start: PressStart): void => {
  const { clientX: x, clientY: y } = event
  const container = scrollParentOf(start.outline)
  const scroller = createEdgeScroller(
    container,
    element => {
      const { top, bottom } = element.getBoundingClientRect()
      return edgeScrollStep(current.y, top, bottom)
    },
    () => selectToPointer(current),
  )
  const dragsText = event.detail === 1 && isOnSelectedText(event)
  const current: Press = { ...start, dragsText, container, scroller, x, y }
  press = current
}

const pressText = (event: MouseEvent, target: Element, text: Element): void => {
  const block = placeOf(text)
  const cell = cellOf(text)
  const place = block && cell ? { ...block, cell } : block
  const around = text.closest(outline)
  if (!place || !around) return
  const isOnLink =
    !currentPref(readingModePref) && textLinkAt(target) !== null && !isOnSelectedText(event)
  const isExtending = event.shiftKey && !isOnLink
  const extended = isExtending
    ? extendSelection(outlineStore.getState(), place.pane, place.id)
    : null
  if (isOnLink) {
    // Otherwise the browser would drag the link itself, and the caret would leave the words that are being
    // written.
    event.preventDefault()
    if (!activeEditor?.view.hasFocus()) leaveField()
  }
  startPress(event, {
    on: "text",
    anchor: extended ? { id: extended.anchor, pane: place.pane } : place,
    outline: around,
    selectsText: isOnLink || !target.closest(editor),
    // With Shift the press itself has selected blocks, and the drag continues from there.
    hadText: isExtending ? false : null,
    start: isOnLink ? { x: event.clientX, y: event.clientY } : null,
    hasBlocks: extended !== null,
  })
}

/** The drag begins at the line beside the pointer, or at the nearest one. */
const pressSpace = (event: MouseEvent, page: Element): void => {
  const around = page.querySelector(`${outline}:not([data-nested])`)
  const pane = readAttribute(around, "pane")
  const { clientX: x, clientY: y } = event
  const rows = [...(around?.querySelectorAll(rowLine) ?? [])].filter(
    row => paneOfElement(row) === pane,
  )
  const distances = rows.map(row => distanceTo(row.getBoundingClientRect(), y))
  const row = rows[distances.indexOf(Math.min(...distances))]
  const anchor = placeOf(row)
  if (!around || !row || !anchor) return
  const { top, bottom } = around.getBoundingClientRect()
  const isBeside = y >= top && y <= bottom
  const hasText = row.querySelector(`:scope > ${attributeSelector("blockText")}`) !== null
  startPress(event, {
    on: isBeside ? "margin" : "space above or below",
    anchor,
    outline: around,
    selectsText: isBeside && hasText,
    hadText: true,
    start: isBeside && hasText ? { x, y } : null,
    hasBlocks: false,
  })
}

const endPress = (): void => {
  press?.scroller.stop()
  press = null
}

const onDown = (event: MouseEvent): void => {
  if (event.button !== 0) return
  endPress()
  const target = elementOf(event.target)
  if (!target || target.closest(ownDrags) || isOnScrollbar(event, target)) return
  const text = target.closest(texts)
  if (text) pressText(event, target, text)
  else if (!target.closest(ownPresses) && !isInside(target, ["menu", "dialog", "alertdialog"])) {
    setSelection(null)
    const page = currentPref(readingModePref) ? null : pageOfFreeSpace(target)
    if (page) pressSpace(event, page)
  }
}

/** Text that the browser selects from the margin on only looks selected, as it is in no editor. */
const onSelectStart = (event: Event): void => {
  if (press?.on === "margin") event.preventDefault()
}

const onMove = (event: MouseEvent): void => {
  // The button may have been released outside of the window.
  if (!(event.buttons & 1)) endPress()
  if (!press) return
  if (press.dragsText) {
    // The editor would take a quick first movement for a new selection.
    event.stopImmediatePropagation()
    return
  }
  press.x = event.clientX
  press.y = event.clientY
  press.hadText ??= document.getSelection()?.isCollapsed === false
  if (selectToPointer(press)) {
    document.getSelection()?.removeAllRanges()
    event.preventDefault()
    press.scroller.start()
  } else if (press.selectsText || (!press.hadText && !elementOf(event.target)?.closest(editor))) {
    selectText(press)
  }
}

export const installDragSelect = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  document.addEventListener("mousedown", onDown, options)
  document.addEventListener("selectstart", onSelectStart, options)
  document.addEventListener("mousemove", onMove, options)
  document.addEventListener("mouseup", endPress, options)
  return () => {
    listening.abort()
    endPress()
  }
}
