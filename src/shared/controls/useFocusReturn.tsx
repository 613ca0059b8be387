import { type RefObject, useRef, useState } from "react"

/** Drawn with the popup's first drawing, before anything in it takes the focus. */
const FocusMemory = ({ into }: { into: RefObject<Element | null> }) => {
  useState(() => {
    into.current = document.activeElement
  })
  return null
}

/**
 * Where the focus goes when a popup closes. Radix knows only the popup's trigger: a dialog that a
 * key opened would leave the caret nowhere, and a menu entry that starts editing would lose it again.
 */
export const useFocusReturn = (own?: (event: Event) => void) => {
  const before = useRef<Element | null>(null)
  return {
    /** Stands inside the popup's content. */
    memory: <FocusMemory into={before} />,
    onCloseAutoFocus: (event: Event): void => {
      own?.(event)
      if (event.defaultPrevented) return
      const { activeElement, body } = document
      const taken = activeElement !== null && activeElement !== body
      const element = before.current
      const known = element instanceof HTMLElement && element !== body && element.isConnected
      if (!taken && !known) return
      event.preventDefault()
      if (!taken && known) element.focus({ preventScroll: true })
    },
  }
}
