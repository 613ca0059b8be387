/**
 * Computes where a dragged tab lands. Uses the places that the tabs had when the drag began, since
 * they move during it.
 */
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { dropIndex } from "#core/navigation/tabs/tabList.ts"

/** Positions are measured from the beginning of the strip, even when it is scrolled. */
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

/** The new index of a tab in its own strip, when its middle is at `x`. */
export const sortedIndex = (slots: readonly TabSlot[], x: number): number => {
  const nearest = nearestSlot(slots, x)
  return nearest ? slots.indexOf(nearest) : 0
}

/** How far each of the other tabs moves when a tab goes from one index to another. */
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

/** The index at which a tab from the other side is inserted, when the pointer is at `x`. */
export const insertedIndex = (slots: readonly TabSlot[], x: number): number => {
  const nearest = nearestSlot(slots, x)
  return dropIndex(
    slots.map(({ id }) => id),
    nearest?.id,
    x,
    nearest,
  )
}

// Measuring the page

const stripOf = (side: Side): HTMLElement | null =>
  document.querySelector(`[data-tab-strip="${side}"]`)

const scrollerOf = (side: Side): Element | null =>
  stripOf(side)?.querySelector('[role="tablist"]') ?? null

const originOf = (side: Side): number => {
  const scroller = scrollerOf(side)
  return scroller ? scroller.getBoundingClientRect().left - scroller.scrollLeft : 0
}

/** Converts a position in the window to one in the strip. */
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

/** The side of the window below the pointer. In zen mode the panel may cover the main area. */
export const sideAt = (point: Point): Side | null => {
  const isOver = (side: Side) =>
    isWithin(document.querySelector(`[data-tab-drop-zone="${side}"]`), point)
  return isOver("panel") ? "panel" : isOver("main") ? "main" : null
}

/** The strip scrolls when the pointer is this near to one of its ends, as a part of its width. */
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
