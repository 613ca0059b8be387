/**
 * A word takes the place of the selected lines, and one undo brings them back. Commands that its first letters have
 * run on them are taken back with them.
 */
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { singleKeyShortcutId } from "#core/navigation/keys/shortcutKeys.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import type { PressedKey } from "#editor/nextWord/letters.ts"
import { typeText } from "#editor/nextWord/typedKeys.ts"
import { placeBesideUnchosen } from "#editor/nextWord/unchosenLines.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { topLevelBlocks } from "#model/blocks/treeReading.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import {
  dispatchAndFocus,
  dispatchAndSelect,
  outlineStore,
  setEditing,
  setSelection,
} from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { isTaskLinkBlock } from "#model/tasks/taskModel.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

const { getState } = outlineStore

/** Commands that only change the selected lines, and so can be taken back together with them. */
const changingLines: ReadonlySet<CommandId> = new Set([
  "styleText",
  "styleH2",
  "styleH3",
  "styleH4",
  "selTodo",
  "selFold",
  "foldAll",
  "selDelete",
  "selHighlight",
])

export const effectOnLines = (event: KeyboardEvent): PressedKey["does"] => {
  const id = singleKeyShortcutId(event, "selection")
  if (id === "selNext" || id === "selPrev") return "steps"
  return id && changingLines.has(id) ? "changesLines" : undefined
}

/** Ticking a linked task changes more than the lines. */
const areTasksSelected = (): boolean => {
  const { pane, ids = [] } = selectedBlocks() ?? {}
  return ids.some(id => isTaskLinkBlock(pane!.tree.blocks.get(id)!))
}

/** Whether the key's command may run although a word can still follow. */
export const canBeTakenBack = (event: KeyboardEvent): boolean =>
  effectOnLines(event) !== undefined &&
  !(singleKeyShortcutId(event, "selection") === "selTodo" && areTasksSelected())

/** The state before the first letter. */
let before: OutlineState = getState()

export const rememberLines = (): void => {
  before = getState()
}

/** Takes back what commands have done since this state. */
export const takeBack = ({ undoStack, selection }: OutlineState): void => {
  const newest = undoStack.at(-1)
  const now = getState().undoStack
  const isKnown = newest ? now.lastIndexOf(newest) + 1 : 0
  for (let steps = now.length - isKnown; steps > 0; steps--) undo()
  if (selection) setSelection(selection, selection.pane)
}

const beginLineBelow = (): void => {
  const { pane, ids = [] } = selectedBlocks() ?? {}
  const afterId = pane && topLevelBlocks(pane.tree, ids).at(-1)
  if (!afterId) return
  const op = { type: "insertAfter", afterId, blocks: [{ content: [] }] } as const
  const { select } = dispatchAndSelect(op, pane.pane)
  if (select) setEditing({ id: select.head, caret: "end", pane: pane.pane })
}

/**
 * Types the text in place of the lines that were selected in this state, or behind them if the user hasn't
 * chosen them.
 */
export const writeOverSelected = (text: string, { selection } = getState()): void => {
  if (!selection || currentPref(readingModePref)) return
  const beside = placeBesideUnchosen(selection)
  flushSync(() => {
    if (beside === "below") beginLineBelow()
    else if (beside) setEditing(beside)
    else {
      const op = { type: "writeOver", ids: getState().selectedList, content: [] } as const
      dispatchAndFocus(op, null, selection.pane)
    }
  })
  if (activeEditor) typeText(activeEditor.view, text)
}

/** The same for letters, of which the first ones may have changed the lines as commands. */
export const replaceLinesByText = (text: string): void => {
  flushSync(() => takeBack(before))
  writeOverSelected(text, before)
}
