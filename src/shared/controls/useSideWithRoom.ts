/** Menus and popovers open beside their button where they would be cut off below and above it. */
import { useCallback, useState } from "react"

type Side = "left" | "right"

/** Between a popup and the edge of the window, in pixels. */
export const windowMargin = 8

/** Between a popup and its button. */
export const buttonMargin = 6

/** Undefined if the popup is whole below or above its button, or isn't whole beside it either. */
const sideWithRoom = (popup: HTMLElement): Side | undefined => {
  const button = document.querySelector(`[aria-controls="${CSS.escape(popup.id)}"]`)
  if (!button) return undefined
  const { top, bottom, left, right } = button.getBoundingClientRect()
  const height = popup.offsetHeight + windowMargin
  if (height + buttonMargin <= Math.max(top, innerHeight - bottom)) return undefined
  if (height + windowMargin > innerHeight) return undefined
  const width = popup.offsetWidth + buttonMargin + windowMargin
  // On a phone it would cover all of the row that it belongs to.
  if (width > innerWidth / 2) return undefined
  if (width <= innerWidth - right) return "right"
  return width <= left ? "left" : undefined
}

/** The function is the `ref` of the popup. Undefined leaves the popup where it opens otherwise. */
export const useSideWithRoom = (): [Side | undefined, (popup: HTMLElement | null) => void] => {
  const [side, setSide] = useState<Side>()
  // This happens before Radix places the popup, which has its full height then.
  const findSide = useCallback((popup: HTMLElement | null) => {
    if (popup) setSide(sideWithRoom(popup))
  }, [])
  return [side, findSide]
}
