/** Where the lists at the caret stand: below or above the line, or beside it if there is little room. */
import { useEffect, useReducer } from "react"
import { type PopupPosition, placePopup } from "#shared/lib/placePopup.ts"
import type { CaretAnchor } from "./suggestState.ts"

const shellBottom = (): number =>
  parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--shell-bottom")) || 0

/** The height of some four rows. With less room, the list stands beside the line. */
const leastHeight = 160
/** The room that the list leaves for the typed text, in pixels. */
const typedWidth = 104

/** Places the list beside the line, for phones in landscape: above the keyboard there is little else. */
const placeBeside = (x: number, width: number, viewTop: number, viewBottom: number) => {
  const left = [x + typedWidth, x - width - 16].find(
    each => each >= 8 && each + width <= innerWidth - 8,
  )
  return left && { left, top: viewTop + 8, maxHeight: viewBottom - viewTop - 16 }
}

/** Places a list at the caret. On phones the keyboard covers a part of the window. */
export const placeAtCaret = (
  { x, top, y: bottom }: Omit<CaretAnchor, "from">,
  width: number,
): PopupPosition => {
  const viewTop = visualViewport?.offsetTop ?? 0
  const viewHeight = visualViewport?.height ?? innerHeight
  const viewBottom = Math.min(viewTop + viewHeight, innerHeight - shellBottom())
  const isLow = Math.max(top - viewTop, viewBottom - bottom) < leastHeight
  const beside = isLow && placeBeside(x, width, viewTop, viewBottom)
  if (beside) return beside
  const place = placePopup(
    { x, top, bottom },
    { width: innerWidth, height: innerHeight },
    {
      clampX: { width, margin: 8 },
      vertical: {
        kind: "roomier",
        gap: 4,
        margin: 8,
        roomy: 240,
        minHeight: 120,
        viewTop,
        viewBottom,
      },
    },
  )
  // A long list must not cover the text around the line.
  return { ...place, maxHeight: Math.min(place.maxHeight ?? innerHeight, innerHeight / 2) }
}

/** Draws a list anew when the keyboard comes or goes, or the page is zoomed. */
export const useViewportChanges = (): void => {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const viewport = visualViewport
    viewport?.addEventListener("resize", redraw)
    viewport?.addEventListener("scroll", redraw)
    return () => {
      viewport?.removeEventListener("resize", redraw)
      viewport?.removeEventListener("scroll", redraw)
    }
  }, [])
}
