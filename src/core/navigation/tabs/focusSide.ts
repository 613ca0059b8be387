import { currentHand } from "#model/store/hand.ts"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"
import { panelStore } from "./panel.ts"
import type { Side } from "./tabList.ts"
import { zenStore } from "./zen.ts"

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

export const focusedSide = (element: EventTarget | null = document.activeElement): Side =>
  isPanelOnTop() ? "panel" : (sideOfElement(element) ?? currentHand().at.side)
