/** Where the caret goes when a step of undo is undone or redone. */
import { normalizePart, parseTreeKey } from "../blocks/block.ts"
import { isInScope, isVisible, nearestVisibleAncestor } from "../blocks/treeReading.ts"
import { contentPlainText } from "../content/contentText.ts"
import { textChange } from "../content/textChange.ts"
import { cellContentAt } from "../kinds/table.ts"
import { showRestored } from "./outlineHooks.ts"
import {
  basePaneKey,
  type CaretSnapshot,
  type EditingState,
  editingState,
  type OutlineChange,
  type OutlineState,
  partPaneKey,
  resolvePane,
  selectionState,
} from "./outlineState.ts"

/**
 * Keeps the caret where the user writes now, if that is still visible. For steps
 * without a caret of their own.
 */
export const caretInSight = (
  state: Pick<OutlineState, "panes" | "trees" | "editing">,
): Partial<OutlineState> => {
  const { editing } = state
  const written = editing && resolvePane(state, editing.pane)
  const id = written && nearestVisibleAncestor(written.tree, editing.id, written.scope)
  if (!id) return { editing: null, ...selectionState(state, null) }
  return id === editing.id ? {} : editingState({ pane: editing.pane, id, caret: "end" })
}

const textAt = (
  state: Pick<OutlineState, "panes" | "trees">,
  { pane, id, cell }: EditingState,
): string => {
  const block = resolvePane(state, pane)?.tree.blocks.get(id)
  const content = block && cell ? cellContentAt(block, cell) : block?.content
  return contentPlainText(content ?? [])
}

/** If the step has changed nothing but the text of the caret's line, the caret goes behind that change. */
export const caretBehindChange = (
  next: Partial<OutlineState>,
  { panes, trees: before, editing: old }: Pick<OutlineState, "panes" | "trees" | "editing">,
  trees: OutlineState["trees"],
  changes: readonly OutlineChange[],
): Partial<OutlineState> => {
  const editing = "editing" in next ? next.editing : old
  if (!editing || changes.flatMap(({ patches }) => patches).length > 1) return next
  const [text, changed] = [before, trees].map(each => textAt({ panes, trees: each }, editing))
  if (text === changed) return next
  return { ...next, editing: { ...editing, caret: textChange(text!, changed!).newTo } }
}

/**
 * The caret or selection of a snapshot, in whichever pane shows its outline now. `changes` are those of
 * the step.
 */
export const restoreCaret = (
  snapshot: CaretSnapshot,
  state: Pick<OutlineState, "panes" | "trees">,
  changes: readonly OutlineChange[],
): Partial<OutlineState> => {
  const cleared = { editing: null, ...selectionState(state, null) }
  const { pane: oldPane } = snapshot.selection ?? snapshot.editing
  const { id } = snapshot.editing ?? { id: snapshot.selection.head }
  const changed = changes.find(({ key }) => state.trees.get(key)?.blocks.has(id))
  if (!changed) {
    // The step changed a block while the user wrote in another outline, as when
    // ticking a box beside the text.
    const written = snapshot.editing && resolvePane(state, oldPane)
    if (!written?.tree.blocks.has(id)) return cleared
    // The user has zoomed in since, and goes on writing there.
    const isShown = isVisible(written.tree, written.scope, id)
    return isShown ? { ...cleared, editing: snapshot.editing } : {}
  }
  const { key } = changed
  const { objectId, part } = parseTreeKey(key)
  const base = basePaneKey(oldPane)
  const pane = [oldPane, partPaneKey(base, part), base].find(key => {
    const shown = state.panes.get(key)
    return shown?.objectId === objectId && normalizePart(shown.part) === part
  })
  if (pane === undefined) {
    if (part !== "notes" && state.panes.get(base)?.objectId === objectId) {
      queueMicrotask(() => showRestored({ kind: "part", pane: base, objectId, part }))
    }
    return cleared
  }
  if (!isInScope(state.trees.get(key)!, state.panes.get(pane)!.scope, id)) {
    queueMicrotask(() => showRestored({ kind: "outsideZoom", pane, caret: snapshot }))
  }
  if (snapshot.selection) {
    queueMicrotask(() => showRestored({ kind: "selected", pane, id }))
    return { editing: null, ...selectionState(state, { ...snapshot.selection, pane }) }
  }
  return { ...cleared, editing: { ...snapshot.editing, pane } }
}
