/** Selecting whole blocks by dragging the mouse from the text of one into another. */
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
  elementOf,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { scrollParentOf, scrolls } from "#shared/lib/scrollParent.ts"
import { createEdgeScroller, type EdgeScroller, edgeScrollStep } from "./edgeScroll.ts"
import { cellOf, leaveField } from "./rowElements.ts"

interface BlockPlace {
  readonly id: string
  readonly pane: string
  /** Where the text that was pressed is the one of a table cell. */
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

/** Between the rows of a list one is in none of them, nor in the block that they stand under. */
const isBetweenRows = (element: Element): boolean =>
  element.closest(`${attributeSelector("blockId")}, ${childList}`)?.matches(childList) ?? false

/** Of what lies in an outline inside the one of the pane, the row that holds that outline. */
const climbToPane = (element: Element | null, pane: string): Element | null => {
  let inPane = element
  let around = element?.closest(outline)
  while (around && readAttribute(around, "pane") !== pane) {
    inPane = around.parentElement
    around = inPane?.closest(outline)
  }
  return around ? inPane : element
}

/** Beside the rows it is the row at that height. */
const blockAtPoint = (x: number, y: number, pane: string): BlockPlace | null => {
  const element = climbToPane(document.elementFromPoint(x, y), pane)
  const around = element?.closest(outline)
  if (!element || !around || element.closest(rowLine)) return placeOf(element)
  const edge = around.getBoundingClientRect().right - 4
  const beside = climbToPane(document.elementFromPoint(edge, y), pane)
  if (beside?.closest(rowLine)) return placeOf(beside)
  return isBetweenRows(element) ? null : placeOf(element)
}

/** These have drags of their own. */
const ownDrags = [
  "video",
  "audio",
  "input",
  ...["image", "video", "pdf", "frame", "column", "diagram", "code-diagram"].map(
    name => `[data-${name}-resize]`,
  ),
].join(", ")

/** These see to the selection themselves. */
const ownPresses = "button, [role=toolbar], .row-divider"

/** Whoever scrolls on goes on with what is selected. */
const isOnScrollbar = ({ offsetX }: MouseEvent, target: Element): boolean =>
  scrolls(target) && offsetX >= target.clientWidth

interface Press {
  /** Where the selection starts. */
  readonly anchor: BlockPlace
  readonly outline: Element
  readonly scroller: EdgeScroller
  readonly container: Element | null
  /** The browser selects text only where the editor already was; else we do. */
  readonly selectsText: boolean
  /**
   * Whether text was selected when the mouse first moved: words or a line by several clicks, or what
   * is being dragged away. That stays as it is.
   */
  hadText: boolean | null
  /** Where a link was pressed: that opens no editor before it has become a drag. */
  link: { readonly x: number; readonly y: number } | null
  /** Whole blocks are selected; from then on even the first one is, alone. */
  hasBlocks: boolean
  x: number
  y: number
}

let press: Press | null = null

/** Whether whole blocks are selected. */
const selectToPointer = (current: Press): boolean => {
  const { anchor, container } = current
  const sides = current.outline.getBoundingClientRect()
  const x = clamp(current.x, sides.left + 1, sides.right - 4)
  const ends = container?.getBoundingClientRect()
  const y = ends ? clamp(current.y, ends.top + 2, ends.bottom - 2) : current.y
  const place = blockAtPoint(x, y, anchor.pane)
  if (place?.pane !== anchor.pane) return current.hasBlocks
  if (place.id === anchor.id && !current.hasBlocks) return false
  current.hasBlocks = true
  const { selection } = outlineStore.getState()
  const isSame =
    selection?.pane === anchor.pane && selection.anchor === anchor.id && selection.head === place.id
  if (!isSame) setSelection({ anchor: anchor.id, head: place.id }, anchor.pane)
  return true
}

/** The press that opened the editor was taken from the browser, and with it the drag. */
const selectText = (current: Press): void => {
  const { anchor, link, x, y } = current
  if (link && Math.hypot(x - link.x, y - link.y) > clickTolerance) {
    current.link = null
    flushSync(() => setEditing({ ...anchor, caret: link }))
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

const startPress = (event: MouseEvent, target: Element, text: Element): void => {
  const block = placeOf(text)
  const cell = cellOf(text)
  const place = block && cell ? { ...block, cell } : block
  const around = text.closest(outline)
  if (!place || !around) return
  const state = outlineStore.getState()
  const extended = event.shiftKey ? extendSelection(state, place.pane, place.id) : null
  const selectsText = !target.closest(editor)
  const isOnLink =
    selectsText && !currentPref(readingModePref) && textLinkAt(target)?.element.matches("a")
  if (isOnLink) {
    // Else the browser drags away what we select.
    event.preventDefault()
    leaveField()
  }
  const container = scrollParentOf(text)
  const current: Press = {
    anchor: extended ? { id: extended.anchor, pane: place.pane } : place,
    outline: around,
    container,
    scroller: createEdgeScroller(
      container,
      element => {
        const { top, bottom } = element.getBoundingClientRect()
        return edgeScrollStep(current.y, top, bottom)
      },
      () => selectToPointer(current),
    ),
    selectsText,
    // With Shift the press itself selects, and the drag goes on from there.
    hadText: event.shiftKey ? false : null,
    link: isOnLink ? { x: event.clientX, y: event.clientY } : null,
    hasBlocks: extended !== null,
    x: event.clientX,
    y: event.clientY,
  }
  press = current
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
  if (text) startPress(event, target, text)
  else if (!target.closest(ownPresses) && !isInside(target, ["menu", "dialog", "alertdialog"])) {
    setSelection(null)
  }
}

const onMove = (event: MouseEvent): void => {
  // The button may have been released where the page could not see it.
  if (!(event.buttons & 1)) endPress()
  if (!press) return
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
  document.addEventListener("mousemove", onMove, options)
  document.addEventListener("mouseup", endPress, options)
  return () => {
    listening.abort()
    endPress()
  }
}
