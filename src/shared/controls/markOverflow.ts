/**
 * Marks a row that scrolls sideways while it has more than fits, so that the style sheet can
 * fade its ends (`fade-ends`).
 */
export const markOverflow = (row: HTMLElement | null): (() => void) | undefined => {
  if (!row) return undefined
  const sizes = new ResizeObserver(() =>
    row.toggleAttribute("data-overflowing", row.scrollWidth > row.clientWidth),
  )
  // What comes into a full row changes its own size, but not that of the row.
  const observeParts = () => {
    for (const part of row.children) sizes.observe(part)
  }
  const parts = new MutationObserver(observeParts)
  sizes.observe(row)
  observeParts()
  parts.observe(row, { childList: true })
  return () => {
    sizes.disconnect()
    parts.disconnect()
  }
}

/** For the chosen tab of such a row, which may be out of sight. Scrolls only the row, and not its page. */
export const showInRow = (tab: HTMLElement | null): void => {
  const row = tab?.parentElement
  if (!row) return
  const middle = (element: HTMLElement): number => {
    const { left, width } = element.getBoundingClientRect()
    return left + width / 2
  }
  row.scrollLeft += middle(tab) - middle(row)
}
