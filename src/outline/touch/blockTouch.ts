/**
 * Touch gestures on blocks in the native shells for phones. A long press selects a block and opens
 * its menu, and moving the finger then drags the block. The handle beside an edited block drags
 * without a long press.
 */
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  elementOf,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { aimBlockDrag, beginBlockDrag, dropBlocks, endBlockDrag } from "../drag/blockDrag.tsx"
import { moveDragGhost } from "../drag/dragGhost.ts"
import { rowKind } from "../kinds/rowKinds.tsx"
import { blockMenuStore } from "../menu/menuContext.ts"
import { nativeBlockMenuGroups } from "../menu/nativeMenu.ts"
import { createEdgeScroller, type EdgeScroller } from "../selection/edgeScroll.ts"
import { leaveField } from "../selection/rowElements.ts"

const longPressTime = 450
/** If the finger moves farther than this before the long press, it scrolls. */
const pressTolerance = 10
const dragStart = 6
/** If the finger moves this far to the right, the block is dropped under the row. */
const childDistance = 40
const edgeZone = 72
const edgeStep = 8

interface Touch {
  readonly id: string
  readonly pane: string
  readonly block: Element
  readonly startX: number
  readonly startY: number
  x: number
  y: number
  readonly onHandle: boolean
  readonly hasPageMenu: boolean
  isHeld: boolean
  isDragging: boolean
  readonly scroller: EdgeScroller
}

const aim = ({ x, y, startX }: Touch): void => aimBlockDrag(x, y, x - startX > childDistance)

const edgeStepAt = (y: number): number => {
  const { offsetTop = 0, height = innerHeight } = visualViewport ?? {}
  if (y < offsetTop + edgeZone) return -edgeStep
  return y > offsetTop + height - edgeZone ? edgeStep : 0
}

const select = ({ pane, id }: Touch): void => {
  leaveField()
  setSelection({ anchor: id, head: id }, pane)
  document.getSelection()?.removeAllRanges()
}

/** The shell draws the menu, and calls the page with the chosen action. */
const openShellMenu = ({ block, pane, id }: Touch): void => {
  const view = resolvePane(outlineStore.getState(), pane)
  const items = nativeBlockMenuGroups(pane, id)
  if (!view || !items?.length) return
  const { x, y, width, height } = (block.firstElementChild ?? block).getBoundingClientRect()
  const rect = { x, y, width, height }
  postToShell({ type: "blockMenu", id, pane, objectId: view.objectId, rect, items })
}

/** Null if the touch isn't on a block, or has another meaning. */
const readTouch = (event: TouchEvent): Touch | null => {
  const [finger, ...others] = event.touches
  const target = elementOf(event.target)
  const block = target?.closest(`${attributeSelector("outline")} ${attributeSelector("blockId")}`)
  const id = readAttribute(block, "blockId")
  if (!finger || others.length || !target || !block || !id) return null
  const pane = paneOfElement(block) ?? "main"
  const onHandle = target.closest("[data-block-handle]") !== null
  const hasPageMenu = !rowKind(block.getAttribute("data-kind") ?? undefined).hasHandle
  const { editing } = outlineStore.getState()
  const isOwnTouch =
    hasPageMenu ||
    target.closest("button") !== null ||
    isInside(target, ["input", "textarea", "noteVisualization"]) ||
    (editing?.id === id && editing.pane === pane)
  if (onHandle ? hasPageMenu : isOwnTouch && !target.closest("[data-bullet]")) return null
  const { clientX: x, clientY: y } = finger
  const touch: Touch = {
    id,
    pane,
    block,
    startX: x,
    startY: y,
    x,
    y,
    onHandle,
    hasPageMenu,
    isHeld: onHandle,
    isDragging: false,
    scroller: createEdgeScroller(
      block.closest(".note-scroll"),
      () => edgeStepAt(touch.y),
      () => aim(touch),
    ),
  }
  return touch
}

/** Called once by start-up. */
export const installBlockTouch = (): void => {
  const root = document.documentElement
  let touch: Touch | null = null
  let pressTimer: ReturnType<typeof setTimeout> | undefined
  let listening = new AbortController()

  const reset = () => {
    clearTimeout(pressTimer)
    listening.abort()
    root.removeAttribute("data-block-touch")
    root.removeAttribute("data-block-hold")
    touch?.block.firstElementChild?.removeAttribute("data-touched")
    touch?.scroller.stop()
    if (touch?.isDragging) endBlockDrag()
    touch = null
  }

  const hold = (held: Touch) => {
    held.isHeld = true
    postToShell({ type: "haptic" })
    if (held.hasPageMenu) {
      const { id, pane, x, y } = held
      blockMenuStore.setState({ id, pane, x, y })
      return
    }
    select(held)
    root.setAttribute("data-block-hold", "")
  }

  const onStart = (event: TouchEvent) => {
    reset()
    const started = readTouch(event)
    if (!started) return
    touch = started
    root.setAttribute("data-block-touch", "")
    started.block.firstElementChild?.setAttribute("data-touched", "")
    followAlone(event.target as Element)
    if (!started.isHeld) pressTimer = setTimeout(() => hold(started), longPressTime)
  }

  const onMove = (event: TouchEvent) => {
    const [finger] = event.touches
    if (!touch || !finger) return
    touch.x = finger.clientX
    touch.y = finger.clientY
    const distance = Math.hypot(touch.x - touch.startX, touch.y - touch.startY)
    if (!touch.isHeld) {
      if (distance > pressTolerance) reset()
      return
    }
    if (touch.hasPageMenu) return
    event.preventDefault()
    if (!touch.isDragging) {
      if (distance <= dragStart) return
      if (touch.onHandle) select(touch)
      touch.isDragging = true
      beginBlockDrag(touch.block, touch.pane, [touch.id])
    }
    moveDragGhost(0, touch.y - touch.startY)
    aim(touch)
    touch.scroller.start()
  }

  const onEnd = (event: TouchEvent) => {
    if (touch?.isHeld) {
      event.preventDefault()
      if (touch.isDragging) {
        touch.isDragging = false
        dropBlocks()
      } else if (!touch.hasPageMenu) {
        if (touch.onHandle) select(touch)
        openShellMenu(touch)
      }
    }
    reset()
  }

  const onCancel = () => {
    if (touch?.isHeld && !touch.isDragging && !touch.hasPageMenu) openShellMenu(touch)
    reset()
  }

  const following = { touchmove: onMove, touchend: onEnd, touchcancel: onCancel }

  /**
   * The touched element may leave the page, as the handle does with the caret and rows do far from
   * the window. From then on its events reach only listeners on the element itself.
   */
  const followAlone = (target: Element) => {
    listening = new AbortController()
    for (const [type, follow] of Object.entries(following)) {
      const listener = (event: Event) => {
        if (!target.isConnected) follow(event as TouchEvent)
      }
      target.addEventListener(type, listener, { passive: false, signal: listening.signal })
    }
  }

  document.addEventListener("touchstart", onStart, { passive: true })
  // The system's own long press would also open the page's menu, or drag a link.
  const keepFromSystem = (event: Event) => {
    if (!touch) return
    event.preventDefault()
    event.stopPropagation()
  }
  document.addEventListener("contextmenu", keepFromSystem, true)
  document.addEventListener("dragstart", keepFromSystem, true)
  for (const [type, follow] of Object.entries(following)) {
    document.addEventListener(type, event => follow(event as TouchEvent), { passive: false })
  }
}
