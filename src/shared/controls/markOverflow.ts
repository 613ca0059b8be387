/**
 * Marks a row that scrolls sideways while it has more than fits, so that the style sheet can
 * fade its ends (`fade-ends`).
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

/** For the chosen tab of such a row, which may be out of sight. */
export const showInRow = (tab: HTMLElement | null): void =>
  tab?.scrollIntoView({ block: "nearest", inline: "center" })
