import { outlineStore } from "#model/store/outlineStore.ts"
import { activeEditor } from "../surface/sharedEditor.ts"

/** Whoever wrote in the text before a card took the focus goes on there. */
export const returnToText = (): void => {
  if (outlineStore.getState().editing) activeEditor?.view.focus()
}
