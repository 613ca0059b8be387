/**
 * Keys that scroll the page. Browsers scroll only what was pressed last, which a note isn't that was opened from
 * the sidebar or the search.
 */
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { focusedSide } from "../tabs/focusSide.ts"

/** How far each key scrolls, in pages. */
const distances: Readonly<Record<string, number>> = {
  PageDown: 0.875,
  PageUp: -0.875,
  Space: 0.875,
  "Shift+Space": -0.875,
  Home: Number.NEGATIVE_INFINITY,
  End: Number.POSITIVE_INFINITY,
}

/** Returns whether the key has scrolled the page. */
export const scrollByKey = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const distance = ctrl || alt || meta ? undefined : distances[name]
  const scroller = document.querySelector(
    attributeSelector(focusedSide() === "panel" ? "panelScroll" : "scroll"),
  )
  if (distance === undefined || !scroller) return false
  const { clientHeight, scrollHeight, scrollTop } = scroller
  const top = Math.max(0, Math.min(scrollTop + distance * clientHeight, scrollHeight))
  const isSmooth = Number.isFinite(distance) && !prefersReducedMotion()
  scroller.scrollTo({ top, behavior: isSmooth ? "smooth" : "auto" })
  event.preventDefault()
  return true
}
