import { outlineStore } from "#model/store/outlineStore.ts"
import { activeEditor } from "./sharedEditor.ts"

/** Whoever wrote in the text before a popup took the focus goes on there. */
export const returnToText = (): void => {
  if (outlineStore.getState().editing) activeEditor?.view.focus()
}
