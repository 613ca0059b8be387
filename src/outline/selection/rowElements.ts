import { outlineStore } from "#model/store/outlineStore.ts"
import { attributeSelector, paneOfElement, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"

const isShown = (element: Element): boolean => getComputedStyle(element).visibility !== "hidden"

const outlineOf = (pane: string): Element | null =>
  document.querySelector(attributeSelector("outline") + attributeSelector("pane", pane))

/**
 * Whether the rows of the pane are visible and can be edited now. A pane also exists while another
 * screen covers it.
 */
export const isPaneDrawn = (pane: string): boolean => {
  const outline = outlineOf(pane)
  return outline !== null && !isInside(outline, ["inert"]) && isShown(outline)
}

/**
 * The row of a block in this pane. Previews and lists of references may show the same block again.
 */
export const rowElement = (pane: string, id: string): Element | null => {
  const rows = document.querySelectorAll(
    `${attributeSelector("blockId", id)} > ${attributeSelector("blockRow")}`,
  )
  const isInPane = (row: Element) => paneOfElement(row) === pane
  return [...rows].find(isInPane) ?? null
}

/**
 * Removes the focus from a title or field. A press whose default is prevented doesn't, and keys
 * would still go there.
 */
export const leaveField = (): void => {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement) activeElement.blur()
}

/**
 * Gives the keys to the selected lines only if nothing has the focus, as after a text has lost the caret.
 * Fields and menus keep it.
 */
export const focusSelection = (): void => {
  const { activeElement, body } = document
  // The editor still has the focus for a moment when the caret was led to a block that can't hold it.
  const isLeft =
    activeElement?.closest(attributeSelector("blockEditor")) && !outlineStore.getState().editing
  if (activeElement !== body && !isLeft) return
  const field = document.querySelector<HTMLElement>(attributeSelector("selectionField"))
  field?.focus({ preventScroll: true })
}

/** How far a height is from a line. */
export const distanceTo = ({ top, bottom }: DOMRect, y: number): number =>
  Math.max(top - y, y - bottom, 0)

/** Scrolls only as far as needed. */
export const scrollToRow = (pane: string, id: string): void =>
  rowElement(pane, id)?.scrollIntoView({ block: "nearest" })

export const firstBlockInSight = (pane: string): string | null => {
  const outline = outlineOf(pane)
  const top = scrollParentOf(outline)?.getBoundingClientRect().top ?? 0
  const rows = [...(outline?.querySelectorAll(attributeSelector("blockRow")) ?? [])]
  const row = rows.find(row => row.getBoundingClientRect().top >= top) ?? rows[0]
  return readAttribute(row?.parentElement, "blockId")
}

/** Whether at least one selected row is completely visible. */
export const isSelectionInSight = (pane: string): boolean => {
  const outline = outlineOf(pane)
  const box = scrollParentOf(outline)?.getBoundingClientRect()
  if (!outline || !box) return false
  const rows = outline.querySelectorAll(`[data-selected] > ${attributeSelector("blockRow")}`)
  return [...rows].some(row => {
    const { top, bottom } = row.getBoundingClientRect()
    return top >= box.top && bottom <= box.bottom
  })
}
