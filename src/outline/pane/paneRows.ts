/**
 * Tells each drawn row when something in it has changed. One subscription compares the old and new
 * outline, which takes time only for the differences. If every row asked the store itself, each key
 * would cost more in longer notes.
 */
import { createContext, useContext, useState, useSyncExternalStore } from "react"
import { type Block, parseTreeKey, rootKey } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { listNumber } from "#model/blocks/listNumbers.ts"
import { childrenOf, subtreeHasContent } from "#model/blocks/treeReading.ts"
import type { EditingState, OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { drawRow, guessHeights } from "./drawnRows.ts"

// The values from the store that one row needs

export interface RowView {
  readonly block: Block
  readonly kids: readonly string[]
  readonly isEditing: boolean
  /** The cell with the caret, if the block is a table. */
  readonly cell: EditingState["cell"]
  /**
   * Null if the row isn't selected; otherwise "first", "last", both or neither, by its place in the
   * selection.
   */
  readonly selected: string | null
  /** Whether the row is the end of the selection that the keys move. */
  readonly selectionHead: boolean
  readonly refCount: number
  /** The number in a numbered list, else 0. */
  readonly number: number
  /** Whether the row is a heading that a part begins with and nothing is written below. */
  readonly faint: boolean
}

export const isSameView = (a: RowView | null, b: RowView | null): boolean =>
  a === b ||
  (a !== null &&
    b !== null &&
    (Object.keys(a) as (keyof RowView)[]).every(field => Object.is(a[field], b[field])))

const isHeading = (kind: string | undefined): boolean => kindCaps(kind).sectionHeading

const selectedEnds = (rows: readonly string[], id: string): string =>
  [rows[0] === id && "first", rows.at(-1) === id && "last"].filter(Boolean).join(" ")

/** `number` is the known number of the row, if it can't have changed. */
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

/** Manages the rows of one outline in one pane. */
export const createPaneRows = (pane: string, treeKey: string): PaneRows => {
  const drawn = new Map<string, DrawnRow>()
  const isPart = parseTreeKey(treeKey).part !== "notes"
  let unsubscribe = () => {}

  const follow = (state: OutlineState, previous: OutlineState): void => {
    const tree = state.trees.get(treeKey)
    const before = previous.trees.get(treeKey)
    const concerned = new Set<string>()
    /** Numbers may change where blocks were added, removed, moved or given another kind. */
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
    // Added or removed rows may push the caret's row into a stretch that isn't drawn at once.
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
        // The store may have changed between drawing the row and subscribing.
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

/** Null once the block no longer exists. */
export const useRowView = (id: string): RowView | null => {
  const rows = useContext(paneRowsContext)
  const [{ subscribe, view }] = useState(() => rows(id))
  return useSyncExternalStore(subscribe, view, view)
}
