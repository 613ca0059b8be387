/** A field out of sight that takes typed text while the text's real place is still loading. */
const composing = "data-composing"

/** Tells `afterWord` whether an input method is at work in the element. */
export const setComposing = (element: Element, isAtWork: boolean): void => {
  element.toggleAttribute(composing, isAtWork)
}

export const isComposingIn = (element: Element | null): boolean =>
  element?.hasAttribute(composing) ?? false

export const makeHiddenField = (): HTMLTextAreaElement => {
  const field = document.createElement("textarea")
  field.addEventListener("compositionstart", () => setComposing(field, true))
  field.addEventListener("compositionend", () => setComposing(field, false))
  // Phones would zoom in on a field with smaller letters. Presses go to what lies under it. An input method shows
  // its words beside the field, so that stands where the page shows the caret of a coming line.
  field.style.cssText = `position: fixed; top: 0; left: 0; opacity: 0; font-size: 16px; pointer-events: none;
    position-anchor: --coming-line; top: anchor(top, 0px); left: anchor(left, 0px)`
  return field
}

/** Runs at once, or after the word that an input method is composing, since that must not be torn apart. */
export const afterWord = (field: Element, run: () => void): void => {
  if (!isComposingIn(field)) {
    run()
    return
  }
  // An input method may begin the next word at once.
  const lookAgain = () => setTimeout(() => afterWord(field, run), 0)
  field.addEventListener("compositionend", lookAgain, { once: true })
}
