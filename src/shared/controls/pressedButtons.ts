/** A press on a control leaves the caret where it is, and what was typed there is saved first. */
import { attributeSelector, elementOf } from "#shared/lib/domAttributes.ts"
import { isInPopup, keyOwner } from "#shared/lib/keyOwner.ts"

export const pressedControls =
  "a, button, label, summary, [role=button], [role=checkbox], [role=tab]"

/** Whoever is writing goes on there also after a press between the controls of these. */
const bars = [attributeSelector("widget"), "[data-tab-strip], [data-note-find-bar]"].join(", ")

/** Where one goes on after a press. Other fields save what was typed when they are left. */
const keptPlaces = `[contenteditable], ${attributeSelector("keepsFocus")}`

/** Tells a field that keeps the focus of the press, so that the control works with what was typed. */
export const pressedBeside = "pressedbeside"

const player = "audio, video"

const leaveCaret = (event: MouseEvent): void => {
  const element = elementOf(event.target)
  const { activeElement } = document
  const kept = activeElement?.matches(keptPlaces) ? (activeElement as HTMLElement) : null
  const owner = keyOwner(element)
  // A dialog, a calendar or a graph takes the keys from a press on, unless somebody is writing.
  const leavesFocus = kept ? owner !== "text" : owner === "page"
  if (event.defaultPrevented || !leavesFocus || !element || element.matches(player)) return
  if (!element.closest(kept ? `${pressedControls}, ${bars}` : pressedControls)) return
  kept?.dispatchEvent(new Event(pressedBeside))
  // In a table of notes, the keys stay in the cell.
  const place = kept ?? element.closest<HTMLElement>("td")
  const leave = () => {
    const { activeElement: now } = document
    // A popup that the press closes gives the focus back itself.
    if (!kept && !isInPopup(now)) (now as HTMLElement | null)?.blur()
    place?.focus({ preventScroll: true })
  }
  if (!element.closest("[draggable=true], a:not([draggable=false])")) {
    event.preventDefault()
    leave()
    return
  }
  // Browsers drag nothing whose press was prevented, and move the focus next.
  const comeBack = () => {
    if (document.activeElement?.contains(element)) leave()
  }
  setTimeout(comeBack)
  // A quick click may come before the timer.
  window.addEventListener("mouseup", comeBack, { capture: true, once: true })
}

/** Browsers don't tell of presses on the buttons of a player, only that it gets the focus. */
const leavePlayer = ({ target, relatedTarget: left }: FocusEvent): void => {
  const isPressed = elementOf(target)?.matches(`:is(${player}):not(:focus-visible)`)
  if (isPressed && left instanceof HTMLElement && left.matches(keptPlaces)) {
    left.focus({ preventScroll: true })
  }
}

export const keepCaretAtPresses = (signal: AbortSignal): void => {
  // Last of all, since controls pass over a press that somebody has handled.
  window.addEventListener("mousedown", leaveCaret, { signal })
  window.addEventListener("focusin", leavePlayer, { signal })
}
