/**
 * Blocks under a finger, inside the shells for phones: a long press selects a block and asks for its
 * menu, and the finger then drags it. The handle beside an edited block needs no long press.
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
/** A finger that moves farther before that is scrolling. */
const pressTolerance = 10
const dragStart = 6
/** So far to the right of where it began, the finger asks for a place under the row. */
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

/** The shell draws the menu of a text; what is chosen there comes back as a call. */
const openShellMenu = ({ block, pane, id }: Touch): void => {
  const view = resolvePane(outlineStore.getState(), pane)
  const items = nativeBlockMenuGroups(pane, id)
  if (!view || !items?.length) return
  const { x, y, width, height } = (block.firstElementChild ?? block).getBoundingClientRect()
  const rect = { x, y, width, height }
  postToShell({ type: "blockMenu", id, pane, objectId: view.objectId, rect, items })
}

/** Null where a touch is no business of ours. */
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

/** Installed once, by start-up. */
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
   * What was touched may leave the page: the handle goes with the caret, and rows that are far away
   * aren't drawn. From then on nobody else is told of the touch.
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
  // The system's own long press would open the page's menu as well, or drag a link away.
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
