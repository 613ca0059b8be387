/**
 * Reading what others put on the clipboard takes much code, which loads when editing begins. What is
 * pasted sooner waits for it.
 */
import type { EditorView } from "prosemirror-view"
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { loadBareAddresses } from "#exchange/markdown/bareAddresses.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { onceState } from "#model/store/stateStore.ts"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { readDomSelection } from "../surface/caret.ts"
import type { EditorHooks } from "../surface/editorHooks.ts"
import { holdsCode } from "../surface/editorText.ts"
import { dispatchPaste, plainTextOf, replaceByText } from "./pastedText.ts"

let pasteIntoBlock: EditorHooks["paste"] | null = null

export const loadPaste = async (): Promise<void> => {
  const [module] = await Promise.all([import("./pasteIntoBlock.ts"), loadBareAddresses()])
  pasteIntoBlock = module.pasteIntoBlock
}

export const loadPasteForEditing = (): void =>
  onceState(
    outlineStore,
    ({ editing }) => editing !== null,
    // The first paste tries again.
    () => void loadPaste().catch(() => {}),
  )

const pasteOnceLoaded = async (view: EditorView, clipboard: DataTransfer): Promise<void> => {
  await loadPaste().catch(error => console.error("[paste]", error))
  const { editing } = outlineStore.getState()
  if (!editing || pasteIntoBlock?.(editing.id, view, clipboard)) return
  // The network may have gone before the code was here. Files and plain text need none of it.
  const hasTable = /<t[dh]\b/i.test(clipboard.getData("text/html"))
  const target = clipboard.files.length && !hasTable ? mediaTarget(editing.id) : null
  if (target) return importFiles(clipboard.files, target)
  dispatchPaste(view, replaceByText(readDomSelection(view), plainTextOf(clipboard)))
}

/** False leaves the paste to the editor. */
export const paste: EditorHooks["paste"] = (id, view, clipboard) => {
  if (pasteIntoBlock) return pasteIntoBlock(id, view, clipboard)
  if (clipboard) void pasteOnceLoaded(view, copyOfClipboard(clipboard))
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
