import { attributeSelector } from "./domAttributes.ts"

/**
 * The browser's registry for colouring text without changing the page, if it has one.
 * `::highlight()` sets the looks.
 */
export const textHighlights = (): HighlightRegistry | null => globalThis.CSS?.highlights ?? null

/** The rows with coloured text, by the name of the highlight. */
const colouredRows = new Map<string, ReadonlySet<Element>>()

/**
 * Marks rows with coloured text. A font may draw two letters as one sign, which can't be half coloured,
 * so the style sheet separates the letters there.
 */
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

/** Colours these ranges, instead of those that the name had before. */
export const highlightText = (name: string, ranges: readonly Range[]): void => {
  const highlights = textHighlights()
  if (!highlights) return
  // Safari keeps showing old ranges unless they are cleared first.
  highlights.get(name)?.clear()
  partLetters(name, ranges)
  if (!ranges.length) {
    highlights.delete(name)
    return
  }
  const highlight = new Highlight()
  for (const range of ranges) highlight.add(range)
  highlights.set(name, highlight)
  // Safari draws the new colours at once only when the priority changes. It is the same for all.
  highlight.priority = 1
}
