/**
 * A word that is typed over selected lines takes their place. Single letters are commands there, and so may be
 * the first letter of the word. A command that only changes the outline runs at once, and is undone when the
 * next letter shows that the user is typing a word. Others, such as one that opens a dialog, wait until that
 * is clear.
 */
import { flushSync } from "react-dom"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { endsSequence, singleKeyShortcutId } from "#core/navigation/keys/shortcutKeys.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { wordPace } from "#editor/nextWord/letters.ts"
import { typeText } from "#editor/nextWord/typedKeys.ts"
import { placeBesideUnchosen } from "#editor/nextWord/unchosenLines.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { topLevelBlocks } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import {
  dispatchAndFocus,
  dispatchAndSelect,
  outlineStore,
  setEditing,
  setSelection,
} from "#model/store/outlineStore.ts"
import { redo, undo } from "#model/store/undo.ts"
import { isTaskLinkBlock } from "#model/tasks/taskModel.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { selectedBlocks } from "./selectedBlocks.ts"

const { getState } = outlineStore

/** Commands that change only the outline, and so can be undone. */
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

/** Ticking a linked task changes more than the outline. */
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

/** The state before the first letter. */
let before: OutlineState | null = null
let waiting: readonly KeyboardEvent[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let isGivenNow = false

export const isWaitingKey = (): boolean => isGivenNow

/** No further letter has followed, so the waiting keys run as commands. */
export const runWaitingKeys = (): void => {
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

/** Lets a key wait until it is clear whether it begins a word. Nothing else may then handle it. */
export const delayKey = (event: KeyboardEvent): void => {
  waiting = [...waiting, event]
  clearTimeout(timer)
  // The time counts from this key. On a busy device the next letter may arrive late; the second
  // timer lets it be handled before the wait ends.
  timer = setTimeout(() => {
    timer = setTimeout(runWaitingKeys)
  }, wordPace)
}

/** The waiting keys were letters of a word. */
export const dropWaitingKeys = (): void => {
  clearTimeout(timer)
  waiting = []
}

/** Returns whether the key has to wait. */
export const delayCommand = (event: KeyboardEvent, isFirst: boolean): boolean => {
  if (isFirst) {
    runWaitingKeys()
    before = getState()
  }
  if (!hasToWait(event, isFirst)) return false
  delayKey(event)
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

/** Goes on with the text of selected lines. False if the user has chosen them, or if the last one has no text. */
export const goOnInUnchosen = (selection: OutlineState["selection"]): boolean => {
  const caret = placeBesideUnchosen(selection)?.caret
  if (caret) flushSync(() => setEditing(caret))
  return Boolean(caret)
}

/** For lines that were moved or came back. False for others. */
const beginLineBelow = (selection: OutlineState["selection"]): boolean => {
  const { pane, ids = [] } = selectedBlocks() ?? {}
  const afterId = pane && topLevelBlocks(pane.tree, ids).at(-1)
  if (!afterId || !placeBesideUnchosen(selection)?.beginsLine) return false
  flushSync(() => {
    const op = { type: "insertAfter", afterId, blocks: [{ content: [] }] } as const
    const { select } = dispatchAndSelect(op, pane.pane)
    if (select) setEditing({ id: select.head, caret: "end", pane: pane.pane })
  })
  return true
}

/**
 * Replaces the selected lines by the text, with the caret behind it. Further typing belongs
 * to the same step of undo.
 */
export const writeOverSelected = (text: string, { selection } = getState()): void => {
  if (!selection || currentPref(readingModePref)) return
  if (beginLineBelow(selection) || goOnInUnchosen(selection)) {
    if (activeEditor) typeText(activeEditor.view, text)
    return
  }
  const { selectedList: ids } = getState()
  const op = { type: "writeOver", ids, content: textToContent(text) } as const
  flushSync(() => dispatchAndFocus(op, null, selection.pane))
}

/** The same for letters, of which the first ones may have changed the lines as commands. */
export const replaceLinesByText = (text: string): void => {
  const state = before
  before = null
  if (!state?.selection) return
  flushSync(() => takeBack(state))
  writeOverSelected(text, state)
}

// Words of input methods

interface EditContext extends EventTarget {
  readonly text: string
  updateText(from: number, to: number, text: string): void
  updateControlBounds(bounds: DOMRect): void
  updateSelectionBounds(bounds: DOMRect): void
}

type Row = HTMLElement & { editContext?: EditContext | null }

const makeContext = (): EditContext | null => {
  const { EditContext } = globalThis as { EditContext?: new () => EditContext }
  // A phone would show its keyboard over the selected lines.
  return EditContext && !hasCoarsePointerOnly() ? new EditContext() : null
}

/** Shows the letters that are being composed, at the head of the row. */
const shown = document.createElement("div")
shown.className = "composed-over-lines"

/**
 * Input methods only compose where text can be written, and selected lines are no text. Browsers that know
 * `EditContext` let them compose there all the same while the row has the focus. A letter by itself stays a
 * command. Returns the function that ends this.
 */
export const composeOverLines = (row: Row): (() => void) => {
  const context = makeContext()
  if (!context) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  const forget = () => {
    clearTimeout(timer)
    shown.remove()
    context.updateText(0, context.text.length, "")
  }
  const runCommand = () => {
    const key = context.text
    if (!/^[a-z]$/i.test(key)) return
    forget()
    // Ends the composition.
    row.editContext = null
    row.editContext = context
    const code = `Key${key.toUpperCase()}`
    row.dispatchEvent(new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true }))
  }
  context.addEventListener("compositionstart", () => {
    const box = row.getBoundingClientRect()
    context.updateControlBounds(box)
    context.updateSelectionBounds(box)
    Object.assign(shown.style, { left: `${box.left + 40}px`, top: `${box.top}px` })
    document.body.append(shown)
    timer = setTimeout(runCommand, wordPace)
  })
  context.addEventListener("textupdate", () => {
    if (shown.isConnected) shown.textContent = context.text
    else forget()
  })
  context.addEventListener("compositionend", () => {
    const { text } = context
    forget()
    if (text) writeOverSelected(text)
  })
  // With a context, Chromium cuts only the context's own text, and not the lines. The event can be at another
  // row, where the caret was last.
  let isOver = false
  const allowCut = () => {
    row.editContext = null
    setTimeout(() => {
      if (!isOver) row.editContext = context
    })
  }
  document.addEventListener("beforecut", allowCut, true)
  row.editContext = context
  return () => {
    isOver = true
    document.removeEventListener("beforecut", allowCut, true)
    forget()
    row.editContext = null
  }
}
