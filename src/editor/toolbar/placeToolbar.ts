/** Where the toolbar stands beside the selected text. */
import type { CSSProperties } from "react"
import { clamp } from "#shared/lib/clamp.ts"
import type { ToolbarAnchor } from "./formatToolbarStore.ts"

export interface Size {
  readonly width: number
  readonly height: number
}

const gap = 8
const margin = 8

/** The handles that phones draw at the ends of the selected text hang below it. */
const handles = 40

/** And above it they put a menu of their own, over the page. */
const systemMenu = 56

const leftFor = (x: number, { width }: Size, room: Size): number => {
  const centre = room.width > 400 ? clamp(x, 200, room.width - 200) : room.width / 2
  return clamp(centre - width / 2, margin, Math.max(margin, room.width - width - margin))
}

/**
 * Above the text, or below it where there is no room. Under a finger it is the other way round, since
 * the system's own menu stands above.
 */
export const placeToolbar = (
  { x, y, bottom }: ToolbarAnchor,
  size: Size,
  room: Size,
  isTouch: boolean,
): CSSProperties => {
  const lowest = Math.max(margin, room.height - size.height - margin)
  const above = y - gap - size.height
  const below = bottom + (isTouch ? handles : gap)
  const fitsAbove = above >= margin
  const fitsBelow = below <= lowest
  const isBelow = isTouch ? fitsBelow || !fitsAbove : !fitsAbove && fitsBelow
  const top = isBelow ? below : above - (isTouch ? systemMenu : 0)
  return { left: leftFor(x, size, room), top: clamp(top, margin, lowest) }
}

/** The choice of notes grows and shrinks while one types, always away from the text. */
export const placePicker = ({ x, y }: ToolbarAnchor, size: Size, room: Size): CSSProperties => {
  const left = leftFor(x, size, room)
  const top = Math.max(margin, y + 24)
  const isHigh = top <= room.height * 0.4 - margin
  const maxHeight = room.height * 0.6
  return isHigh
    ? { left, top, maxHeight }
    : {
        left,
        bottom: `calc(100% - ${y - gap}px)`,
        maxHeight: Math.min(maxHeight, y - gap - margin),
      }
}
