import type { MouseEvent } from "react"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { extendSelection } from "#model/blocks/treeSelection.ts"
import type { CellPlace } from "#model/kinds/table.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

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

const links = `a, ${attributeSelector("blockRef")}`

/** Puts the caret where the text was pressed, in a table where the cell was. */
export const startEditingAt = (
  pane: string,
  id: string,
  event: MouseEvent,
  cell?: CellPlace,
): void => {
  if (!isPlainPress(event) || (event.target as Element).closest(links)) return
  event.preventDefault()
  if (event.shiftKey && extendSelectionTo(pane, id)) return
  const caret = { x: event.clientX, y: event.clientY }
  setEditing({ id, caret, pane, ...(cell && { cell }) })
}
