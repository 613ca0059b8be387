import { browserInput } from "./keys/browserInput.ts"
import { blockKeys } from "./keys/editorKeymap.ts"
import { nextLineKeys } from "./keys/nextLineKeys.ts"
import { loadPasteForEditing } from "./keys/paste.ts"
import { datePickKeys } from "./menus/DatePickPopup.tsx"
import { suggestionKeys, updateSuggestions } from "./menus/suggestions.ts"
import { triggerTracker } from "./menus/triggers.ts"
import { changeEditorPlugins, connectEditor, followEditor } from "./surface/sharedEditor.ts"
import { closeToolbarOnEditingChange } from "./toolbar/formatToolbarStore.ts"

/** Puts the parts of the editor together. Must be called once, before any block is edited. */
export const installEditor = (): void => {
  // The first plugin that handles a key gets it.
  changeEditorPlugins(plugins => [
    datePickKeys,
    suggestionKeys,
    nextLineKeys,
    blockKeys,
    browserInput,
    triggerTracker,
    ...plugins,
  ])
  followEditor(updateSuggestions)
  closeToolbarOnEditingChange()
  connectEditor()
  loadPasteForEditing()
}
