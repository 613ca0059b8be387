/**
 * What the browser is about to do to the text without a key that says so, for keyboards on a screen,
 * menus, dictation and the clipboard. It knows one paragraph and no history, so the rules of the keys
 * and of pastes do it instead.
 */
import { Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { placeCaret, readDomSelection } from "../surface/caret.ts"
import { holdsCode, textEnd } from "../surface/editorText.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { pressKey } from "../surface/typedKeys.ts"
import { flushPendingInput, forgetKey, wasKeyUnnamed } from "../surface/viewInternals.ts"
import { handleMultilineInput, paste } from "./paste.ts"
import { historySteps } from "./undoRedoKey.ts"

const steps: Readonly<Record<string, () => void>> = {
  historyUndo: historySteps.undo,
  historyRedo: historySteps.redo,
}

const keys: Readonly<Record<string, string>> = {
  insertParagraph: "Enter",
  insertLineBreak: "Enter",
  deleteContentBackward: "Backspace",
  deleteContentForward: "Delete",
}

/** Some keyboards write the end of a line as a character. */
const typeOf = ({ inputType, data }: InputEvent): string =>
  inputType === "insertText" && /^\r?\n$/.test(data ?? "") ? "insertParagraph" : inputType

/** The keyboards of phones tell what they write, but not by which key, and some characters are keys here. */
const keyOf = (view: EditorView, type: string, data: string | null): string | undefined =>
  type === "insertText" && data?.length === 1 && wasKeyUnnamed(view) ? data : keys[type]

/**
 * Where all of a coloured code is selected, the browser replaces the element around it too, and the
 * view then finds nothing of what was typed.
 */
const typeOverCode = (view: EditorView, text: string): boolean => {
  if (readDomSelection(view).selection.empty) return false
  flushPendingInput(view)
  view.dispatch(view.state.tr.insertText(text).scrollIntoView())
  return true
}

/** Answers whether it is done. */
const handleBeforeInput = (id: string, view: EditorView, event: InputEvent): boolean => {
  // What an input method writes can't be stopped.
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
  // Within the text the browser knows better what is one character.
  const isAtEdge = selection.empty && [1, textEnd(doc)].includes(selection.from)
  if (type.startsWith("delete") && !isAtEdge) return false
  if (!pressKey(view, key!, type === "insertLineBreak")) return false
  forgetKey(view)
  return true
}

/** What is done here must not reach the browser either. */
const takeIf = (isTaken: boolean, event: Event): boolean => {
  if (isTaken) event.preventDefault()
  return isTaken
}

export const browserInput = new Plugin({
  props: {
    // Of a clipboard without text the framework would make one itself, for which it takes the focus.
    handlePaste: (_view, _event, slice) => slice.size === 0,
    handleDOMEvents: {
      beforeinput: (view, event) =>
        activeEditor !== null && takeIf(handleBeforeInput(activeEditor.id, view, event), event),
      // Earlier than `handlePaste`, which gets what the framework has made of the clipboard.
      paste: (view, event) =>
        activeEditor !== null && takeIf(paste(activeEditor.id, view, event.clipboardData), event),
      // What comes from elsewhere goes in as a paste does; the framework moves the editor's own text.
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
