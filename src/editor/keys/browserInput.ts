/**
 * What the browser is about to do to the text without a key that says so, for keyboards on a screen,
 * menus and dictation. It knows one paragraph and no history, so the rules of the keys do it instead.
 */
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { readDomSelection } from "../surface/caret.ts"
import type { EditorHooks } from "../surface/editorHooks.ts"
import { holdsCode, textEnd } from "../surface/editorText.ts"
import { pressKey } from "../surface/typeAhead.ts"
import { flushPendingInput, forgetKey } from "../surface/viewInternals.ts"
import { handleMultilineInput } from "./paste.ts"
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

export const handleBeforeInput: EditorHooks["beforeInput"] = (id, view, event) => {
  // What an input method writes can't be stopped.
  if (event.isComposing || view.composing || !event.cancelable) return false
  if (handleMultilineInput(id, view, event)) return true
  const type = typeOf(event)
  if (type === "insertText" && event.data && holdsCode(view.state)) {
    return typeOverCode(view, event.data)
  }
  const step = steps[type]
  const key = keys[type]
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
