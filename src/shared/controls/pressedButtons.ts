/** A press on a control leaves the caret where it is, and what was typed there is saved first. */
import type { MouseEvent as ReactMouseEvent } from "react"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { isBetweenTabs } from "#shared/lib/freeSpace.ts"
import { isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { closestOverlay } from "#shared/lib/overlays.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { caretUnderPopups } from "./popupStack.ts"

export const pressedControls =
  "a, button, label, summary, [role=button], [role=checkbox], [role=tab]"

/** Where one goes on after a press. Other fields save what was typed when they are left. */
const keptPlaces = `[contenteditable], ${attributeSelector("keepsFocus")}`

/** Tells a field that keeps the focus of the press, so that the control works with what was typed. */
export const pressedBeside = "pressedbeside"

const player = "audio, video"

/** Browsers drag nothing whose press was prevented. */
const isDraggable = (element: Element): boolean =>
  element.closest("[draggable=true]") !== null ||
  (!hasCoarsePointerOnly() && element.closest("a:not([draggable=false])") !== null)

/** The caret under a popup that the press closes. */
let caretUnder: CaretSnapshot | null = null

const rememberCaret = (): void => {
  caretUnder = isPopupOpen() ? caretUnderPopups() : null
}

/** Whoever is writing goes on there also after a press between tabs or the buttons of a dialog or a picture. */
const isBetweenControls = (field: HTMLElement, element: Element): boolean =>
  element.closest(attributeSelector("widget")) !== null ||
  isBetweenTabs(element) ||
  (field.matches(attributeSelector("keepsFocus")) &&
    Boolean(closestOverlay(field, ["dialog", "findBar"])?.contains(element)))

const leaveCaret = (event: MouseEvent): void => {
  const element = elementOf(event.target)
  const { activeElement } = document
  const kept = activeElement?.matches(keptPlaces) ? (activeElement as HTMLElement) : null
  const owner = keyOwner(element)
  // A dialog, a calendar or a graph takes the keys from a press on, unless somebody is writing.
  const leavesFocus = kept ? owner !== "text" : owner === "page"
  if (event.defaultPrevented || !leavesFocus || !element || element.matches(player)) return
  if (!element.closest(pressedControls) && !(kept && isBetweenControls(kept, element))) return
  kept?.dispatchEvent(new Event(pressedBeside))
  // In a table of notes, the keys stay in the cell.
  const place = kept ?? element.closest<HTMLElement>("td")
  const leave = () => {
    if (!kept && document.activeElement instanceof HTMLElement) document.activeElement.blur()
    place?.focus({ preventScroll: true })
  }
  if (!isDraggable(element)) {
    event.preventDefault()
    leave()
    return
  }
  const comeBack = () => {
    if (!document.activeElement?.contains(element)) return
    leave()
    if (!kept) resumeWriting(caretUnder)
  }
  // The browser moves the focus next. A quick click may come before the timer.
  const listening = new AbortController()
  window.addEventListener("mouseup", comeBack, { capture: true, signal: listening.signal })
  setTimeout(() => {
    listening.abort()
    comeBack()
  })
}

/** Browsers don't tell of presses on the buttons of a player, only that it gets the focus. */
const leavePlayer = ({ target, relatedTarget: left }: FocusEvent): void => {
  const isPressed = elementOf(target)?.matches(`:is(${player}):not(:focus-visible)`)
  if (isPressed && left instanceof HTMLElement && left.matches(keptPlaces)) {
    left.focus({ preventScroll: true })
  }
}

/** For `onMouseDown` of a part of the page in which no press moves the focus, not even one beside its buttons. */
export const keepFocus = (event: ReactMouseEvent): void => event.preventDefault()

export const keepCaretAtPresses = (signal: AbortSignal): void => {
  window.addEventListener("pointerdown", rememberCaret, { capture: true, signal })
  // Last of all, since controls pass over a press that somebody has handled.
  window.addEventListener("mousedown", leaveCaret, { signal })
  window.addEventListener("focusin", leavePlayer, { signal })
}
