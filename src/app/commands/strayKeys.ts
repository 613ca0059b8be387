/** Tells the hand what happens on the page, and holds back the letters that it didn't mean as commands. */
import { endsSequence } from "#core/navigation/keys/shortcutKeys.ts"
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { isObjectPath } from "#core/navigation/routes/routes.ts"
import { isCaretComing } from "#editor/surface/comingCaret.ts"
import { currentHand, type HandKey, isStray, tellHand } from "#model/store/hand.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { findStore } from "#outline/find/findState.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { returnFocusOfDisabled } from "#shared/controls/disabledButtons.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { editableKinds, isInside, isOverlayOpen, type OverlayName } from "#shared/lib/overlays.ts"

const onPlace = ({ location: { pathname } }: RouterState, { location }: RouterState): void => {
  const hasText = isObjectPath(pathname) || pathname.startsWith("/journal")
  if (pathname !== location.pathname && !hasText) tellHand({ type: "screen" })
}

const isInText = (target: EventTarget | null): boolean => isInside(target, editableKinds)

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = ({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean =>
  ctrlKey || metaKey || altKey || (shiftKey && key.startsWith("Arrow"))

const cells = "td, [data-property], [data-outline] [data-object-view]"
const controls = "a, button, label, [role=checkbox]"
const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"]'

const onPress = ({ target, button }: PointerEvent): void => {
  const isIn = (selector: string) => target instanceof Element && target.closest(selector) !== null
  const isForPopup = button === 2 || isIn(popups)
  const isDead = isIn(cells) && !isIn(controls)
  const kind = isInText(target) ? "text" : isDead ? "cell" : "control"
  const element = target instanceof Element ? target.closest("button") : null
  const pressed = element && { button: element, caret: captureCaret(outlineStore.getState()) }
  tellHand({ type: "press", on: isForPopup ? "popup" : kind, pressed })
}

const onFocus = ({ target }: Event): void => {
  if (!isInText(target)) return
  const field = target as HTMLElement
  tellHand({
    type: "field",
    field: field.isContentEditable ? null : field,
    isInDialog: isInside(field, ["dialog"]),
  })
}

const ownKeys: readonly OverlayName[] = [
  "dialog",
  "alertdialog",
  "menu",
  "listbox",
  "formatToolbar",
  "noteVisualization",
]

const areLinesSelected = (): boolean => {
  const { selection } = outlineStore.getState()
  return selection !== null && isPaneDrawn(selection.pane)
}

const placeOfKey = (target: EventTarget | null): HandKey["on"] => {
  if (isInText(target)) return "text"
  const hasOwn =
    isInside(target, ownKeys) || isOverlayOpen(["dialog", "alertdialog", "menu", "suggest"])
  if (hasOwn) return "own"
  if (areLinesSelected()) return "lines"
  return target === document.body ? "nothing" : "control"
}

/** Who looks for something in the middle of writing leaves the search, and not the writing. */
const endsSearch = ({ key, target }: KeyboardEvent): boolean =>
  key === "Escape" &&
  findStore.getState().restoreFocusBlockId !== null &&
  target instanceof Element &&
  target.closest("[data-note-find-bar]") !== null

const onKey = (event: KeyboardEvent): void => {
  const { key, target, timeStamp } = event
  if (modifiers.has(key) || endsSearch(event)) return
  const pressed: HandKey = {
    type: "key",
    key,
    time: timeStamp,
    on: placeOfKey(target),
    isCombination: isCombination(event),
    endsSequence: endsSequence(event),
  }
  if (isStray(currentHand(), pressed)) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  tellHand(pressed)
}

/** To be called before any other handler of keys that waits for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  // Letters may come before there is a line for them.
  if (isCaretComing()) tellHand({ type: "caretComing" })
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener("pointerdown", onPress, options)
  window.addEventListener("focusin", onFocus, options)
  returnFocusOfDisabled(listening.signal)
  const endPlaces = getRouter().store.subscribe(onPlace)
  const endKeys = onKeyLayer("first", onKey, { composing: "pass" })
  return () => {
    listening.abort()
    endPlaces()
    endKeys()
  }
}
