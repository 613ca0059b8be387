/**
 * Tells the drawn rows of a pane of what concerns them. One subscription compares the two versions
 * of the outline in the time of their difference: if each row asked the store itself, every key
 * would cost as much as the note is long.
 */
import { createContext, useContext, useState, useSyncExternalStore } from "react"
import { parseTreeKey, rootKey } from "#model/blocks/block.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { drawRow, guessHeights } from "./drawnRows.ts"
import { isHeading, isSameView, type RowView, readRow } from "./rowView.ts"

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
