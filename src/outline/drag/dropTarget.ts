/** The blocks that are being dragged, and where they would land. */
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { ancestorsOf, hasChildren, isCollapsed } from "#model/blocks/treeReading.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { attributeSelector, paneOfElement, readAttribute } from "#shared/lib/domAttributes.ts"
import { inAppShell } from "#shared/lib/platform.ts"

type DropPlace = TreeOpOf<"moveBlocks">["place"]

export interface DropTarget {
  readonly target: { readonly id: string; readonly place: DropPlace }
  /** The line that shows the place, in pixels of the window. */
  readonly line: { readonly top: number; readonly left: number; readonly width: number }
}

interface DragState {
  readonly pane: string
  /** The dragged blocks from top to bottom; empty without a drag. */
  readonly ids: readonly string[]
  readonly target: DropTarget["target"] | null
  readonly line: DropTarget["line"] | null
}

export const noDrag: Omit<DragState, "pane"> = { ids: [], target: null, line: null }

export const dragStore = createStateStore<DragState>({ pane: "main", ...noDrag })

// Finding the place

/** The distance from the left edge of a row to its text, with the fold mark and bullet between. */
const textOffset = 40
/**
 * If the pointer is this far to the right of where the text begins, the block lands under the row
 * instead of after it.
 */
const childOffset = 40
const shortestLine = 40

/** Properties of a row that decide where a block can be dropped on it. */
export interface RowRules {
  readonly isScope: boolean
  readonly isOpenParent: boolean
  /** Whether the block holds tabs, which take only other tabs. */
  readonly isContainer: boolean
}

/** Null if nothing can be dropped there. */
export const placeOnRow = (
  row: Pick<DOMRect, "left" | "top" | "bottom">,
  { isScope, isOpenParent, isContainer }: RowRules,
  x: number,
  y: number,
  childIntent = x > row.left + textOffset + childOffset,
): DropPlace | null => {
  if (isScope) return isContainer ? null : "child"
  if (y < (row.top + row.bottom) / 2) return "before"
  return !isContainer && (childIntent || isOpenParent) ? "child" : "after"
}

const rulesOf = ({ tree, scope }: ResolvedPane, id: string): RowRules => {
  const block = tree.blocks.get(id)!
  return {
    isScope: id === scope,
    isOpenParent: !isCollapsed(block) && hasChildren(tree, id),
    isContainer: kindHolds(block.kind, "blocks"),
  }
}

/**
 * Whether the element is in the outline of another note or part. Blocks can only be dragged within
 * their own.
 */
export const isOverOtherOutline = (element: Element | null, pane: string): boolean => {
  const outline = element?.closest(attributeSelector("outline"))
  return outline != null && paneOfElement(outline) !== pane
}

const blockInOutline = `${attributeSelector("outline")} ${attributeSelector("blockId")}`

/** Only measures the row under the pointer, so that long notes take no longer. */
export const dropTargetAt = (
  x: number,
  y: number,
  pane: string,
  draggedIds: readonly string[],
  childIntent?: boolean,
): DropTarget | null => {
  const element = document.elementFromPoint(x, y)?.closest(blockInOutline)
  const row = element?.firstElementChild
  const id = readAttribute(element, "blockId")
  if (!row || !id || paneOfElement(element) !== pane) {
    return null
  }
  const shown = resolvePane(outlineStore.getState(), pane)
  if (!shown?.tree.blocks.has(id)) return null
  if ([id, ...ancestorsOf(shown.tree, id)].some(each => draggedIds.includes(each))) return null
  const edges = row.getBoundingClientRect()
  const place = y > edges.bottom ? null : placeOnRow(edges, rulesOf(shown, id), x, y, childIntent)
  if (!place) return null
  // In narrow columns rows are indented less.
  const roomToIndent = Math.max(4, edges.width - 176)
  const indent = place === "child" ? Math.min(inAppShell() ? 21 : 29.5, roomToIndent) : 0
  return {
    target: { id, place },
    line: {
      top: place === "before" ? edges.top : edges.bottom,
      left: edges.left + textOffset + indent,
      width: Math.max(shortestLine, edges.right - edges.left - textOffset - indent),
    },
  }
}
