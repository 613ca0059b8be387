import { handleEditorKeyDown } from "./keys/editorKeymap.ts"
import { handleMultilineInput, pasteIntoBlock } from "./keys/pasteIntoBlock.ts"
import { setEditorHooks } from "./surface/editorHooks.ts"
import { syncEditorKind } from "./surface/syncEditorKind.ts"

/** Puts the editor together from its parts. Called once, before any block is edited. */
export const installEditor = (): void => {
  setEditorHooks({
    keyDown: handleEditorKeyDown,
    paste: pasteIntoBlock,
    beforeInput: handleMultilineInput,
  })
  syncEditorKind()
}
