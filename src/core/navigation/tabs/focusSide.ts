import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"
import { panelStore } from "./panel.ts"
import type { Side } from "./tabList.ts"
import { zenStore } from "./zen.ts"

/** Where the user pressed last. The outline there gets the keys while nothing has the focus. */
interface PressedPlace {
  readonly side: Side
  readonly pane: string | null
}

let pressed: PressedPlace = { side: "main", pane: null }

export const pressedPlace = (): PressedPlace => pressed

export const rememberPressedPlace = (place: PressedPlace): void => {
  pressed = place
}

/**
 * The half of the window that the element is in. Null for a dialog, and for the page itself
 * when nothing has the focus.
 */
export const sideOfElement = (element: EventTarget | null | undefined): Side | null => {
  if (!(element instanceof Element)) return null
  if (element === document.body || element === document.documentElement) return null
  // Even a dialog that is fading out.
  if (element.closest('[role="dialog"], [role="alertdialog"]')) return null
  return isInRightPanel(element) ? "panel" : "main"
}

/** On a phone the panel covers the main area. */
const isPanelOnTop = (): boolean => {
  const { on, side } = zenStore.getState()
  if (on && side === "main") return false
  return panelStore.getState().open && isPhoneWeb()
}

/** The side that was pressed last, unless that was the panel, and it has been closed. */
const pressedSide = (): Side => (panelStore.getState().open ? pressed.side : "main")

export const focusedSide = (element: EventTarget | null = document.activeElement): Side =>
  isPanelOnTop() ? "panel" : (sideOfElement(element) ?? pressedSide())
