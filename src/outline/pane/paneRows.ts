/**
 * Tells the drawn rows of a pane of what concerns them. One subscription compares the two versions
 * of the outline in the time of their difference: if each row asked the store itself, every key
 * would cost as much as the note is long.
 */
import { createContext, useContext, useState, useSyncExternalStore } from "react"
import { type Block, type BlockTree, parseTreeKey, rootKey } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import {
  childrenOf,
  indexInParent,
  siblingsOf,
  subtreeHasContent,
} from "#model/blocks/treeReading.ts"
import type { EditingState, OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { drawRow, guessHeights } from "./drawnRows.ts"

// What one row shows of the store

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

const isHeading = (kind: string | undefined): boolean => kindCaps(kind).sectionHeading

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

interface RowSource {
  readonly view: () => RowView | null
  readonly subscribe: (listener: () => void) => () => void
}

type PaneRows = (id: string) => RowSource

interface DrawnRow {
  view: RowView | null
  tell: () => void
}

/** The rows of one outline in one pane. */
export const createPaneRows = (pane: string, treeKey: string): PaneRows => {
  const drawn = new Map<string, DrawnRow>()
  const isPart = parseTreeKey(treeKey).part !== "notes"
  let unsubscribe = () => {}

  const follow = (state: OutlineState, previous: OutlineState): void => {
    const tree = state.trees.get(treeKey)
    const before = previous.trees.get(treeKey)
    const concerned = new Set<string>()
    /** Numbers may differ where blocks came, went, moved or changed their kind. */
    let isReordered = false
    let isHiddenFolded = false
    if (tree && before && tree !== before) {
      diffMaps(before.blocks, tree.blocks, (id, old, now) => {
        concerned.add(id)
        if (old?.kind !== now?.kind) isReordered = true
        if (old && now && old.collapsed !== now.collapsed && !drawn.has(id)) isHiddenFolded = true
      })
      diffMaps(before.children, tree.children, (id, old) => {
        concerned.add(id)
        isReordered = true
        if (old && id !== rootKey && !drawn.has(id)) isHiddenFolded = true
      })
    }
    const isCaretMoved =
      state.editing !== previous.editing || state.selection !== previous.selection
    if (isCaretMoved) {
      for (const editing of [previous.editing, state.editing])
        if (editing) concerned.add(editing.id)
    }
    const isEachConcerned =
      !tree !== !before ||
      state.selection !== previous.selection ||
      state.selected !== previous.selected ||
      state.refCounts !== previous.refCounts
    if (!isEachConcerned && !concerned.size) return

    if (isHiddenFolded) guessHeights(pane)
    const { editing, selection } = state
    const caret = editing?.pane === pane ? editing.id : selection?.pane === pane && selection.head
    // Rows that come or go may take its row to a stretch that would not be drawn at once.
    if (caret && (isReordered || isCaretMoved)) drawRow(pane, caret)

    for (const [id, row] of drawn) {
      const isFollowing =
        (isReordered && row.view?.number) || (isPart && isHeading(row.view?.block.kind))
      if (!isEachConcerned && !isFollowing && !concerned.has(id)) continue
      const view = readRow(state, pane, treeKey, id, isReordered ? 0 : row.view?.number)
      if (isSameView(view, row.view)) continue
      row.view = view
      row.tell()
    }
  }

  return id => {
    const read = () => readRow(outlineStore.getState(), pane, treeKey, id)
    const row: DrawnRow = { view: read(), tell: () => {} }
    return {
      view: () => row.view,
      subscribe: listener => {
        if (!drawn.size) unsubscribe = outlineStore.subscribe(follow)
        // The store may have changed since the row was drawn.
        const view = read()
        if (!isSameView(view, row.view)) row.view = view
        row.tell = listener
        drawn.set(id, row)
        return () => {
          if (drawn.get(id) === row) drawn.delete(id)
          if (!drawn.size) unsubscribe()
        }
      },
    }
  }
}

export const paneRowsContext = createContext<PaneRows>(createPaneRows("main", ""))

/** Null once the block is gone. */
export const useRowView = (id: string): RowView | null => {
  const rows = useContext(paneRowsContext)
  const [{ subscribe, view }] = useState(() => rows(id))
  return useSyncExternalStore(subscribe, view, view)
}
