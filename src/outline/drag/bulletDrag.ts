/** The bullet of a block: a click zooms into the block, a drag moves it. */

import { zoomPane } from "#core/navigation/routes/router.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { paneOfElement } from "#shared/lib/domAttributes.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { zoomWhileWriting } from "../commands/leaveZoom.ts"
import { createEdgeScroller, edgeScrollStep } from "../selection/edgeScroll.ts"
import { leaveField } from "../selection/rowElements.ts"
import { actingBlocks } from "../selection/selectedBlocks.ts"
import { aimBlockDrag, beginBlockDrag, dropBlocks, endBlockDrag } from "./blockDrag.ts"
import { moveDragGhost } from "./dragGhost.ts"

/** A hand is never quite still while it clicks. */
const clickTolerance = 4

type BulletPress = Pick<
  MouseEvent,
  "button" | "clientX" | "clientY" | "preventDefault" | "currentTarget"
>

export const startBulletDrag = (press: BulletPress, id: string): void => {
  const bullet = press.currentTarget
  if (press.button !== 0 || !(bullet instanceof Element)) return
  press.preventDefault()
  const pane = paneOfElement(bullet) ?? "main"
  const { clientX: startX, clientY: startY } = press
  let [x, y] = [startX, startY]
  let isDragging = false
  const listening = new AbortController()
  const aim = () => aimBlockDrag(x, y)
  const scroller = createEdgeScroller(
    scrollParentOf(bullet),
    container => {
      const { top, bottom } = container.getBoundingClientRect()
      return edgeScrollStep(y, top, bottom)
    },
    aim,
  )

  const stop = () => {
    listening.abort()
    scroller.stop()
  }
  const cancel = () => {
    stop()
    endBlockDrag()
  }

  const begin = () => {
    isDragging = true
    const ids = actingBlocks(pane, id)
    leaveField()
    setSelection({ anchor: ids[0]!, head: ids.at(-1)! }, pane)
    beginBlockDrag(bullet, pane, ids)
  }

  const onMove = (event: MouseEvent) => {
    // The button was released where the page could not see it.
    if (!(event.buttons & 1)) return cancel()
    x = event.clientX
    y = event.clientY
    if (!isDragging && Math.hypot(x - startX, y - startY) < clickTolerance) return
    if (!isDragging) begin()
    moveDragGhost(x - startX, y - startY)
    aim()
    scroller.start()
  }

  const onUp = (event: MouseEvent) => {
    if (event.button !== 0) return
    stop()
    if (isDragging) dropBlocks()
    else if (outlineStore.getState().editing) zoomWhileWriting(pane, id)
    else zoomPane(pane, id)
  }

  const onKey = (event: KeyboardEvent) => {
    if (!isDragging || event.key !== "Escape") return
    event.preventDefault()
    cancel()
  }

  const options = { capture: true, signal: listening.signal }
  window.addEventListener("mousemove", onMove, options)
  window.addEventListener("mouseup", onUp, options)
  window.addEventListener("keydown", onKey, options)
}
