/** Which outline a key means while none has the focus. */
import { focusedSide, setFocusedSide, sideOfElement } from "#core/navigation/tabs/focusSide.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import {
  attributeSelector,
  elementOf,
  isInRightPanel,
  paneOfElement,
  readAttribute,
} from "#shared/lib/domAttributes.ts"

let lastPressed = "main"

const firstInPanel = (): string | null =>
  readAttribute(
    document.querySelector(`${attributeSelector("rightPanel")} ${attributeSelector("outline")}`),
    "pane",
  )

export const rememberPress = (event: Event): void => {
  const element = elementOf(event.target)
  // Bullets and buttons leave the focus to the caret. A link that was followed would keep the keys.
  const { activeElement } = document
  if (activeElement instanceof HTMLAnchorElement && !activeElement.contains(element)) {
    activeElement.blur()
  }
  const side = sideOfElement(element)
  if (side) setFocusedSide(side)
  lastPressed = paneOfElement(element) ?? ((isInRightPanel(element) && firstInPanel()) || "main")
}

/** An outline that has gone leaves its keys to the one that took its place. */
const pressedPane = (): string => {
  if (isPaneDrawn(lastPressed)) return lastPressed
  return (focusedSide(null) === "panel" && firstInPanel()) || "main"
}

export const paneOfKey = (target: EventTarget | null): string =>
  paneOfElement(elementOf(target)) ?? outlineStore.getState().selection?.pane ?? pressedPane()
