import { type DragEvent, useEffect, useRef, useState } from "react"
import { type Press, startPointerDrag } from "#shared/lib/pointerDrag.ts"

interface DropMarker {
  readonly id: string
  /** Whether the place is after the item rather than before it. */
  readonly after: boolean
}

/** Farther than this from the list, in pixels, an item can't be dropped. */
const reach = 40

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

/** Reorders a list by dragging. Its items carry `data-drag-id`. */
export const useDragReorder = <List extends HTMLElement = HTMLElement>(
  onMove: (draggedId: string, targetId: string, after: boolean) => void,
  axis: "x" | "y" = "y",
) => {
  const list = useRef<List>(null)
  const [marker, setMarker] = useState<DropMarker | null>(null)
  const stop = useRef(() => {})
  const latestMove = useRef(onMove)
  latestMove.current = onMove

  useEffect(() => () => stop.current(), [])

  const start = (press: Press, id: string, distance = 6): void => {
    const container = list.current
    if (!container) return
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
    stop.current = startPointerDrag(press, {
      distance,
      move: event => show(markerAt(event)),
      end: release => {
        const drop = release && markerAt(release)
        show(null)
        if (drop && drop.id !== id) latestMove.current(id, drop.id, drop.after)
      },
    })
  }

  return {
    list,
    /** The place where the dragged item would land. */
    marker,
    start,
    /** For a handle, which a finger drags, too, as it scrolls nothing there. It does nothing for a key. */
    handle: (id: string) => ({
      tabIndex: -1,
      style: { touchAction: "none" },
      onPointerDown: (press: Press) => start(press, id, press.pointerType === "touch" ? 0 : 6),
    }),
  }
}

/** For an element that is marked while something that it accepts is dragged over it. */
export const useDropMark = () => {
  const [isMarked, setMarked] = useState(false)
  useEffect(() => {
    if (!isMarked) return
    const end = () => setMarked(false)
    addEventListener("dragend", end)
    return () => removeEventListener("dragend", end)
  }, [isMarked])
  const onDragLeave = (event: DragEvent): void => {
    const { currentTarget, relatedTarget, clientX, clientY } = event
    // Safari doesn't say where the pointer went, which may be a part of the same element.
    const next = relatedTarget ?? document.elementFromPoint(clientX, clientY)
    if (!currentTarget.contains(next as Node | null)) setMarked(false)
  }
  return { isMarked, setMarked, onDragLeave }
}
