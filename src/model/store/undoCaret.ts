/** Where the caret goes when a step of undo is undone or redone. */
import { type BlockTree, normalizePart, parseTreeKey } from "../blocks/block.ts"
import { isInScope, isVisible, nearestVisibleAncestor } from "../blocks/treeReading.ts"
import { contentPlainText } from "../content/contentText.ts"
import { textChange } from "../content/textChange.ts"
import { cellContentAt } from "../kinds/table.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { captureCaret, showRestored } from "./outlineHooks.ts"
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

/** Undoing a change of text puts the caret where that change began. */
export const caretBefore = (
  state: OutlineState,
  op: TreeOp,
  before: BlockTree,
  after: BlockTree,
): CaretSnapshot | null => {
  const snapshot = captureCaret(state)
  if (op.type !== "setContent" || !snapshot?.editing) return snapshot
  const textIn = (tree: BlockTree) => contentPlainText(tree.blocks.get(op.id)?.content ?? [])
  const [old, changed] = [textIn(before), textIn(after)]
  // Only marks have changed, such as bold text. They begin where the selection does.
  if (old === changed && snapshot.editing.id === op.id) return snapshot
  const caret = textChange(old, changed).from
  return { editing: { pane: snapshot.editing.pane, id: op.id, caret } }
}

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

/** If only the text of the caret's line comes back, the caret goes behind what has come. */
export const caretBehindRestored = (
  caret: CaretSnapshot,
  { panes, trees: before }: Pick<OutlineState, "panes" | "trees">,
  trees: OutlineState["trees"],
  changes: readonly OutlineChange[],
): CaretSnapshot => {
  const { editing } = caret
  const [patch, ...others] = changes.flatMap(({ patches }) => patches)
  if (!editing || others.length || patch?.type !== "members" || patch.id !== editing.id) {
    return caret
  }
  const [old, restored] = [before, trees].map(each => textAt({ panes, trees: each }, editing))
  if (old === restored) return caret
  return { editing: { ...editing, caret: textChange(old!, restored!).newTo } }
}

/** The same for a redo, where the caret goes behind the text that comes back in its line. */
export const caretBehindRedone = (
  state: Pick<OutlineState, "panes" | "trees" | "editing">,
  trees: OutlineState["trees"],
): Partial<OutlineState> => {
  const { editing, panes } = state
  const seen = caretInSight({ ...state, trees })
  if (!editing || "editing" in seen) return seen
  const [old, changed] = [state.trees, trees].map(each => textAt({ panes, trees: each }, editing))
  if (old === changed) return seen
  return { editing: { ...editing, caret: textChange(old!, changed!).newTo } }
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
