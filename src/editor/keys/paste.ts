/**
 * Reading what others put on the clipboard takes much code, which loads after the first note. What
 * is pasted before that waits for it.
 */
import type { EditorView } from "prosemirror-view"
import { registerPreload } from "#core/navigation/lazyComponents.tsx"
import { outlineStore } from "#model/store/outlineStore.ts"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { loadBareAddresses } from "../content/bareAddresses.ts"
import type { EditorHooks } from "../surface/editorHooks.ts"
import { holdsCode } from "./editorText.ts"

let pasteIntoBlock: EditorHooks["paste"] | null = null

export const loadPaste = async (): Promise<void> => {
  const [module] = await Promise.all([import("./pasteIntoBlock.ts"), loadBareAddresses()])
  pasteIntoBlock = module.pasteIntoBlock
}

registerPreload(loadPaste)

const pasteOnceLoaded = async (id: string, view: EditorView, clipboard: DataTransfer) => {
  await loadPaste().catch(error => console.error("[paste]", error))
  if (view.isDestroyed || outlineStore.getState().editing?.id !== id) return
  if (!pasteIntoBlock?.(id, view, clipboard)) view.pasteText(clipboard.getData("text/plain"))
}

/** False leaves the paste to the editor. */
export const paste: EditorHooks["paste"] = (id, view, clipboard) => {
  if (pasteIntoBlock) return pasteIntoBlock(id, view, clipboard)
  if (!clipboard) return false
  void pasteOnceLoaded(id, view, copyOfClipboard(clipboard))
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
