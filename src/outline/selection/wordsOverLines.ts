/**
 * Single keys on selected lines are commands, and the first letter of a new text looks like one. A command
 * on the lines acts at once, and is taken back when the next letter shows that a word was meant. What can't
 * be taken back, as a dialog or a copy, waits until that is known.
 */
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { endsSequence, singleKeyShortcutId } from "#core/navigation/keys/shortcutKeys.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { textToContent } from "#model/content/contentText.ts"
import { wordPace } from "#model/store/hand.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { redo, undo } from "#model/store/undo.ts"
import { isTaskLinkBlock } from "#model/tasks/taskModel.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

const { getState } = outlineStore

/** They change nothing but the outline. */
const canBeTakenBack: ReadonlySet<CommandId> = new Set([
  "selNext",
  "selPrev",
  "styleText",
  "styleH2",
  "styleH3",
  "styleH4",
  "selTodo",
  "selFold",
  "foldAll",
  "selDelete",
  "selUndo",
  "selHighlight",
])

/** To tick a task changes more than its line. */
const ticksTasks = (): boolean => {
  const { pane, ids = [] } = selectedBlocks() ?? {}
  return ids.some(id => isTaskLinkBlock(pane!.tree.blocks.get(id)!))
}

const hasToWait = (event: KeyboardEvent, isFirst: boolean): boolean => {
  if (endsSequence(event)) return !isFirst
  const onLines = singleKeyShortcutId(event, "selection")
  if (onLines) return !canBeTakenBack.has(onLines) || (onLines === "selTodo" && ticksTasks())
  return singleKeyShortcutId(event, "page") !== null
}

/** As the first letter has found them. */
let before: OutlineState | null = null
let waiting: readonly KeyboardEvent[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let isGivenNow = false

export const isKeyOfWaiting = (): boolean => isGivenNow

/** Nothing more has come: they were commands. */
export const giveWaitingKeys = (): void => {
  clearTimeout(timer)
  const keys = waiting
  waiting = []
  isGivenNow = true
  for (const key of keys) {
    const target = document.activeElement ?? document.body
    target.dispatchEvent(new KeyboardEvent("keydown", key))
  }
  isGivenNow = false
}

/** Answers whether the key waits, and is nobody else's until then. */
export const commandOnLines = (event: KeyboardEvent, isFirst: boolean): boolean => {
  if (isFirst) {
    giveWaitingKeys()
    before = getState()
  }
  if (!hasToWait(event, isFirst)) return false
  waiting = [...waiting, event]
  clearTimeout(timer)
  // From now on, as on a busy device the next letter comes late as well. Then it goes before the second timer.
  timer = setTimeout(() => {
    timer = setTimeout(giveWaitingKeys)
  }, wordPace)
  return true
}

const takeBack = (state: OutlineState): void => {
  const { undoStack, redoStack, selection } = state
  while (getState().redoStack.length > redoStack.length && redo());
  const newest = undoStack.at(-1)
  const isNew = () => {
    const { undoStack: steps } = getState()
    return steps.at(-1) !== newest && (newest ? steps.includes(newest) : steps.length > 0)
  }
  while (isNew() && undo());
  if (selection) setSelection(selection, selection.pane)
}

/** The text takes the place of the lines, with the caret behind it, as the step that typing goes on with. */
export const writeOverLines = (text: string): void => {
  clearTimeout(timer)
  waiting = []
  const state = before
  before = null
  if (!state?.selection) return
  const { pane } = state.selection
  flushSync(() => {
    takeBack(state)
    if (currentPref(readingModePref)) return
    const ids = getState().selectedList
    dispatchAndFocus({ type: "writeOver", ids, content: textToContent(text) }, null, pane)
  })
}
