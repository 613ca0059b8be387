/**
 * Whoever opens a note by a double click presses a second time when the note has already appeared. That
 * press was meant for the link, and would mark all of the note's text, or use what lies there.
 */
import { elementOf } from "#shared/lib/domAttributes.ts"
import { currentHref } from "../routes/router.ts"
import { activePanelTab, panelStore } from "../tabs/panel.ts"
import { clickTolerance } from "./textLinks.ts"

/** Within this time, two presses make a double click. */
const doubleClickMs = 500

/** Names the notes in the main area and the panel, including those that are still loading. */
const placesNow = (): string =>
  `${currentHref()?.split("?", 1)[0]} ${activePanelTab(panelStore.getState())?.objectId}`

interface Press {
  readonly time: number
  readonly x: number
  readonly y: number
  readonly element: Element | null
  readonly places: string
}

/** Drops the second press of a double click whose first one has led to another page. */
export const dropLatePresses = (): void => {
  let last: Press | null = null
  /** Whether the press before was at the same place, and has led here. */
  let isLed = false
  let isSoon = false
  const begin = ({ timeStamp: time, clientX: x, clientY: y, target }: PointerEvent) => {
    const press = { time, x, y, element: elementOf(target), places: placesNow() }
    isLed =
      last !== null &&
      last.places !== press.places &&
      Math.hypot(x - last.x, y - last.y) <= clickTolerance &&
      // A tab or a link of the sidebar is still there, and takes both presses.
      !last.element?.contains(press.element)
    isSoon = last !== null && time - last.time < doubleClickMs
    last = press
  }
  const drop = (event: UIEvent) => {
    // Browsers count the clicks, but not in the events of pointers.
    if (!isLed || !(isSoon || event.detail > 1)) return
    event.stopImmediatePropagation()
    // Otherwise the browser selects the text around the press.
    if (event.type === "mousedown") event.preventDefault()
  }
  addEventListener("pointerdown", begin, true)
  const types = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const
  for (const type of types) addEventListener(type, drop, true)
}
