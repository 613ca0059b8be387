/**
 * Lines that are selected though the user hasn't chosen them: the line that Escape was pressed in, and lines that
 * were pasted. Single letters are commands for them, but a whole word goes on with the text and replaces nothing.
 */
import type { BlockSelection, EditingState } from "#model/store/outlineState.ts"
import { outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"

interface Unchosen {
  readonly selection: BlockSelection
  readonly caret: EditingState
}

let unchosen: Unchosen | null = null

/** Must be called once the lines are selected. The caret is the place for a word. */
export const rememberUnchosen = (caret: EditingState): void => {
  const { selection } = outlineStore.getState()
  unchosen = selection && { selection, caret }
}

export const selectLeftLine = (id: string): void => {
  const caret = keepCaret()?.editing
  setSelection({ anchor: id, head: id })
  if (caret) rememberUnchosen(caret)
}

/** Where a word goes on. Null if the user has chosen the selected lines. */
export const caretForWord = (selection: BlockSelection | null): EditingState | null =>
  unchosen && unchosen.selection === selection ? unchosen.caret : null
