/**
 * Whoever opens a note by a double click presses a second time when the note has already appeared. That
 * press was meant for the link, and would mark all of the note's text, or use what lies there.
 */
import { elementOf, pageScrollers } from "#shared/lib/domAttributes.ts"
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
  /** The name of the pressed button or link. */
  readonly name: string | null
  readonly places: string
}

const controlName = (element: Element | null): string | null => {
  const control = element?.closest("a, button")
  return control?.getAttribute("aria-label") ?? control?.textContent ?? null
}

/** Drops the other presses of a double or triple click whose first one has led to another page. */
export const dropLatePresses = (): void => {
  let last: Press | null = null
  /** Whether the press before was at the same place, and has led here. */
  let isLed = false
  let isSoon = false
  const begin = ({ timeStamp: time, clientX: x, clientY: y, target }: PointerEvent) => {
    const element = elementOf(target)
    const press = { time, x, y, element, name: controlName(element), places: placesNow() }
    const wasDropped = isLed && isSoon
    const isNear = last !== null && Math.hypot(x - last.x, y - last.y) <= clickTolerance
    isSoon = last !== null && time - last.time < doubleClickMs
    const hasLed =
      last !== null &&
      last.places !== press.places &&
      // Several tabs are closed by as many presses, and a link beside the list is still there.
      Boolean(element?.closest(pageScrollers)) &&
      !last.element?.contains(element) &&
      // The button for the next day is drawn anew with each day.
      !(press.name && press.name === last.name)
    isLed = isNear && (hasLed || (wasDropped && isSoon))
    last = press
  }
  const drop = (event: UIEvent) => {
    // Browsers count the presses, but not in the events of pointers.
    const isSecond = event.type.startsWith("pointer") ? isSoon : event.detail > 1
    if (!isLed || !isSecond) return
    event.stopImmediatePropagation()
    // Otherwise the browser selects the text around the press.
    if (event.type === "mousedown") event.preventDefault()
  }
  addEventListener("pointerdown", begin, true)
  const types = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const
  for (const type of types) addEventListener(type, drop, true)
}
