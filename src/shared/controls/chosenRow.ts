import { type RefObject, useLayoutEffect } from "react"

let lastId = 0

/** The text can name only what has an id. */
export const idOf = (element: Element): string => {
  element.id ||= `choice-${++lastId}`
  return element.id
}

/**
 * For a list beside the text that one goes on typing in: the text keeps the focus, and a screen reader
 * says which row is chosen only when the text names it.
 */
export const useChosenRow = (list: RefObject<HTMLElement | null>): void => {
  // After every drawing, as any of them may choose another row.
  useLayoutEffect(() => {
    const text = document.activeElement
    const row = list.current?.querySelector('[role="option"][aria-selected="true"]')
    if (!text || !list.current || !row) return
    text.setAttribute("aria-controls", idOf(list.current))
    text.setAttribute("aria-activedescendant", idOf(row))
    return () => {
      text.removeAttribute("aria-controls")
      text.removeAttribute("aria-activedescendant")
    }
  })
}
