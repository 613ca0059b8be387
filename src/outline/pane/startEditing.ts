import type { MouseEvent } from "react"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { extendSelection } from "#model/blocks/treeSelection.ts"
import type { CellPlace } from "#model/kinds/table.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isLinuxDesktop } from "#shared/lib/platform.ts"

/** Selects from the caret or the selection to the block; false where there is neither. */
export const extendSelectionTo = (pane: string, id: string): boolean => {
  const range = extendSelection(outlineStore.getState(), pane, id)
  if (!range) return false
  setSelection(range, pane)
  getSelection()?.removeAllRanges()
  return true
}

/** Whether a press is on the element itself: those in its popups and menus come by here too. */
export const isPlainPress = ({ button, target, currentTarget }: MouseEvent): boolean =>
  button === 0 && currentTarget.contains(target as Node) && !currentPref(readingModePref)

/**
 * On Linux the middle button pastes, and the menu of the right one does so everywhere, but only into a text
 * that has the caret. Selected blocks stay selected below that menu.
 */
const isPressToPaste = (pane: string, id: string, event: MouseEvent): boolean => {
  const { button, target, currentTarget } = event
  if (!(button === 1 ? isLinuxDesktop() : button === 2)) return false
  if (!currentTarget.contains(target as Node) || currentPref(readingModePref)) return false
  const state = outlineStore.getState()
  const block = resolvePane(state, pane)?.tree.blocks.get(id)
  if (!block || state.selected.has(id)) return false
  return block.kind === "table" || holdsCaret(block)
}

const links = `a, ${attributeSelector("blockRef")}`

/** Puts the caret where the text was pressed, in a table where the cell was. */
export const startEditingAt = (
  pane: string,
  id: string,
  event: MouseEvent,
  cell?: CellPlace,
): void => {
  const isPlain = isPlainPress(event)
  if (!isPlain && !isPressToPaste(pane, id, event)) return
  if ((event.target as Element).closest(links)) return
  event.preventDefault()
  if (isPlain && event.shiftKey && extendSelectionTo(pane, id)) return
  const caret = { x: event.clientX, y: event.clientY }
  setEditing({ id, caret, pane, ...(cell && { cell }) })
}
