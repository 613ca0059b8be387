import { attributeSelector } from "./domAttributes.ts"

/** Colours text without touching the page; not every browser can. `::highlight()` says how it looks. */
export const textHighlights = (): HighlightRegistry | null => globalThis.CSS?.highlights ?? null

/** The rows with coloured text, by the name of the colour. */
const colouredRows = new Map<string, ReadonlySet<Element>>()

/** A font may draw two letters as one, of which half can't be coloured: the style sheet parts them. */
const partLetters = (name: string, ranges: readonly Range[]): void => {
  const rows = new Set(
    ranges.flatMap(({ commonAncestorContainer: node }) => {
      const element = node instanceof Element ? node : node.parentElement
      return element?.closest(attributeSelector("blockRow")) ?? element ?? []
    }),
  )
  const before = colouredRows.get(name) ?? []
  colouredRows.set(name, rows)
  const isColoured = (row: Element) => [...colouredRows.values()].some(each => each.has(row))
  for (const row of before) if (!isColoured(row)) row.removeAttribute("data-coloured-text")
  for (const row of rows) row.setAttribute("data-coloured-text", "")
}

/** In place of what the name stood for until now. */
export const highlightText = (name: string, ranges: readonly Range[]): void => {
  const highlights = textHighlights()
  if (!highlights) return
  // Safari leaves on the screen what is merely replaced or deleted.
  highlights.get(name)?.clear()
  partLetters(name, ranges)
  if (!ranges.length) {
    highlights.delete(name)
    return
  }
  const highlight = new Highlight()
  for (const range of ranges) highlight.add(range)
  highlights.set(name, highlight)
}
