/** Colours text without touching the page; not every browser can. `::highlight()` says how it looks. */
export const textHighlights = (): HighlightRegistry | null => globalThis.CSS?.highlights ?? null

/** In place of what the name stood for until now. */
export const highlightText = (name: string, ranges: readonly Range[]): void => {
  const highlights = textHighlights()
  if (!highlights) return
  // Safari leaves on the screen what is merely replaced or deleted.
  highlights.get(name)?.clear()
  if (!ranges.length) {
    highlights.delete(name)
    return
  }
  const highlight = new Highlight()
  for (const range of ranges) highlight.add(range)
  highlights.set(name, highlight)
}
