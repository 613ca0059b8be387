/** The field out of sight that has the focus while what one types for is still to come. */
const composing = "data-composing"

/** It knows of an input method that began before anybody listened. */
export const makeHiddenField = (): HTMLTextAreaElement => {
  const field = document.createElement("textarea")
  field.addEventListener("compositionstart", () => field.setAttribute(composing, ""))
  field.addEventListener("compositionend", () => field.removeAttribute(composing))
  // Browsers of phones zoom in on smaller letters.
  field.style.cssText = "position: fixed; top: 0; left: 0; opacity: 0; font-size: 16px"
  return field
}

/** For letters that wait a while: they show behind the text that they go on with. */
export const showBehind = (field: HTMLTextAreaElement, text: Element): void => {
  let inner = text
  while (inner.lastElementChild) inner = inner.lastElementChild
  const { fontFamily, fontSize, fontWeight, letterSpacing } = getComputedStyle(inner)
  const range = document.createRange()
  range.selectNodeContents(text)
  const line = text.getBoundingClientRect()
  // An empty line has only a box.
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
  })
}

/** At once, unless an input method is in the middle of a word, which must not be torn apart. */
export const afterWord = (field: HTMLTextAreaElement, run: () => void): void => {
  if (!field.hasAttribute(composing)) {
    run()
    return
  }
  // The next word may have begun since the last one ended.
  const lookAgain = () => setTimeout(() => afterWord(field, run), 0)
  field.addEventListener("compositionend", lookAgain, { once: true })
}
