/** Reordering the tabs of one block by dragging. */
export const TAB_DRAG_TYPE = "application/x-morvi-tab"

/** The place between two tabs that the pointer means, over the tab with this index. */
export const dropIndexAt = (
  x: number,
  { left, width }: Pick<DOMRect, "left" | "width">,
  index: number,
): number => (x < left + width / 2 ? index : index + 1)

/** The index that the dragged tab will have: it leaves its old place first. */
export const indexAfterDrop = (dropIndex: number, draggedFrom: number): number =>
  dropIndex > draggedFrom ? dropIndex - 1 : dropIndex
