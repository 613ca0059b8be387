/** A pressed button leaves the focus, and with it the next letters, where the user is writing. */
import type { MouseEvent as ReactMouseEvent } from "react"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { closestOverlay } from "#shared/lib/overlays.ts"
import { caretUnderPopups } from "./popupStack.ts"

export const pressedControls =
  "a, button, label, summary, [role=button], [role=checkbox], [role=tab]"

/** Where one goes on after a press. Other fields save what was typed when they are left. */
const keptPlaces = [
  "[contenteditable]",
  attributeSelector("keepsFocus"),
  attributeSelector("selectionHead"),
].join(", ")

/** Tells a field that keeps the focus of the press, so that the button works with what was typed. */
export const pressedBeside = "pressedbeside"

/** The caret under a popup that the press closes. */
let caretUnder: CaretSnapshot | null = null

const rememberCaret = (): void => {
  caretUnder = isPopupOpen() ? caretUnderPopups() : null
}

/** In a dialog, a field also keeps the focus at a press between the buttons, or on a disabled one. */
const isInItsDialog = (field: Element | null, element: Element | null): boolean =>
  Boolean(
    field?.matches(attributeSelector("keepsFocus")) &&
      closestOverlay(field, ["dialog", "findBar"])?.contains(element),
  )

const leaveFocus = (event: MouseEvent): void => {
  const element = elementOf(event.target)
  const { activeElement } = document
  const kept = activeElement?.matches(keptPlaces) ? (activeElement as HTMLElement) : null
  const owner = keyOwner(element)
  // A dialog, a calendar or a graph takes the keys from a press on, unless somebody is writing.
  const leavesFocus = owner === "page" || (owner !== "text" && kept)
  const isPress = element?.closest(pressedControls) || isInItsDialog(kept, element)
  if (event.defaultPrevented || !element || !isPress || !leavesFocus) return
  kept?.dispatchEvent(new Event(pressedBeside))
  const leave = () => {
    if (kept) kept.focus({ preventScroll: true })
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  }
  // Browsers drag nothing whose press was prevented. There the focus has to come back from the button.
  if (element.closest("[draggable=true]")) {
    setTimeout(() => {
      if (!document.activeElement?.contains(element)) return
      leave()
      if (!kept) resumeWriting(caretUnder)
    })
    return
  }
  event.preventDefault()
  leave()
}

/** For `onMouseDown` of a part of the page in which no press moves the focus, not even one beside its buttons. */
export const keepFocus = (event: ReactMouseEvent): void => event.preventDefault()

/** For `onMouseDown` of a part of the page whose presses don't reach the text around it. */
export const endPress = (event: ReactMouseEvent): void => {
  event.stopPropagation()
  leaveFocus(event.nativeEvent)
}

export const keepFocusAtPresses = (signal: AbortSignal): void => {
  window.addEventListener("pointerdown", rememberCaret, { capture: true, signal })
  // Last of all, since controls pass over a press that somebody has handled.
  window.addEventListener("mousedown", leaveFocus, { signal })
}
