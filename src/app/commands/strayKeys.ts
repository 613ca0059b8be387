/**
 * Reports keys, presses and the focus to the model of the user's hand (`hand.ts`), and keeps
 * letters that were meant as text from running as commands.
 */
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { endsSequence, singleKeyShortcutId } from "#core/navigation/keys/shortcutKeys.ts"
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { isTextPath } from "#core/navigation/routes/routes.ts"
import { isCaretComing } from "#editor/typedAhead/comingCaret.ts"
import {
  currentHand,
  type Hand,
  type HandKey,
  isStray,
  isTextKey,
  tellHand,
  wordOverLines,
} from "#model/store/hand.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { writeInSelected } from "#outline/selection/selectionKeys.ts"
import {
  delayCommand,
  delayKey,
  dropWaitingKeys,
  isWaitingKey,
  replaceLinesByText,
  runWaitingKeys,
} from "#outline/selection/wordsOverLines.ts"
import { returnFocusOfDisabled } from "#shared/controls/disabledButtons.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInText, isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"

const onPlace = ({ location: { pathname } }: RouterState, { location }: RouterState): void => {
  if (pathname !== location.pathname && !isTextPath(pathname)) tellHand({ type: "screen" })
}

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  return ctrl || alt || meta || name.startsWith("Shift+Arrow")
}

const cells = "td, [data-property], [data-outline] [data-object-view]"
const controls = "a, button, label, [role=checkbox]"
const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"]'

const onPress = ({ target, button }: PointerEvent): void => {
  runWaitingKeys()
  const isIn = (selector: string) => target instanceof Element && target.closest(selector) !== null
  const isForPopup = button === 2 || isIn(popups)
  const isDead = isIn(cells) && !isIn(controls)
  const kind = isInText(target) ? "text" : isDead ? "cell" : "control"
  const element = target instanceof Element ? target.closest("button") : null
  const pressed = element && { button: element, caret: keepCaret() }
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

const areLinesSelected = (): boolean => {
  const { selection } = outlineStore.getState()
  return selection !== null && isPaneDrawn(selection.pane)
}

const placeOfKey = (target: EventTarget | null): HandKey["on"] => {
  const owner = keyOwner(target)
  if (owner === "text") return "text"
  if (owner !== "page" || isPopupOpen()) return "own"
  if (areLinesSelected()) return "lines"
  return target === document.body ? "nothing" : "control"
}

const selectsNextLine = (event: KeyboardEvent): boolean =>
  ["selNext", "selPrev"].includes(singleKeyShortcutId(event, "selection") ?? "")

/** These open a field at once, which shows the letters that follow. */
export const opensField: ReadonlySet<CommandId> = new Set([
  "search",
  "pageSearch",
  "pageNew",
  "pageTask",
])

/** Whether the key may begin a word of somebody who is done in a dialog, and so has to wait. */
const delayFirstLetter = (hand: Hand, pressed: HandKey, event: KeyboardEvent): boolean => {
  const isOnPage = pressed.on === "nothing" || pressed.on === "control"
  if (hand.does !== "done" || !isOnPage || pressed.endsSequence) return false
  const id = singleKeyShortcutId(event, "page")
  if (!id || opensField.has(id)) return false
  delayKey(event)
  return true
}

const onKey = (event: KeyboardEvent): void => {
  const { key, target, timeStamp, repeat } = event
  if (modifiers.has(key) || isWaitingKey()) return
  const pressed: HandKey = {
    type: "key",
    key,
    time: timeStamp,
    on: placeOfKey(target),
    isCombination: isCombination(event),
    endsSequence: endsSequence(event),
    isStep: selectsNextLine(event),
  }
  const hand = currentHand()
  const overLines = repeat ? "" : wordOverLines(hand, pressed)
  const isHeldBack = Boolean(overLines) || isStray(hand, pressed)
  if (isHeldBack) {
    event.stopImmediatePropagation()
    dropWaitingKeys()
    if (overLines) replaceLinesByText(overLines)
    else if (pressed.on === "lines" && (isTextKey(key) || hand.place)) writeInSelected()
  }
  // If a text has the focus by now, the browser writes the letter there.
  const isWritten = isHeldBack && isInText(document.activeElement)
  if (isHeldBack && !isWritten) event.preventDefault()
  const isRepeated = repeat && pressed.on === "lines"
  if (!isRepeated) tellHand(isWritten ? { ...pressed, on: "text" } : pressed)
  if (isHeldBack || isRepeated) return
  const { onLines } = currentHand()
  if (!onLines.length) runWaitingKeys()
  const isDelayed = onLines.length
    ? delayCommand(event, onLines.length === 1)
    : delayFirstLetter(hand, pressed, event)
  if (isDelayed) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** Must be installed before all other listeners for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  // The line for the first letters may still be loading.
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
