import { handleBeforeInput } from "./keys/browserInput.ts"
import { handleEditorKeyDown } from "./keys/editorKeymap.ts"
import { setKeyHooks } from "./keys/keyHooks.ts"
import { loadPasteForEditing, paste } from "./keys/paste.ts"
import { datePickKey } from "./menus/DatePickPopup.tsx"
import { suggestMenuKey, updateSuggestions } from "./menus/suggestions.ts"
import { closeSuggestions } from "./menus/suggestState.ts"
import { setEditorHooks } from "./surface/editorHooks.ts"
import { syncEditorKind } from "./surface/sharedEditor.ts"

/** Puts the editor together from its parts. Called once, before any block is edited. */
export const installEditor = (): void => {
  setEditorHooks({
    keyDown: handleEditorKeyDown,
    paste,
    beforeInput: handleBeforeInput,
    updateSuggestions,
    closeMenus: closeSuggestions,
  })
  setKeyHooks({ menuKeys: [datePickKey, suggestMenuKey] })
  syncEditorKind()
  loadPasteForEditing()
}
