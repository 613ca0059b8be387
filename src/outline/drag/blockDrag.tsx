/** Dragging blocks, from the first movement to the drop. All ways to drag use these functions. */

import { zoomPane } from "#core/navigation/routes/router.ts"
import { dispatchAndSelect, outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { paneOfElement } from "#shared/lib/domAttributes.ts"
import { isDragClick, type Press, startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { zoomWhileWriting } from "../commands/leaveZoom.ts"
import type { RowContext } from "../kinds/rowKind.ts"
import { createEdgeScroller, edgeScrollStep } from "../selection/edgeScroll.ts"
import { leaveField } from "../selection/rowElements.ts"
import { affectedBlocks } from "../selection/selectedBlocks.ts"
import { createDragGhost, moveDragGhost, removeDragGhost } from "./dragGhost.ts"
import {
  type DropTarget,
  dragStore,
  dropTargetAt,
  isOverOtherOutline,
  noDrag,
} from "./dropTarget.ts"

let under: Element | null = null

const markUnder = (element: Element | null, isRefused = false): void => {
  if (element === under) return
  under?.removeAttribute("data-drag-over")
  element?.setAttribute("data-drag-over", isRefused ? "refused" : "")
  under = element
}

/** `element` is the pressed element. */
export const beginBlockDrag = (element: Element, pane: string, ids: readonly string[]): void => {
  dragStore.setState({ ...noDrag, pane, ids })
  createDragGhost(element, ids)
}

const isSamePlace = (found: DropTarget): boolean => {
  const { target, line } = dragStore.getState()
  return (
    target?.id === found.target.id &&
    target.place === found.target.place &&
    line?.top === found.line.top &&
    line.left === found.line.left
  )
}

/**
 * Finds the place under the pointer. Beside the rows the last place stays. Another outline takes no
 * blocks, and the cursor shows that.
 */
export const aimBlockDrag = (x: number, y: number, childIntent?: boolean): void => {
  const { pane, ids, target } = dragStore.getState()
  const element = document.elementFromPoint(x, y)
  const isElsewhere = isOverOtherOutline(element, pane)
  markUnder(element, isElsewhere)
  if (isElsewhere) {
    if (target) dragStore.setState({ target: null, line: null })
    return
  }
  const found = dropTargetAt(x, y, pane, ids, childIntent)
  if (found && !isSamePlace(found)) dragStore.setState(found)
}

export const endBlockDrag = (): void => {
  removeDragGhost()
  markUnder(null)
  dragStore.setState(noDrag)
}

export const dropBlocks = (): void => {
  const { pane, ids, target } = dragStore.getState()
  if (target) {
    dispatchAndSelect({ type: "moveBlocks", ids, targetId: target.id, place: target.place }, pane)
  }
  endBlockDrag()
}

// What stands before the text of a block: a drag moves the block

interface MarkerPress {
  /** While clicking, the pointer may move by this many pixels. */
  readonly distance: number
  readonly click?: (pane: string) => void
}

/**
 * Only for the mouse. On touch screens a finger scrolls, or drags the block itself by a long press.
 */
const startMarkerDrag = (press: Press, id: string, { distance, click }: MarkerPress): void => {
  const marker = press.currentTarget
  // Keeps the caret in the text, where it also returns when the block's menu closes.
  press.preventDefault()
  if (press.button !== 0 || !(marker instanceof Element)) return
  const pane = paneOfElement(marker) ?? "main"
  let [x, y] = [0, 0]
  const aim = () => aimBlockDrag(x, y)
  const scroller = createEdgeScroller(
    scrollParentOf(marker),
    container => {
      const { top, bottom } = container.getBoundingClientRect()
      return edgeScrollStep(y, top, bottom)
    },
    aim,
  )
  startPointerDrag(press, {
    distance,
    click: () => click?.(pane),
    begin: () => {
      const ids = affectedBlocks(pane, id)
      leaveField()
      setSelection({ anchor: ids[0]!, head: ids.at(-1)! }, pane)
      beginBlockDrag(marker, pane, ids)
    },
    move: (event, dx, dy) => {
      x = event.clientX
      y = event.clientY
      moveDragGhost(dx, dy)
      aim()
      scroller.start()
    },
    end: release => {
      scroller.stop()
      if (release) dropBlocks()
      else endBlockDrag()
    },
  })
}

/** A click on the bullet zooms into the block. */
export const startBulletDrag = (press: Press, id: string): void =>
  startMarkerDrag(press, id, {
    distance: 4,
    click: pane => (outlineStore.getState().editing ? zoomWhileWriting : zoomPane)(pane, id),
  })

/**
 * For the checkbox that a block has in place of a bullet. It takes clicks itself, and a hand that
 * slips while it ticks moves nothing.
 */
export const checkboxDrag = (id: string): RowContext["checkboxDrag"] => ({
  onMouseDown: press => startMarkerDrag(press, id, { distance: 8 }),
  onClickCapture: event => {
    if (isDragClick(event)) event.stopPropagation()
  },
})

/**
 * The line at the place where the blocks would land. There is one for the whole page, above the
 * copy of the dragged rows, which would cover it.
 */
export const DropLine = () => {
  const line = useStateStore(dragStore, state => state.line)
  if (!line) return null
  const { top, left, width } = line
  return (
    <div
      data-drop-line=""
      className="pointer-events-none fixed z-61 h-0.5 rounded-full bg-indicator"
      style={{ top: top - 1, left, width }}
    >
      <span className="absolute -top-[3px] -left-1 size-2 rounded-full border-2 border-indicator bg-background" />
    </div>
  )
}
