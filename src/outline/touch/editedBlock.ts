import type { EditorView } from "prosemirror-view"
import { readDomSelection } from "#editor/surface/caret.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { flushPendingInput } from "#editor/surface/viewInternals.ts"
import type { EditingState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

interface EditedBlock {
  readonly view: EditorView
  readonly id: string
  /** Where the caret stands in the text. */
  readonly caret: number
  readonly cell: EditingState["cell"]
}

/**
 * The block with the caret, for a press on a bar that the shell draws: the page hears of no key, and the
 * keyboard may still be composing the last word. Null where nothing is written.
 */
export const editedBlock = (): EditedBlock | null => {
  const { editing } = outlineStore.getState()
  if (!activeEditor || editing?.id !== activeEditor.id) return null
  const { id, view } = activeEditor
  if (view.composing) {
    // The word is finished as it stands; otherwise it would be written over what comes now.
    view.dom.blur()
    view.focus()
  }
  flushPendingInput(view)
  return { view, id, caret: readDomSelection(view).selection.from - 1, cell: editing.cell }
}
