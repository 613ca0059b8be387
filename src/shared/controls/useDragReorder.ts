import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from "react"
import { isComposingKey } from "#shared/lib/keyLayers.ts"

interface DropMarker {
  readonly id: string
  /** Behind the item instead of before it. */
  readonly after: boolean
}

/** Farther than this from the list there is nowhere to drop. */
const reach = 40
const dragDistance = 6
/** The click that ends a drag comes right after it. */
const suppressionTime = 400

interface ItemBox {
  readonly id: string
  readonly rect: Pick<DOMRect, "left" | "right" | "top" | "bottom">
}

export const dropMarkerAt = (
  point: { x: number; y: number },
  list: ItemBox["rect"],
  items: readonly ItemBox[],
  axis: "x" | "y",
): DropMarker | null => {
  const inReach =
    point.x >= list.left - reach &&
    point.x <= list.right + reach &&
    point.y >= list.top - reach &&
    point.y <= list.bottom + reach
  if (!inReach) return null
  const at = point[axis]
  const range = ({ rect }: ItemBox) =>
    axis === "y" ? ([rect.top, rect.bottom] as const) : ([rect.left, rect.right] as const)
  const target = items.find(item => range(item)[1] > at) ?? items.at(-1)
  if (!target) return null
  const [start, end] = range(target)
  return { id: target.id, after: at > (start + end) / 2 }
}

/** A press on an item's handle that may have become a drag. */
interface Drag {
  readonly id: string
  readonly stop: () => void
}

/** Reorders a list by dragging. Its items carry `data-drag-id`. */
export const useDragReorder = <List extends HTMLElement = HTMLElement>(
  onMove: (draggedId: string, targetId: string, after: boolean) => void,
  axis: "x" | "y" = "y",
) => {
  const list = useRef<List>(null)
  const [marker, setMarker] = useState<DropMarker | null>(null)
  const drag = useRef<Drag | null>(null)
  const suppressedUntil = useRef(0)
  const latestMove = useRef(onMove)
  latestMove.current = onMove

  useEffect(() => () => drag.current?.stop(), [])

  const start = (event: ReactPointerEvent, id: string): void => {
    if (event.button !== 0 || !event.isPrimary || event.pointerType === "touch") return
    drag.current?.stop()
    suppressedUntil.current = 0
    const container = list.current
    if (!container) return
    const handle = event.currentTarget
    const { pointerId, clientX, clientY } = event
    let dragging = false
    let shown: DropMarker | null = null

    const show = (next: DropMarker | null) => {
      if (next?.id === shown?.id && next?.after === shown?.after) return
      shown = next
      setMarker(next)
    }
    const markerAt = ({ clientX: x, clientY: y }: PointerEvent) => {
      const items = [...container.querySelectorAll<HTMLElement>("[data-drag-id]")].map(item => ({
        id: item.dataset.dragId ?? "",
        rect: item.getBoundingClientRect(),
      }))
      return dropMarkerAt({ x, y }, container.getBoundingClientRect(), items, axis)
    }

    const listening = new AbortController()
    const stop = () => {
      listening.abort()
      if (drag.current === current) drag.current = null
      if (!dragging) return
      if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId)
      show(null)
      suppressedUntil.current = performance.now() + suppressionTime
    }
    /** The button is still down, and its click comes only when it is let go. */
    const suppressUntilRelease = () => {
      const release = () => {
        if (!drag.current) suppressedUntil.current = performance.now() + suppressionTime
      }
      window.addEventListener("pointerup", release, { capture: true, once: true })
    }
    const current: Drag = { id, stop }
    drag.current = current

    const onPointer = (type: string, handler: (event: PointerEvent) => void) =>
      window.addEventListener(
        type,
        event => {
          if ((event as PointerEvent).pointerId === pointerId) handler(event as PointerEvent)
        },
        { capture: true, signal: listening.signal },
      )
    onPointer("pointermove", move => {
      if (!dragging) {
        if (Math.hypot(move.clientX - clientX, move.clientY - clientY) < dragDistance) return
        dragging = true
        handle.setPointerCapture(pointerId)
      }
      move.preventDefault()
      show(markerAt(move))
    })
    onPointer("pointerup", up => {
      const drop = dragging ? markerAt(up) : null
      stop()
      if (drop && drop.id !== id) latestMove.current(id, drop.id, drop.after)
    })
    onPointer("pointercancel", stop)
    window.addEventListener("blur", stop, { signal: listening.signal })
    window.addEventListener(
      "keydown",
      key => {
        if (key.key !== "Escape" || isComposingKey(key)) return
        key.preventDefault()
        key.stopImmediatePropagation()
        if (dragging) suppressUntilRelease()
        stop()
      },
      { capture: true, signal: listening.signal },
    )
  }

  return {
    list,
    /** Where the dragged item would land. */
    marker,
    start,
    /** Whether the click that comes now only ended a drag. */
    suppressed: (): boolean => performance.now() < suppressedUntil.current,
  }
}
