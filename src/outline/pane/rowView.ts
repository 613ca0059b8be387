/** What one row shows of the store. */
import { type Block, type BlockTree, parseTreeKey } from "#model/blocks/block.ts"
import {
  childrenOf,
  indexInParent,
  siblingsOf,
  subtreeHasContent,
} from "#model/blocks/treeReading.ts"
import type { EditingState, OutlineState } from "#model/store/outlineState.ts"

export interface RowView {
  readonly block: Block
  readonly kids: readonly string[]
  readonly isEditing: boolean
  /** The cell of a table that holds the caret. */
  readonly cell: EditingState["cell"]
  /** Null when it isn't selected; else which ends of the selected rows it is: "first", "last". */
  readonly selected: string | null
  /** The end of the selection that the keys move. */
  readonly selectionHead: boolean
  readonly refCount: number
  /** Its place in a numbered list, else 0. */
  readonly number: number
  /** A heading of a part with nothing written under it. */
  readonly faint: boolean
}

export const isSameView = (a: RowView | null, b: RowView | null): boolean =>
  a === b ||
  (a !== null &&
    b !== null &&
    (Object.keys(a) as (keyof RowView)[]).every(field => Object.is(a[field], b[field])))

const numbersOfTree = new WeakMap<BlockTree, Map<string, number>>()

/** Kept with the tree, or the rows of a long list would each count through all of it. */
const numbersOf = (tree: BlockTree): Map<string, number> => {
  const known = numbersOfTree.get(tree)
  if (known) return known
  const numbers = new Map<string, number>()
  numbersOfTree.set(tree, numbers)
  return numbers
}

/** Counts the numbered blocks that stand together, up to this one. */
const listNumber = (tree: BlockTree, id: string): number => {
  const numbers = numbersOf(tree)
  const siblings = siblingsOf(tree, id)
  const index = indexInParent(tree, id)
  let first = index
  while (
    first > 0 &&
    !numbers.has(siblings[first - 1]!) &&
    isNumbered(tree, siblings[first - 1]!)
  ) {
    first--
  }
  let number = numbers.get(siblings[first - 1] ?? "") ?? 0
  for (let at = first; at <= index; at++) numbers.set(siblings[at]!, ++number)
  return number
}

const isNumbered = (tree: BlockTree, id: string): boolean =>
  tree.blocks.get(id)?.kind === "numbered"

export const isHeading = (kind: string | undefined): boolean => /^h[1-4]$/.test(kind ?? "")

const selectedEnds = (rows: readonly string[], id: string): string =>
  [rows[0] === id && "first", rows.at(-1) === id && "last"].filter(Boolean).join(" ")

/** `number` is the one that the row has, as long as nothing can have changed it. */
export const readRow = (
  { trees, editing, selection, selected, selectedList, refCounts }: OutlineState,
  pane: string,
  treeKey: string,
  id: string,
  number?: number,
): RowView | null => {
  const tree = trees.get(treeKey)
  const block = tree?.blocks.get(id)
  if (!tree || !block) return null
  const isEditing = editing?.id === id && editing.pane === pane
  const isSelectionHere = selection?.pane === pane
  return {
    block,
    kids: childrenOf(tree, id),
    isEditing,
    cell: isEditing ? editing.cell : undefined,
    selected: isSelectionHere && selected.has(id) ? selectedEnds(selectedList, id) : null,
    selectionHead: isSelectionHere && selection.head === id,
    refCount: refCounts.get(id) ?? 0,
    number: block.kind === "numbered" ? number || listNumber(tree, id) : 0,
    faint:
      isHeading(block.kind) &&
      parseTreeKey(treeKey).part !== "notes" &&
      !subtreeHasContent(tree, id),
  }
}
