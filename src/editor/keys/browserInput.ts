/**
 * What the browser is about to do to the text without a key that says so, for keyboards on a screen,
 * menus and dictation. It knows one paragraph and no history, so the rules of the keys do it instead.
 */
import { flushSync } from "react-dom"
import { redo, undo } from "#model/store/outlineStore.ts"
import type { EditorHooks } from "../surface/editorHooks.ts"
import { pressKey } from "../surface/pressKey.ts"
import { flushPendingInput, forgetKey } from "../surface/viewInternals.ts"
import { textEnd } from "./editorText.ts"
import { handleMultilineInput } from "./paste.ts"

const historySteps: Readonly<Record<string, () => void>> = { historyUndo: undo, historyRedo: redo }

const keys: Readonly<Record<string, string>> = {
  insertParagraph: "Enter",
  insertLineBreak: "Enter",
  deleteContentBackward: "Backspace",
  deleteContentForward: "Delete",
}

/** Some keyboards write the end of a line as a character. */
const typeOf = ({ inputType, data }: InputEvent): string =>
  inputType === "insertText" && /^\r?\n$/.test(data ?? "") ? "insertParagraph" : inputType

export const handleBeforeInput: EditorHooks["beforeInput"] = (id, view, event) => {
  // What an input method writes can't be stopped.
  if (event.isComposing || view.composing || !event.cancelable) return false
  if (handleMultilineInput(id, view, event)) return true
  const type = typeOf(event)
  const step = historySteps[type]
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
