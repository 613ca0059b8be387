import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"
import { redo, undo } from "#model/store/outlineStore.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"

/** The step in the history that a key asks for, if it does. */
export const undoRedoKey = (event: KeyboardEvent): (() => void) | null => {
  if (!(event.metaKey || event.ctrlKey) || event.altKey || isComposingKey(event)) return null
  if (matchesShortcut("undo", event)) return undo
  return matchesShortcut("redo", event) ? redo : null
}
