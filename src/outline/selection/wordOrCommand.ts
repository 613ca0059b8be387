/**
 * Where no text has the focus, a letter alone is a command, and letters that follow each other within 400 ms are a
 * word. Over selected lines it takes their place, together with what its first letters have done to them as commands,
 * and one undo brings the lines back. Elsewhere nothing comes of it.
 */
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import {
  endSequence,
  endsSequence,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { isWord, type PressedKey, wordPace } from "#editor/nextWord/letters.ts"
import { isAfterText } from "#editor/nextWord/nextWord.ts"
import { typeText } from "#editor/nextWord/typedKeys.ts"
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
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

const { getState } = outlineStore

/** Commands that do no more than this to the selected lines, and so can be taken back together with them. */
const effects: Readonly<Partial<Record<CommandId, PressedKey["does"]>>> = {
  selNext: "steps",
  selPrev: "steps",
  styleText: "changesLines",
  styleH2: "changesLines",
  styleH3: "changesLines",
  styleH4: "changesLines",
  selTodo: "changesLines",
  selFold: "changesLines",
  foldAll: "changesLines",
  selDelete: "changesLines",
  selHighlight: "changesLines",
}

/** Ticking a linked task changes more than the lines. */
const areTasksSelected = (): boolean => {
  const { pane, ids = [] } = selectedBlocks() ?? {}
  return ids.some(id => isTaskLinkBlock(pane!.tree.blocks.get(id)!))
}

/** Whether the command may run although a word can still follow. */
export const canBeTakenBack = (id: CommandId): boolean =>
  effects[id] !== undefined && !(id === "selTodo" && areTasksSelected())

/** Null if the key writes nothing. */
export const pressedLetter = (event: KeyboardEvent): PressedKey | null => {
  const isBegun = event.key === "Dead" || isComposingKey(event)
  if (event.isComposing || (!isBegun && event.key.length !== 1)) return null
  return {
    key: isBegun ? "" : event.key,
    time: event.timeStamp,
    endsSequence: endsSequence(event),
    does: effects[singleKeyShortcutId(event, "selection")!],
  }
}

const textOf = (keys: readonly PressedKey[]): string => keys.map(({ key }) => key).join("")

/** The last letters outside of a text, each within the pace of a word. */
let letters: readonly PressedKey[] = []

/** The state before the first of them, if lines were selected. */
let before: OutlineState | null = null

/** Whether the user was writing before the first of them, and may go on without a look. */
let isBehindText = false

/** Commands of these letters that run once it is clear that no word follows. */
let waiting: readonly (() => unknown)[] = []

const runWaiting = (): void => {
  const commands = waiting
  waiting = []
  for (const run of commands) run()
}

/** Must be called for every press, and for every key that isn't a letter. */
export const endLetters = (): void => {
  letters = []
  runWaiting()
}

/** These open a field at once, which shows the letters that follow. */
export const opensField: ReadonlySet<CommandId> = new Set([
  "search",
  "pageSearch",
  "pageNew",
  "pageTask",
])

/**
 * Runs the command of a single letter. Over selected lines it first waits until it is clear that no word follows, if
 * it can't be taken back with them; so it does right behind a text. Returns whether it was handled.
 */
export const runUnlessWord = (id: CommandId, run: () => unknown): boolean => {
  const isSafe = before ? canBeTakenBack(id) : !isBehindText || opensField.has(id)
  if (isSafe && !waiting.length) return run() !== false
  waiting = [...waiting, run]
  return true
}

/** Takes back what commands have done since this state. */
const takeBack = ({ undoStack, selection }: OutlineState): void => {
  // Another device may have changed the steps themselves since, but not their times.
  const newest = undoStack.at(-1)?.time ?? 0
  for (const { time } of getState().undoStack) if (time > newest) undo()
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
 * Types the text in place of the lines that were selected in this state, or beside them if the user hasn't chosen them.
 * What was done to them since is taken back, also without a text.
 */
const writeOverLines = (text: string, lines: OutlineState): void => {
  const { selection, selectedList: ids } = lines
  before = null
  if (!selection) return
  flushSync(() => takeBack(lines))
  if (!text || currentPref(readingModePref)) return
  flushSync(() => {
    if (!selection.word) beginLineBelow()
    else if (selection.word !== "inPlace") setEditing(selection.word)
    else dispatchAndFocus({ type: "writeOver", ids, content: [] }, null, selection.pane)
  })
  if (activeEditor) typeText(activeEditor.view, text)
}

const goesOn = (time: number): boolean =>
  time - (letters.at(-1)?.time ?? Number.NEGATIVE_INFINITY) < wordPace

/** Whether a letter of this time belongs to the selected lines, even if the one before has put the caret into a text. */
export const isOverLines = (time: number): boolean => before !== null && goesOn(time)

/** Whether the letter belongs to a word, which is then written over the selected lines. It must run no command. */
export const isLetterOfWord = (letter: PressedKey): boolean => {
  if (!goesOn(letter.time)) {
    endLetters()
    before = selectedBlocks() && getState()
    isBehindText = isAfterText()
  }
  const now = (letters = [...letters, letter])
  if (!isWord(now)) {
    // On a busy device the next letter may arrive late. The second timer lets it be handled before the wait ends.
    setTimeout(() => setTimeout(() => letters === now && runWaiting()), wordPace)
    return false
  }
  waiting = []
  endSequence()
  if (before && letter.key) writeOverLines(textOf(now), before)
  return true
}

/** Writes what came by itself over the lines that were selected in this state, behind the letters before it. */
export const writeComposed = (text: string, lines: OutlineState): void => {
  const begun = before && letters.at(-1)?.key === "" ? textOf(letters) : ""
  // Firefox ends an accent with an empty text, and writes the letter right behind.
  if (begun && !text) return
  writeOverLines(begun + text, begun ? before! : lines)
}
