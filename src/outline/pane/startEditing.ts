import type { MouseEvent } from "react"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { extendSelection } from "#model/blocks/treeSelection.ts"
import type { CellPlace } from "#model/kinds/table.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setSelection } from "#model/store/outlineStore.ts"
import { pressedControls } from "#shared/controls/pressedButtons.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isLinuxDesktop } from "#shared/lib/platform.ts"
import { offsetAtPoint } from "../selection/textSegments.ts"

/** Selects all blocks from the caret or selection to this block. False if there is neither. */
export const extendSelectionTo = (pane: string, id: string): boolean => {
  const range = extendSelection(outlineStore.getState(), pane, id)
  if (!range) return false
  setSelection({ ...range, word: "inPlace" }, pane)
  getSelection()?.removeAllRanges()
  return true
}

/**
 * Whether the press is on the element itself. React also reports presses in popups and menus that
 * belong to it.
 */
export const isPlainPress = ({ button, target, currentTarget }: MouseEvent): boolean =>
  button === 0 && currentTarget.contains(target as Node) && !currentPref(readingModePref)

/**
 * Whether the press may lead to a paste, by the middle button on Linux or by the menu of the right
 * one. The browser only pastes into a text that has the caret. Selected blocks stay selected below
 * that menu.
 */
const isPressToPaste = (pane: string, id: string, event: MouseEvent): boolean => {
  const { button, target, currentTarget } = event
  if (!(button === 1 ? isLinuxDesktop() : button === 2)) return false
  if (!currentTarget.contains(target as Node) || currentPref(readingModePref)) return false
  const state = outlineStore.getState()
  const block = resolvePane(state, pane)?.tree.blocks.get(id)
  if (!block || state.selected.has(id)) return false
  return kindHolds(block.kind, "cells") || holdsCaret(block)
}

/** These stand in a text, but a press on them is their own. */
const ownPresses = [
  pressedControls,
  attributeSelector("widget"),
  attributeSelector("blockRef"),
].join(", ")

/** Begins to edit where the text or cell was pressed. */
export const startEditingAt = (
  pane: string,
  id: string,
  event: MouseEvent,
  cell?: CellPlace,
): void => {
  const isPlain = isPlainPress(event)
  if (!isPlain && !isPressToPaste(pane, id, event)) return
  const { clientX: x, clientY: y, currentTarget } = event
  const pressed = (event.target as Element).closest(ownPresses)
  if (pressed && currentTarget.contains(pressed)) return
  event.preventDefault()
  if (isPlain && event.shiftKey && extendSelectionTo(pane, id)) return
  const offset = offsetAtPoint(currentTarget, x, y)
  const caret = { x, y, ...(offset !== null && { offset }) }
  setEditing({ id, caret, pane, ...(cell && { cell }) })
}
