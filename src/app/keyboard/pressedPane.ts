/** Which outline a key means while none has the focus. */
import { setFocusedSide, sideOfElement } from "#core/navigation/focusSide.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  elementOf,
  isInRightPanel,
  readAttribute,
} from "#shared/lib/domAttributes.ts"

let lastPressed = "main"

const paneAround = (element: Element | null): string | null =>
  readAttribute(element?.closest(attributeSelector("pane")), "pane")

export const rememberPress = (event: Event): void => {
  const element = elementOf(event.target)
  const side = sideOfElement(element)
  if (side) setFocusedSide(side)
  const firstInPanel = isInRightPanel(element)
    ? document.querySelector(`${attributeSelector("rightPanel")} ${attributeSelector("outline")}`)
    : null
  lastPressed = paneAround(element) ?? readAttribute(firstInPanel, "pane") ?? "main"
}

export const paneOfKey = (target: EventTarget | null): string =>
  paneAround(elementOf(target)) ?? outlineStore.getState().selection?.pane ?? lastPressed
