/** What all ways to drag blocks have in common, from the first movement to the drop. */
import { dispatchAndSelect } from "#model/store/outlineStore.ts"
import { createDragGhost, removeDragGhost } from "./dragGhost.ts"
import { type DropTarget, dragStore, dropTargetAt, noDrag } from "./dropTarget.ts"

let under: Element | null = null

const markUnder = (element: Element | null): void => {
  if (element === under) return
  under?.removeAttribute("data-drag-over")
  element?.setAttribute("data-drag-over", "")
  under = element
}

/** `element` is what was pressed. */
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

/** Where nothing can be dropped, the last place stays the target. */
export const aimBlockDrag = (x: number, y: number, childIntent?: boolean): void => {
  const { pane, ids } = dragStore.getState()
  markUnder(document.elementFromPoint(x, y))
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
  endBlockDrag()
  if (!target) return
  dispatchAndSelect({ type: "moveBlocks", ids, targetId: target.id, place: target.place }, pane)
}
