/** Where the tabs stood when a drag began: meanwhile they move out of the way. */
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { dropIndex } from "#core/navigation/tabs/tabList.ts"

/** Places in a strip count from its beginning, also when it is scrolled. */
export interface TabSlot {
  readonly id: string
  readonly left: number
  readonly width: number
}

const gap = 2

const centerOf = ({ left, width }: TabSlot): number => left + width / 2

const nearestSlot = (slots: readonly TabSlot[], x: number): TabSlot | undefined => {
  const distance = (slot: TabSlot) => Math.abs(centerOf(slot) - x)
  return slots.toSorted((a, b) => distance(a) - distance(b))[0]
}

/** The index that a tab of the strip gets when its middle is held at `x`. */
export const sortedIndex = (slots: readonly TabSlot[], x: number): number => {
  const nearest = nearestSlot(slots, x)
  return nearest ? slots.indexOf(nearest) : 0
}

/** How the others make room when a tab goes from one index to another. */
export const shiftsFor = (
  slots: readonly TabSlot[],
  from: number,
  to: number,
): ReadonlyMap<string, number> => {
  const step = (slots[from]?.width ?? 0) + gap
  const shiftOf = (index: number) =>
    from < index && index <= to ? -step : to <= index && index < from ? step : 0
  return new Map(slots.flatMap(({ id }, index) => (shiftOf(index) ? [[id, shiftOf(index)]] : [])))
}

/** The index that a tab from the other side gets when the pointer is at `x`. */
export const insertedIndex = (slots: readonly TabSlot[], x: number): number => {
  const nearest = nearestSlot(slots, x)
  return dropIndex(
    slots.map(({ id }) => id),
    nearest?.id,
    x,
    nearest,
  )
}

// The page

const stripOf = (side: Side): HTMLElement | null =>
  document.querySelector(`[data-tab-strip="${side}"]`)

const scrollerOf = (side: Side): Element | null =>
  stripOf(side)?.querySelector('[role="tablist"]') ?? null

const originOf = (side: Side): number => {
  const scroller = scrollerOf(side)
  return scroller ? scroller.getBoundingClientRect().left - scroller.scrollLeft : 0
}

/** From a place in the window to one in the strip. */
export const inStrip = (side: Side, clientX: number): number => clientX - originOf(side)

export const measureSlots = (side: Side): readonly TabSlot[] =>
  [...(stripOf(side)?.querySelectorAll<HTMLElement>("[data-workspace-tab]") ?? [])].map(tab => {
    const { left, width } = tab.getBoundingClientRect()
    return { id: tab.dataset.workspaceTab!, left: inStrip(side, left), width }
  })

export interface Point {
  readonly x: number
  readonly y: number
}

const isWithin = (element: Element | null, { x, y }: Point): boolean => {
  const box = element?.getBoundingClientRect()
  return Boolean(box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom)
}

export const isOverStrip = (side: Side, point: Point): boolean => isWithin(stripOf(side), point)

export const isOverGap = (point: Point): boolean =>
  isWithin(document.querySelector("[data-tab-ghost]"), point)

/** The half of the window under the pointer; in zen mode one covers the other. */
export const sideAt = (point: Point): Side | null => {
  const isOver = (side: Side) =>
    isWithin(document.querySelector(`[data-tab-drop-zone="${side}"]`), point)
  return isOver("panel") ? "panel" : isOver("main") ? "main" : null
}

/** So near an edge, as a part of the strip's width, the strip scrolls by itself. */
const scrollingPart = 0.15
const scrollStep = 8

export const scrollStripAt = (side: Side, point: Point): void => {
  const scroller = scrollerOf(side)
  if (!scroller || !isOverStrip(side, point)) return
  const { left, right, width } = scroller.getBoundingClientRect()
  const edge = width * scrollingPart
  if (point.x < left + edge) scroller.scrollLeft -= scrollStep
  else if (point.x > right - edge) scroller.scrollLeft += scrollStep
}
