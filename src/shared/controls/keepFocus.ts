import type { MouseEvent } from "react"
import { outlineStore } from "#model/store/outlineStore.ts"

/** For `onMouseDown` of a button that leaves the caret where it is. */
export const keepFocus = (event: MouseEvent): void => event.preventDefault()

/**
 * For the button of a popup: whoever writes gets the caret back when the popup closes, also by a
 * second press of the button.
 */
export const keepCaretOnPress = (event: MouseEvent): void => {
  const isOpen = event.currentTarget.getAttribute("aria-expanded") === "true"
  if (isOpen || outlineStore.getState().editing) event.preventDefault()
}
