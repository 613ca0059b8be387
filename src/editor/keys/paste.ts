/**
 * Reading what others put on the clipboard takes much code, which loads after the first note. What
 * is pasted before that goes in as plain text, and once more as what it is when the code is there.
 */
import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { outlineStore, redo, undo } from "#model/store/outlineStore.ts"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { loadBareAddresses } from "../content/bareAddresses.ts"
import { readDomSelection } from "../surface/caret.ts"
import type { EditorHooks } from "../surface/editorHooks.ts"
import { holdsCode } from "../surface/editorText.ts"
import { dispatchPaste, plainTextOf, replaceByText } from "./pastedText.ts"

let pasteIntoBlock: EditorHooks["paste"] | null = null

export const loadPaste = async (): Promise<void> => {
  const [module] = await Promise.all([import("./pasteIntoBlock.ts"), loadBareAddresses()])
  pasteIntoBlock = module.pasteIntoBlock
}

registerPreload(loadPaste)

const pasteBeforeLoaded = async (
  id: string,
  view: EditorView,
  clipboard: DataTransfer,
): Promise<void> => {
  const text = plainTextOf(clipboard)
  const state = readDomSelection(view)
  if (text) dispatchPaste(view, replaceByText(state, text))
  const { undoStack } = outlineStore.getState()
  await loadPaste()
  const { editing, undoStack: steps } = outlineStore.getState()
  if (editing?.id !== id || view.composing) return
  if (text) {
    // Whoever has gone on writing keeps the text as it is.
    if (steps !== undoStack) return
    flushSync(undo)
    if (!view.state.doc.eq(state.doc)) {
      flushSync(redo)
      return
    }
    const { anchor, head } = state.selection
    const selection = TextSelection.create(view.state.doc, anchor, head)
    view.dispatch(view.state.tr.setSelection(selection))
  }
  if (!pasteIntoBlock?.(id, view, clipboard) && text) {
    dispatchPaste(view, replaceByText(view.state, text))
  }
}

/** Spreadsheets copy a picture of the table along with it. */
const bringsFiles = (view: EditorView, clipboard: DataTransfer): boolean =>
  clipboard.files.length > 0 &&
  !/<table/i.test(clipboard.getData("text/html")) &&
  !holdsCode(view.state) &&
  !outlineStore.getState().editing?.cell

/** False leaves the paste to the editor. */
export const paste: EditorHooks["paste"] = (id, view, clipboard) => {
  if (pasteIntoBlock) return pasteIntoBlock(id, view, clipboard)
  if (!clipboard) return false
  const target = bringsFiles(view, clipboard) ? mediaTarget(id) : null
  if (target) void importFiles(clipboard.files, target)
  else {
    pasteBeforeLoaded(id, view, copyOfClipboard(clipboard)).catch(error =>
      console.error("[paste]", error),
    )
  }
  return true
}

/**
 * Dictation, password managers and keyboards of phones write several lines as one text, which goes
 * in as if it had been pasted.
 */
export const handleMultilineInput = (id: string, view: EditorView, event: InputEvent): boolean => {
  const { data, inputType, isComposing } = event
  if (inputType !== "insertText" || isComposing || view.composing) return false
  if (!data?.trim() || !/[\n\r\u2028\u2029]/.test(data)) return false
  event.preventDefault()
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", holdsCode(view.state) ? data : data.trim())
  return paste(id, view, clipboard)
}
