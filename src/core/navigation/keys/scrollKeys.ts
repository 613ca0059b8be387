/**
 * Keys that scroll the page. Browsers scroll only what was pressed last, which a note isn't that was opened from
 * the sidebar or the search.
 */
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { focusedSide } from "../tabs/focusSide.ts"

/** As far as browsers scroll by an arrow key. */
const step = 40

/** How far each key scrolls, in pages. */
const pages: Readonly<Record<string, number>> = {
  PageDown: 0.875,
  PageUp: -0.875,
  Space: 0.875,
  "Shift+Space": -0.875,
  Home: Number.NEGATIVE_INFINITY,
  End: Number.POSITIVE_INFINITY,
}

const distanceOf = (key: string, page: number): number | undefined => {
  if (key === "ArrowDown") return step
  if (key === "ArrowUp") return -step
  const distance = pages[key]
  return distance && distance * page
}

/** Returns whether the key has scrolled the page. */
export const scrollByKey = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const scroller = document.querySelector(
    attributeSelector(focusedSide() === "panel" ? "panelScroll" : "scroll"),
  )
  if (ctrl || alt || meta || !scroller) return false
  const { clientHeight, scrollHeight, scrollTop } = scroller
  const distance = distanceOf(name, clientHeight)
  if (distance === undefined) return false
  const top = Math.max(0, Math.min(scrollTop + distance, scrollHeight))
  const isSmooth = Number.isFinite(distance) && !prefersReducedMotion()
  scroller.scrollTo({ top, behavior: isSmooth ? "smooth" : "auto" })
  event.preventDefault()
  return true
}
