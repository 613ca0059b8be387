/** The copy of the dragged rows that follows the pointer. */
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"
import "./drag.css"

const sourceMark = "data-drag-source"

/** What would make the copy count as rows of an outline, or disturb what it was copied from. */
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

/** These would load and play once more. */
const players = "iframe, video, audio, object, embed"

let ghost: HTMLElement | null = null
let sources: readonly Element[] = []

const pixels = (length: number): string => `${length}px`

/** The pointer stays in the window, so rows that are farther away never come into view. */
const isInReach = ({ top, bottom }: DOMRect): boolean =>
  bottom > -innerHeight && top < 2 * innerHeight

/** Copies into a page in which nothing loads. */
const createCopier = () => {
  const page = document.implementation.createHTMLDocument()

  const copyAlone = (source: Element) => page.importNode(source, false) as HTMLElement

  const copyWhole = (source: Element): Element => {
    const copy = page.importNode(source, true)
    const sizes = [...source.querySelectorAll(players)].map(each => each.getBoundingClientRect())
    for (const [index, player] of [...copy.querySelectorAll(players)].entries()) {
      const box = page.createElement("div")
      box.style.width = pixels(sizes[index]!.width)
      box.style.height = pixels(sizes[index]!.height)
      player.replaceWith(box)
    }
    return copy
  }

  /** Of a long branch only the rows in reach, in their places. */
  const copyChildren = (source: Element): Element => {
    const list = copyAlone(source)
    const near = [...source.children].filter(block => isInReach(block.getBoundingClientRect()))
    if (near.length) {
      const above = near[0]!.getBoundingClientRect().top - source.getBoundingClientRect().top
      list.style.paddingTop = pixels(above)
    }
    list.append(...near.map(copyBlock))
    return list
  }

  const copyBlock = (source: Element): HTMLElement => {
    const block = copyAlone(source)
    for (const child of source.children) {
      block.append(child.matches("[data-children]") ? copyChildren(child) : copyWhole(child))
    }
    return block
  }

  return { copyAlone, copyBlock }
}

/** A selector that names more blocks takes longer than looking at every row. */
const mostNamed = 100

const draggedRows = (outline: Element, ids: readonly string[]): Element[] => {
  const dragged = new Set<string | null>(ids)
  const named = ids.length > mostNamed ? [undefined] : ids
  const selector = named.map(id => attributeSelector("blockId", id)).join(", ")
  const rows: Element[] = []
  for (const row of outline.querySelectorAll(selector)) {
    const isDragged = dragged.has(readAttribute(row, "blockId"))
    if (isDragged && !rows.at(-1)?.contains(row)) rows.push(row)
  }
  return rows
}

/** `element` is anything inside the outline. */
export const createDragGhost = (element: Element, ids: readonly string[]): void => {
  removeDragGhost()
  const outline = element.closest(attributeSelector("outline"))
  const rows = outline ? draggedRows(outline, ids) : []
  if (!outline || !rows.length) return
  const places = rows.map(row => row.getBoundingClientRect())
  const left = Math.min(...places.map(place => place.left))
  const right = Math.max(...places.map(place => place.right))
  const { top } = places[0]!

  const { copyAlone, copyBlock } = createCopier()
  // The rows take much of their look from the outline around them.
  const copy = copyAlone(outline)
  copy.classList.add("block-drag-ghost")
  copy.inert = true
  const size = { width: pixels(right - left), height: pixels(places.at(-1)!.bottom - top) }
  Object.assign(copy.style, { left: pixels(left), top: pixels(top), ...size })
  for (const [index, row] of rows.entries()) {
    const place = places[index]!
    if (!isInReach(place)) continue
    const block = copyBlock(row)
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

/** By how far the pointer has moved since the copy was made. */
export const moveDragGhost = (dx: number, dy: number): void => {
  if (ghost) ghost.style.transform = `translate(${dx}px, ${dy}px)`
}

export const removeDragGhost = (): void => {
  ghost?.remove()
  ghost = null
  for (const row of sources) row.removeAttribute(sourceMark)
  sources = []
}
