import type { RefCallback } from "react"

/**
 * Tells the style sheet whether a row that scrolls sideways has ends to fade (`fade-ends`): it would
 * keep those of a row that fits again.
 */
export const markOverflow: RefCallback<HTMLElement> = row => {
  if (!row) return
  const observer = new ResizeObserver(() =>
    row.toggleAttribute("data-overflowing", row.scrollWidth > row.clientWidth),
  )
  observer.observe(row)
  if (row.firstElementChild) observer.observe(row.firstElementChild)
  return () => observer.disconnect()
}
