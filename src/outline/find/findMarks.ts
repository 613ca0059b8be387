/** Highlights the matches in the visible rows without changing their elements. */

import type { FindHost } from "#core/navigation/notes/findHost.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import type { FindMatch } from "#model/find/findMatches.ts"
import { paneAroundTabs } from "#model/store/outlineState.ts"
import {
  attributeSelector,
  domAttributes,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"
import { coveredByKeyboard, prefersReducedMotion } from "#shared/lib/platform.ts"
import { highlightText, textHighlights } from "#shared/lib/textHighlights.ts"
import { innerText, type TextSegment, textSegments } from "../selection/textSegments.ts"
import { paneOfPart } from "./findInNote.ts"
import "./findMarks.css"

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

/** The place in the text of a link. Null if it has less text, or none. */
const placeInLink = (link: Node, offset: number): readonly [node: Node, offset: number] | null => {
  const texts = document.createTreeWalker(link, NodeFilter.SHOW_TEXT)
  let left = offset
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text
    if (left <= length) return [texts.currentNode, left]
    left -= length
  }
  return null
}

type MatchedText = Pick<FindMatch, "from" | "to" | "links">

/** Null if the page doesn't show that text. */
export const rangeInText = (
  segments: readonly TextSegment[],
  { from, to, links: inLinks }: MatchedText,
): Range | null => {
  let at = firstEndingAfter(segments, from)
  const first = segments[at]
  if (!first || first.start >= to) return null
  while ((segments[at + 1]?.start ?? to) < to) at++
  const last = segments[at]!
  const range = document.createRange()
  const start = inLinks?.start ? placeInLink(first.node, inLinks.start) : null
  const end = inLinks?.end ? placeInLink(last.node, inLinks.end) : null
  if (first.isText) range.setStart(first.node, Math.max(0, from - first.start))
  else if (start) range.setStart(...start)
  else range.setStartBefore(first.node)
  if (last.isText) range.setEnd(last.node, Math.min(to, last.end) - last.start)
  else if (end) range.setEnd(...end)
  else range.setEndAfter(last.node)
  return range.collapsed ? null : range
}

const matchName = "note-find"
const currentName = "note-find-current"

/** The elements of the current match, if they are on the page. */
interface DrawnMatch {
  readonly range: Range | null
  readonly block: Element | null
  readonly isReady: boolean
}

const nothingDrawn: DrawnMatch = { range: null, block: null, isReady: false }

export const findScroller = (side: Side): Element | null =>
  document.querySelector(attributeSelector(side === "main" ? "scroll" : "panelScroll"))

const clearBoxes = (root: ParentNode): void => {
  for (const box of root.querySelectorAll(attributeSelector("findBlockHit"))) {
    box.removeAttribute(domAttributes.findBlockHit)
  }
}

export const clearFindMarks = (): void => {
  highlightText(matchName, [])
  highlightText(currentName, [])
  clearBoxes(document)
}

/**
 * The visible blocks by pane and id, since embedded notes and lists of references may show the same
 * block again.
 */
const blocksOnPage = (scroller: Element): ReadonlyMap<string, Element> => {
  const blocks = new Map<string, Element>()
  for (const block of scroller.querySelectorAll(attributeSelector("blockId"))) {
    const pane = paneOfElement(block)
    const key = `${paneAroundTabs(pane ?? "")} ${readAttribute(block, "blockId")}`
    if (!blocks.has(key)) blocks.set(key, block)
  }
  return blocks
}

/** Drawings made from text, in which single characters can't be marked. */
const pictures = "[data-code-diagram], [data-math-block]"

/**
 * The element with the text of the block or cell. `isPicture`: it can only be marked as a whole.
 */
const textElement = (
  block: Element,
  cell: FindMatch["cell"],
): { readonly element: Element; readonly isPicture: boolean } | null => {
  const row = block.querySelector(`:scope > ${attributeSelector("blockRow")}`)
  if (cell) {
    const element = row?.querySelector(`[data-table-block] [data-cell="${cell.join(":")}"]`)
    return element ? { element, isPicture: false } : null
  }
  const box =
    row?.querySelector(`:scope > ${attributeSelector("blockText")}`) ??
    row?.querySelector("[data-task-title]")?.parentElement
  if (!box) return null
  const written = box.querySelector(`${attributeSelector("blockEditor")}, ${innerText}`)
  const picture = written ? null : box.querySelector(pictures)
  return { element: written ?? picture ?? box, isPicture: picture !== null }
}

const once = <Key, Value>(make: (key: Key) => Value): ((key: Key) => Value) => {
  const made = new Map<Key, Value>()
  return key => {
    if (!made.has(key)) made.set(key, make(key))
    return made.get(key)!
  }
}

export const drawFindMarks = (
  host: FindHost,
  matches: readonly FindMatch[],
  current: number,
): DrawnMatch => {
  const scroller = findScroller(host.side)
  if (!scroller || !matches.length || !textHighlights()) {
    clearFindMarks()
    return nothingDrawn
  }
  clearBoxes(scroller)
  const blocks = blocksOnPage(scroller)
  const paneOf = once((part: FindMatch["part"]) => paneOfPart(host, part))
  const segmentsOf = once(textSegments)
  const ranges: Range[] = []
  let drawn = nothingDrawn
  matches.forEach((match, index) => {
    const { part, blockId, cell } = match
    const block = blocks.get(`${paneOf(part)} ${blockId}`)
    const shown = block && textElement(block, cell)
    if (!shown) return
    const { element, isPicture } = shown
    const isCurrent = index === current
    if (isPicture) {
      if (isCurrent) element.setAttribute(domAttributes.findBlockHit, "current")
      else if (!readAttribute(element, "findBlockHit")) {
        element.setAttribute(domAttributes.findBlockHit, "match")
      }
    }
    const range = isPicture ? null : rangeInText(segmentsOf(element), match)
    if (isCurrent) drawn = { range, block, isReady: isPicture || range !== null }
    else if (range) ranges.push(range)
  })
  highlightText(matchName, ranges)
  highlightText(currentName, drawn.range ? [drawn.range] : [])
  return drawn
}

/**
 * The space to leave above a match for the find bar, which is higher on phones, and below it for
 * the tools of the page.
 */
const leastAbove = 104
const marginBelow = 64

const roomAbove = ({ top }: DOMRect): number => {
  const bar = document.querySelector("[data-note-find-bar]")?.getBoundingClientRect()
  return Math.max(leastAbove, (bar?.bottom ?? 0) + 8 - top)
}

/**
 * False when it must be called again, since the rows at that place are only being drawn and may be
 * higher than was assumed.
 */
export const scrollToMatch = (side: Side, { range, block }: DrawnMatch): boolean => {
  const scroller = findScroller(side)
  const hasSize = ({ width, height }: DOMRect) => width > 0 || height > 0
  const ofRange = range?.getBoundingClientRect()
  const target = ofRange && hasSize(ofRange) ? ofRange : block?.getBoundingClientRect()
  if (!scroller || !target || !hasSize(target)) return true
  const view = scroller.getBoundingClientRect()
  const top = view.top + roomAbove(view)
  const bottom = Math.min(view.bottom - marginBelow, innerHeight - coveredByKeyboard())
  if (target.top >= top && target.bottom <= bottom) return true
  const way = (target.top + target.bottom - top - bottom) / 2
  const isFar = Math.abs(way) > 2 * view.height
  const isStill = isFar || prefersReducedMotion()
  scroller.scrollBy({ top: way, behavior: isStill ? "instant" : "smooth" })
  return !isFar
}
