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
  // Phones would zoom in on a field with smaller letters. Presses go to what lies under it.
  field.style.cssText =
    "position: fixed; top: 0; left: 0; opacity: 0; font-size: 16px; pointer-events: none"
  return field
}

/** Shows the field's letters right behind a text, when they have to wait for a while. */
export const showBehind = (field: HTMLTextAreaElement, text: Element): void => {
  let inner = text
  while (inner.lastElementChild) inner = inner.lastElementChild
  const { fontFamily, fontSize, fontWeight, letterSpacing } = getComputedStyle(inner)
  const range = document.createRange()
  range.selectNodeContents(text)
  const line = text.getBoundingClientRect()
  // An empty line has no text to measure, only its own box.
  const end = (text.textContent && [...range.getClientRects()].at(-1)) || null
  const left = end?.right ?? line.left
  Object.assign(field.style, {
    left: `${left}px`,
    top: `${end?.top ?? line.top}px`,
    maxWidth: `${line.right - left}px`,
    lineHeight: `${(end ?? line).height}px`,
    fontFamily,
    fontSize,
    fontWeight,
    letterSpacing,
    fieldSizing: "content",
    whiteSpace: "pre",
    padding: 0,
    resize: "none",
    overflow: "hidden",
    outline: "none",
    background: "var(--background)",
    opacity: 1,
    pointerEvents: "auto",
  })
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
