/*
 * Lets the store ask where the caret stands in the focused editor, and has the editor follow the
 * store's changes.
 */
import { setCaretReader } from "#model/store/outlineHooks.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { readDomSelection } from "./caret.ts"
import { activeEditor, followStore } from "./sharedEditor.ts"

let isInstalled = false

/** Ties the editor to the store, once for the page. */
export const syncEditorKind = (): void => {
  if (isInstalled) return
  isInstalled = true
  setCaretReader(() => {
    if (!activeEditor?.view.hasFocus()) return null
    const { id, view } = activeEditor
    // The text begins at position 1, so a caret before its first character gives offset 0.
    const offset = readDomSelection(view).selection.from - 1
    return { id, offset, isComposing: view.composing }
  })
  outlineStore.subscribe(followStore)
}
