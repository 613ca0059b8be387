/** The selected blocks of a pane, and the ways to change them by a key or a paste. */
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
  /** From top to bottom. */
  readonly ids: readonly string[]
  readonly anchor: string
  readonly head: string
}

/** Null while the caret is in a block, or the selected ones are not to be seen. */
export const selectedBlocks = (): SelectedBlocks | null => {
  const state = outlineStore.getState()
  const { selection, editing, selectedList: ids } = state
  const pane = selection && !editing ? resolvePane(state, selection.pane) : null
  if (!selection || !pane || !ids.length || !isPaneDrawn(pane.pane)) return null
  return { pane, ids, anchor: selection.anchor, head: selection.head }
}

/** What is done to one of the selected blocks is done to all of them. */
export const actingBlocks = (pane: string, id: string): readonly string[] => {
  const { selection, selected, selectedList } = outlineStore.getState()
  return selection?.pane === pane && selected.has(id) ? selectedList : [id]
}

// All of these are on the page before the next key comes.

export const selectRange = ({ pane: { pane } }: SelectedBlocks, range: BlockRange): void => {
  flushSync(() => setSelection(range, pane))
  scrollToRow(pane, range.head)
}

export const editBlocks = ({ pane: { pane } }: SelectedBlocks, op: TreeOp): void => {
  flushSync(() => dispatch(op, undefined, pane))
}

/** Leaves the caret where the edit points to. */
export const editAndFocus = ({ pane: { pane } }: SelectedBlocks, op: TreeOp): void => {
  const { focus } = flushSync(() => dispatchAndFocus(op, null, pane))
  if (focus) scrollToRow(pane, focus.id)
}

export const deleteSelected = (selected: SelectedBlocks): void => {
  const { ids } = selected
  editAndFocus(selected, { type: "delete", ids })
  announce(translate("blockMenu.deleted", { count: ids.length }))
}
