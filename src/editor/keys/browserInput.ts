/**
 * Handles input that comes without a usual key press: from keyboards on a screen, menus, dictation and the
 * clipboard. The browser would change one paragraph only, without a step of undo, so the rules for keys and
 * pastes are used.
 */
import { Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { pressKey } from "../nextWord/typedKeys.ts"
import { placeCaret, readDomSelection } from "../surface/caret.ts"
import { holdsCode, textEnd } from "../surface/editorText.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import {
  flushPendingInput,
  forgetKey,
  isPlainPaste,
  wasKeyUnnamed,
} from "../surface/viewInternals.ts"
import { handleMultilineInput, paste } from "./paste.ts"
import { pastePlain } from "./pastedText.ts"
import { undoRedo } from "./undoRedoKey.ts"

const steps: Readonly<Record<string, () => void>> = {
  historyUndo: undoRedo.undo,
  historyRedo: undoRedo.redo,
}

const keys: Readonly<Record<string, string>> = {
  insertParagraph: "Enter",
  insertLineBreak: "Enter",
  deleteContentBackward: "Backspace",
  deleteContentForward: "Delete",
}

/** The type of the input. Some keyboards report Enter as a character. */
const typeOf = ({ inputType, data }: InputEvent): string =>
  inputType === "insertText" && /^\r?\n$/.test(data ?? "") ? "insertParagraph" : inputType

/**
 * The key that the input stands for. Phones' keyboards report characters without a key, and some
 * characters are handled as keys.
 */
const keyOf = (view: EditorView, type: string, data: string | null): string | undefined =>
  type === "insertText" && data?.length === 1 && wasKeyUnnamed(view) ? data : keys[type]

/**
 * Replaces selected code. If all of it is selected, the browser would also replace the element around it,
 * and the editor couldn't find the typed text.
 */
const typeOverCode = (view: EditorView, text: string): boolean => {
  if (readDomSelection(view).selection.empty) return false
  flushPendingInput(view)
  view.dispatch(view.state.tr.insertText(text).scrollIntoView())
  return true
}

/** Handles the input. False if the browser has to do it. */
const handleBeforeInput = (id: string, view: EditorView, event: InputEvent): boolean => {
  // Input of an input method can't be prevented.
  if (event.isComposing || view.composing || !event.cancelable) return false
  if (handleMultilineInput(id, view, event)) return true
  const type = typeOf(event)
  if (type === "insertText" && event.data && holdsCode(view.state)) {
    return typeOverCode(view, event.data)
  }
  const step = steps[type]
  const key = keyOf(view, type, event.data)
  if (!step && !key) return false
  flushPendingInput(view)
  if (step) {
    flushSync(step)
    return true
  }
  const { doc, selection } = view.state
  // Within the text, the browser knows better how much one character is.
  const isAtEdge = selection.empty && [1, textEnd(doc)].includes(selection.from)
  if (type.startsWith("delete") && !isAtEdge) return false
  if (!pressKey(view, key!, type === "insertLineBreak")) return false
  forgetKey(view)
  return true
}

/** Keeps the browser from doing the same again. */
const takeIf = (isTaken: boolean, event: Event): boolean => {
  if (isTaken) event.preventDefault()
  return isTaken
}

export const browserInput = new Plugin({
  props: {
    // If the clipboard has no text, ProseMirror would read it by itself and take the focus for that.
    handlePaste: (_view, _event, slice) => slice.size === 0,
    handleDOMEvents: {
      beforeinput: (view, event) =>
        activeEditor !== null && takeIf(handleBeforeInput(activeEditor.id, view, event), event),
      // Runs before `handlePaste`, which only gets what ProseMirror has read.
      paste: (view, event) => {
        if (!activeEditor) return false
        const { id } = activeEditor
        const isTaken = isPlainPaste(view) && pastePlain(id, view, event.clipboardData)
        return takeIf(isTaken || paste(id, view, event.clipboardData), event)
      },
      // Text from outside is inserted like a paste. ProseMirror moves text within the editor.
      drop: (view, event) => {
        const { clientX: x, clientY: y, dataTransfer } = event
        if (!activeEditor || view.dragging || !dataTransfer) return false
        placeCaret(view, { x, y })
        view.focus()
        return takeIf(paste(activeEditor.id, view, dataTransfer), event)
      },
    },
  },
})
