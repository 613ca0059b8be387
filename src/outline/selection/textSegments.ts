/**
 * Where the characters of a block's plain text stand on the page. Links, references and line breaks count
 * as one character, formulas as many as their source has.
 */
import { clamp } from "#shared/lib/clamp.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

/** A piece of the text and its node. */
export interface TextSegment {
  readonly start: number
  readonly end: number
  readonly node: Node
  /** False for an element that stands for the characters as a whole. */
  readonly isText: boolean
}

const notText = "[data-callout-icon], [data-caption-placeholder]"
const links = [
  attributeSelector("wikiLink"),
  attributeSelector("blockRef"),
  "[data-task-title]",
].join(", ")
const codeLine = '[data-slot="code-block-line-content"]'

const readText = (root: ParentNode): { segments: readonly TextSegment[]; length: number } => {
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
    if (node.matches("br")) offset++
    else if (node.matches(links)) add(node, 1, false)
    else if (formula !== null) add(node, Number(formula), false)
    else {
      const isLine = node.matches(codeLine)
      if (isLine && lines++) offset++
      // Skips the line feed with which an empty line is drawn to give it its height.
      if (!isLine || node.textContent !== "\n") for (const child of node.childNodes) visit(child)
    }
  }
  for (const child of root.childNodes) visit(child)
  return { segments, length: offset }
}

export const textSegments = (root: Element): readonly TextSegment[] => readText(root).segments

/** The element with the text of a block that has other things, too. */
export const innerText = [
  '[data-slot="code-block-content"]',
  "[data-bookmark-title]",
  ...["image", "diagram", "file", "audio", "video"].map(kind => `[data-${kind}-caption]`),
].join(", ")

/**
 * The offset in the text of a block or cell that isn't edited yet. Read at the press: formulas and drawings
 * look other once they are edited, and take other room. Null if no letter stands there.
 */
export const offsetAtPoint = (box: Element, x: number, y: number): number | null => {
  const root = box.querySelector(innerText) ?? box
  const place = document.caretPositionFromPoint?.(x, y)
  const node = place?.offsetNode
  const line = place?.getClientRect()
  // Beside the text, the editor knows better which line is meant.
  if (!node || !line || !root.contains(node) || y < line.top || y > line.bottom) return null
  const element = node instanceof Element ? node : node.parentElement
  const whole = element?.closest(`${links}, [data-math-len]`)
  const before = document.createRange()
  before.setStart(root, 0)
  if (!whole || !root.contains(whole)) {
    before.setEnd(node, place.offset)
    return readText(before.cloneContents()).length
  }
  before.setEndBefore(whole)
  const start = readText(before.cloneContents()).length
  const { left, width } = whole.getBoundingClientRect()
  const length = Number(whole.getAttribute("data-math-len") ?? 1)
  return start + Math.round(clamp((x - left) / width, 0, 1) * length)
}
