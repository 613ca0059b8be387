/**
 * Tells the style sheet whether a row that scrolls sideways has ends to fade (`fade-ends`): it would
 * keep those of a row that fits again.
 */
export const markOverflow = (row: HTMLElement | null): (() => void) | undefined => {
  if (!row) return undefined
  const observer = new ResizeObserver(() =>
    row.toggleAttribute("data-overflowing", row.scrollWidth > row.clientWidth),
  )
  observer.observe(row)
  if (row.firstElementChild) observer.observe(row.firstElementChild)
  return () => observer.disconnect()
}
