import { type RefObject, useLayoutEffect } from "react"

let lastId = 0

/** The element's id, which it gets if it has none. */
export const ensureId = (element: Element): string => {
  element.id ||= `choice-${++lastId}`
  return element.id
}

/**
 * Tells screen readers which row of a list is chosen while the focus stays in a text,
 * as in a menu of suggestions.
 */
export const useChosenRow = (list: RefObject<HTMLElement | null>): void => {
  // Runs after every drawing, since each of them may have changed the chosen row.
  useLayoutEffect(() => {
    const text = document.activeElement
    const row = list.current?.querySelector('[role="option"][aria-selected="true"]')
    if (!text || !list.current || !row) return
    text.setAttribute("aria-controls", ensureId(list.current))
    text.setAttribute("aria-activedescendant", ensureId(row))
    return () => {
      text.removeAttribute("aria-controls")
      text.removeAttribute("aria-activedescendant")
    }
  })
}
