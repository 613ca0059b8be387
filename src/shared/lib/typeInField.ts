import { flushSync } from "react-dom"
import { isInText } from "./keyOwner.ts"

const enter = { key: "Enter", code: "Enter", keyCode: 13, bubbles: true, cancelable: true }

/** Types a text into the field with the focus, where Enter does what it always does. */
export const typeInField = (field: Element, text: string): void => {
  const isHandled = text === "\n" && !field.dispatchEvent(new KeyboardEvent("keydown", enter))
  if (isHandled) return
  if (text === "\n" && field instanceof HTMLInputElement) field.form?.requestSubmit()
  else document.execCommand("insertText", false, text)
}

/**
 * Types a text for which no field was there yet. Each of its lines goes where it would go now, so that the words
 * behind an Enter stand in what that has opened.
 */
export const typeHeldLines = (text: string): void => {
  for (const part of text.split(/(\n)/).filter(Boolean)) {
    const field = document.activeElement
    if (!field || !isInText(field)) return
    // Drawn at once, since the next line needs the answer to this one.
    flushSync(() => {
      const key = { key: part[0]!, bubbles: true, cancelable: true }
      // The first letter can lead into another field, too.
      const goesOn = part === "\n" || field.dispatchEvent(new KeyboardEvent("keydown", key))
      if (goesOn) typeInField(document.activeElement ?? field, part)
    })
  }
}
