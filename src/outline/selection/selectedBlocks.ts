/** The selected blocks, and changes to them by keys or a paste. */
import { flushSync } from "react-dom"
import type { BlockRange } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import {
  dispatch,
  dispatchAndFocus,
  outlineStore,
  setSelection,
} from "#model/store/outlineStore.ts"
import { announce } from "#shared/lib/announce.ts"
import { isPaneDrawn, scrollToRow } from "./rowElements.ts"

export interface SelectedBlocks {
  readonly pane: ResolvedPane
  /** The selected blocks from top to bottom. */
  readonly ids: readonly string[]
  readonly anchor: string
  readonly head: string
}

/** Null while the caret is in a block, or when the selected blocks aren't visible. */
export const selectedBlocks = (): SelectedBlocks | null => {
  const state = outlineStore.getState()
  const { selection, editing, selectedList: ids } = state
  const pane = selection && !editing ? resolvePane(state, selection.pane) : null
  if (!selection || !pane || !ids.length || !isPaneDrawn(pane.pane)) return null
  return { pane, ids, anchor: selection.anchor, head: selection.head }
}

/** The blocks that an action on this block changes: all selected blocks if it is one of them. */
export const affectedBlocks = (pane: string, id: string): readonly string[] => {
  const { selection, selected, selectedList } = outlineStore.getState()
  return selection?.pane === pane && selected.has(id) ? selectedList : [id]
}

// Drawn at once, so that the next key finds the selection.

export const selectRange = ({ pane: { pane } }: SelectedBlocks, range: BlockRange): void => {
  flushSync(() => setSelection({ ...range, word: "inPlace" }, pane))
  scrollToRow(pane, range.head)
}

export const editBlocks = ({ pane: { pane } }: SelectedBlocks, op: TreeOp): void => {
  flushSync(() => dispatch(op, undefined, pane))
}

/** Makes an edit, and puts the caret where it says. */
export const editAndFocus = ({ pane: { pane } }: SelectedBlocks, op: TreeOp): void => {
  const { focus } = flushSync(() => dispatchAndFocus(op, null, pane))
  if (focus) scrollToRow(pane, focus.id)
}

export const deleteSelected = (selected: SelectedBlocks): void => {
  const { ids } = selected
  editAndFocus(selected, { type: "delete", ids })
  announce(translate("blockMenu.deleted", { count: ids.length }))
}
