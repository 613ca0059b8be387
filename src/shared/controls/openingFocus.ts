/** What gets the focus when a popup opens. */

/** Whether a key opens a popup just now. A button answers to a key with a click that has no count. */
const isByKey = (): boolean => {
  const { event } = window
  return event instanceof KeyboardEvent || (event?.type === "click" && !(event as UIEvent).detail)
}

const focusable =
  'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex="0"], [contenteditable="true"]'

/** A popup that begins with buttons gets the focus itself, since a ring around the first would look chosen. */
export const skipButtons = (event: Event): void => {
  const popup = event.currentTarget
  if (event.defaultPrevented || !(popup instanceof HTMLElement)) return
  // A list has keys of its own, and a row of choices is a group.
  if (!popup.querySelector(focusable)?.matches("a, button, [role$=group]")) return
  event.preventDefault()
  popup.focus({ preventScroll: true })
}

/** For `onOpenAutoFocus` of a popup whose first button should have the focus if a key has opened it. */
export const skipButtonsAfterPress = (own?: (event: Event) => void) => (event: Event) => {
  own?.(event)
  if (!isByKey()) skipButtons(event)
}
