import type { CellPlace } from "#model/kinds/table.ts"
import { attributeSelector, paneOfElement, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"

const isShown = (element: Element): boolean => getComputedStyle(element).visibility !== "hidden"

const outlineOf = (pane: string): Element | null =>
  document.querySelector(attributeSelector("outline") + attributeSelector("pane", pane))

/** Whether its rows can be seen and changed now. A pane stays known while another screen is shown. */
export const isPaneDrawn = (pane: string): boolean => {
  const outline = outlineOf(pane)
  return outline !== null && !isInside(outline, ["inert"]) && isShown(outline)
}

/** The row of a block in one pane: previews and lists of references may show the block again. */
export const rowElement = (pane: string, id: string): Element | null => {
  const rows = document.querySelectorAll(
    `${attributeSelector("blockId", id)} > ${attributeSelector("blockRow")}`,
  )
  const isInPane = (row: Element) => paneOfElement(row) === pane
  return [...rows].find(isInPane) ?? null
}

/** Of a cell's own element. */
export const cellOf = (element: Element | undefined): CellPlace | null => {
  const [row, column] = element?.getAttribute("data-cell")?.split(":").map(Number) ?? []
  return row === undefined || column === undefined ? null : [row, column]
}

/** A press whose default is prevented leaves the focus in a title, where keys would still go. */
export const leaveField = (): void => {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement) activeElement.blur()
}

/** Scrolls no farther than needed. */
export const scrollToRow = (pane: string, id: string): void =>
  rowElement(pane, id)?.scrollIntoView({ block: "nearest" })

export const firstBlockInSight = (pane: string): string | null => {
  const outline = outlineOf(pane)
  const top = scrollParentOf(outline)?.getBoundingClientRect().top ?? 0
  const rows = [...(outline?.querySelectorAll(attributeSelector("blockRow")) ?? [])]
  const row = rows.find(row => row.getBoundingClientRect().top >= top) ?? rows[0]
  return readAttribute(row?.parentElement, "blockId")
}

/** Whether at least one selected row of the pane can be seen whole. */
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
