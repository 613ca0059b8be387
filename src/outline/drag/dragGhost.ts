/** The copy of the dragged rows that follows the pointer. */
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"
import "./drag.css"

const sourceMark = "data-drag-source"

/**
 * Attributes that the copy must not have: they would make it count as rows of an outline, or clash
 * with the original.
 */
const ownAttributes = [
  "id",
  "name",
  "data-block-id",
  "data-block-editor",
  "data-outline",
  "data-pane",
  "data-selected",
  "data-selection-head",
]
const marked = ownAttributes.map(name => `[${name}]`).join(", ")

/** Copies of these elements would load again, and might play. */
const players = "iframe, video, audio, object, embed"

let ghost: HTMLElement | null = null
let sources: readonly Element[] = []

const pixels = (length: number): string => `${length}px`

const draggedRows = (outline: Element, ids: readonly string[]): Element[] => {
  const dragged = new Set<string | null>(ids)
  const rows: Element[] = []
  for (const row of outline.querySelectorAll(attributeSelector("blockId"))) {
    const isDragged = dragged.has(readAttribute(row, "blockId"))
    if (isDragged && !rows.at(-1)?.contains(row)) rows.push(row)
  }
  return rows
}

/** `page` is an inert document, so that nothing in the copy is loaded. */
const copyRow = (page: Document, row: Element): HTMLElement => {
  const copy = page.importNode(row, true) as HTMLElement
  const sizes = [...row.querySelectorAll(players)].map(player => player.getBoundingClientRect())
  for (const [index, player] of [...copy.querySelectorAll(players)].entries()) {
    const box = page.createElement("div")
    box.style.width = pixels(sizes[index]!.width)
    box.style.height = pixels(sizes[index]!.height)
    player.replaceWith(box)
  }
  return copy
}

/** `element` is any element inside the outline. */
export const createDragGhost = (element: Element, ids: readonly string[]): void => {
  removeDragGhost()
  const outline = element.closest(attributeSelector("outline"))
  const rows = outline ? draggedRows(outline, ids) : []
  if (!outline || !rows.length) return
  const places = rows.map(row => row.getBoundingClientRect())
  const left = Math.min(...places.map(place => place.left))
  const right = Math.max(...places.map(place => place.right))
  const { top } = places[0]!

  const page = document.implementation.createHTMLDocument()
  // The outline itself is copied without content, since the rows inherit much of their look from
  // it.
  const copy = page.importNode(outline, false) as HTMLElement
  copy.className = "block-drag-ghost"
  copy.inert = true
  copy.dataset.nested = ""
  Object.assign(copy.style, {
    left: pixels(left),
    top: pixels(top),
    width: pixels(right - left),
    height: pixels(places.at(-1)!.bottom - top),
  })
  for (const [index, row] of rows.entries()) {
    const place = places[index]!
    const block = copyRow(page, row)
    block.style.left = pixels(place.left - left)
    block.style.top = pixels(place.top - top)
    block.style.width = pixels(place.width)
    copy.append(block)
  }
  for (const each of [copy, ...copy.querySelectorAll(marked)]) {
    for (const name of ownAttributes) each.removeAttribute(name)
  }

  document.body.append(copy)
  ghost = copy
  sources = rows
  for (const row of rows) row.setAttribute(sourceMark, "")
}

/** `dx` and `dy` are the distance from where the drag began. */
export const moveDragGhost = (dx: number, dy: number): void => {
  if (ghost) ghost.style.transform = `translate(${dx}px, ${dy}px)`
}

export const removeDragGhost = (): void => {
  ghost?.remove()
  ghost = null
  for (const row of sources) row.removeAttribute(sourceMark)
  sources = []
}
