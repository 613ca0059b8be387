const enter = { key: "Enter", code: "Enter", keyCode: 13, bubbles: true, cancelable: true }

/** Types a text into the field with the focus, where Enter does what it always does. */
export const typeInField = (field: Element, text: string): void => {
  const isHandled = text === "\n" && !field.dispatchEvent(new KeyboardEvent("keydown", enter))
  if (isHandled) return
  if (text === "\n" && field instanceof HTMLInputElement) field.form?.requestSubmit()
  else document.execCommand("insertText", false, text)
}
