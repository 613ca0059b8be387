/** The bullet of a block: a click zooms into the block, a drag moves it. */

import { zoomPane } from "#core/navigation/routes/router.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { paneOfElement } from "#shared/lib/domAttributes.ts"
import { type Press, startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { zoomWhileWriting } from "../commands/leaveZoom.ts"
import { createEdgeScroller, edgeScrollStep } from "../selection/edgeScroll.ts"
import { leaveField } from "../selection/rowElements.ts"
import { actingBlocks } from "../selection/selectedBlocks.ts"
import { aimBlockDrag, beginBlockDrag, dropBlocks, endBlockDrag } from "./blockDrag.ts"
import { moveDragGhost } from "./dragGhost.ts"

/** A hand is never quite still while it clicks. */
const clickTolerance = 4

/** For the press of a mouse: a finger scrolls, or holds the block itself. */
export const startBulletDrag = (press: Press, id: string): void => {
  const bullet = press.currentTarget
  if (press.button !== 0 || !(bullet instanceof Element)) return
  press.preventDefault()
  const pane = paneOfElement(bullet) ?? "main"
  let [x, y] = [0, 0]
  const aim = () => aimBlockDrag(x, y)
  const scroller = createEdgeScroller(
    scrollParentOf(bullet),
    container => {
      const { top, bottom } = container.getBoundingClientRect()
      return edgeScrollStep(y, top, bottom)
    },
    aim,
  )
  startPointerDrag(press, {
    distance: clickTolerance,
    click: () => (outlineStore.getState().editing ? zoomWhileWriting : zoomPane)(pane, id),
    begin: () => {
      const ids = actingBlocks(pane, id)
      leaveField()
      setSelection({ anchor: ids[0]!, head: ids.at(-1)! }, pane)
      beginBlockDrag(bullet, pane, ids)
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
