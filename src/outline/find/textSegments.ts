/**
 * From offsets in the plain text of a block to places on the page. A link, a reference and a line
 * break each count one character there, and a formula as many as its source.
 */
import { attributeSelector } from "#shared/lib/domAttributes.ts"

interface TextSegment {
  readonly start: number
  readonly end: number
  readonly node: Node
  /** Else it is an element that stands for the characters as a whole. */
  readonly isText: boolean
}

const notText = "[data-callout-icon], [data-caption-placeholder]"
const oneCharacter = `br, ${attributeSelector("wikiLink")}, ${attributeSelector("blockRef")}`
const codeLine = '[data-slot="code-block-line-content"]'

export const textSegments = (root: Element): readonly TextSegment[] => {
  const segments: TextSegment[] = []
  let offset = 0
  let lines = 0
  const add = (node: Node, length: number, isText: boolean) => {
    if (length) segments.push({ start: offset, end: offset + length, node, isText })
    offset += length
  }
  const visit = (node: Node): void => {
    if (node instanceof Text) add(node, node.length, true)
    if (!(node instanceof Element) || node.matches(notText)) return
    const formula = node.getAttribute("data-math-len")
    if (node.matches(oneCharacter)) offset++
    else if (formula !== null) add(node, Number(formula), false)
    else {
      const isLine = node.matches(codeLine)
      if (isLine && lines++) offset++
      // An empty line is drawn with a line feed, or it would have no height.
      if (!isLine || node.textContent !== "\n") for (const child of node.childNodes) visit(child)
    }
  }
  for (const child of root.childNodes) visit(child)
  return segments
}

const firstEndingAfter = (segments: readonly TextSegment[], offset: number): number => {
  let low = 0
  let high = segments.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (segments[middle]!.end > offset) high = middle
    else low = middle + 1
  }
  return low
}

/** Null where the page shows nothing of that text. */
export const rangeInText = (
  segments: readonly TextSegment[],
  from: number,
  to: number,
): Range | null => {
  let at = firstEndingAfter(segments, from)
  const first = segments[at]
  if (!first || first.start >= to) return null
  while ((segments[at + 1]?.start ?? to) < to) at++
  const last = segments[at]!
  const range = document.createRange()
  if (first.isText) range.setStart(first.node, Math.max(0, from - first.start))
  else range.setStartBefore(first.node)
  if (last.isText) range.setEnd(last.node, Math.min(to, last.end) - last.start)
  else range.setEndAfter(last.node)
  return range.collapsed ? null : range
}
