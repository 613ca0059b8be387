/** Tells `nextWord` of keys and presses, and keeps letters that were meant as text from running as commands. */
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import {
  endSequence,
  endsSequence,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import type { RouterState } from "#core/navigation/routes/createRouter.ts"
import { getRouter } from "#core/navigation/routes/router.ts"
import { isTextPath } from "#core/navigation/routes/routes.ts"
import { isCaretComing } from "#editor/nextWord/comingCaret.ts"
import {
  isStray,
  isTextKey,
  type Letters,
  type PressedKey,
  wordOverLines,
} from "#editor/nextWord/letters.ts"
import {
  currentLetters,
  endWriting,
  goOnWriting,
  hearKey,
  hearPress,
  placeAfter,
} from "#editor/nextWord/nextWord.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { writeInSelected } from "#outline/selection/selectionKeys.ts"
import {
  delayCommand,
  delayKey,
  dropWaitingKeys,
  goOnInUnchosen,
  isWaitingKey,
  replaceLinesByText,
  runWaitingKeys,
} from "#outline/selection/wordsOverLines.ts"
import { keepFocusAtPresses, pressedControls } from "#shared/controls/pressedButtons.ts"
import { elementOf } from "#shared/lib/domAttributes.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInText, isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"

const onPlace = ({ location: { pathname } }: RouterState, { location }: RouterState): void => {
  if (pathname !== location.pathname && !isTextPath(pathname)) endWriting()
}

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  return ctrl || alt || meta || name.startsWith("Shift+Arrow")
}

/** These look like text fields. */
const cells = "td, [data-property], [data-outline] [data-object-view]"
const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"], [data-sonner-toaster]'

const onPress = ({ target, button }: PointerEvent): void => {
  runWaitingKeys()
  const isIn = (selector: string) => Boolean(elementOf(target)?.closest(selector))
  // The caret comes back when the popup closes.
  if (button === 2 || isIn(popups)) return
  const on = isInText(target) ? "text" : isIn(cells) && !isIn(pressedControls) ? "cell" : "control"
  // Pressed buttons leave the focus where it is.
  if (on === "control" && outlineStore.getState().editing && placeAfter("press") === "ends") {
    setEditing(null)
  }
  hearPress(on)
}

const areLinesSelected = (): boolean => {
  const { selection } = outlineStore.getState()
  return selection !== null && isPaneDrawn(selection.pane)
}

const placeOfKey = (target: EventTarget | null): PressedKey["on"] => {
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

/** What these change can go unnoticed by somebody who looks at the text. */
const quietCommands: ReadonlySet<CommandId> = new Set([
  "pageStar",
  "pageIteration",
  "pagePin",
  "pageCloseOthers",
])

/** Whether the key may begin a word, and so has to wait. Others than quiet commands wait only behind a text. */
const delayFirstLetter = (
  { isWriting }: Letters,
  pressed: PressedKey,
  event: KeyboardEvent,
): boolean => {
  const isOnPage = pressed.on === "nothing" || pressed.on === "control"
  if (!isOnPage || pressed.endsSequence) return false
  const id = singleKeyShortcutId(event, "page")
  if (!id || opensField.has(id) || !(isWriting || quietCommands.has(id))) return false
  delayKey(event)
  return true
}

const onKey = (event: KeyboardEvent): void => {
  const { key, target, timeStamp, repeat } = event
  if (modifiers.has(key) || isWaitingKey()) return
  const pressed: PressedKey = {
    key,
    time: timeStamp,
    on: placeOfKey(target),
    isCombination: isCombination(event),
    endsSequence: endsSequence(event),
    isStep: selectsNextLine(event),
  }
  const letters = currentLetters()
  const overLines = repeat ? "" : wordOverLines(letters, pressed)
  // After Escape, a blank goes on with the text, where it would scroll the page otherwise.
  const isBack =
    !overLines &&
    key === " " &&
    pressed.on === "lines" &&
    !pressed.isCombination &&
    goOnInUnchosen(outlineStore.getState().selection)
  const isHeldBack = Boolean(overLines) || isBack || isStray(letters, pressed)
  if (isHeldBack) {
    event.stopImmediatePropagation()
    dropWaitingKeys()
    endSequence()
    if (overLines) replaceLinesByText(overLines)
    else if (pressed.on === "lines" && isTextKey(key)) writeInSelected()
  }
  // If a text has the focus by now, the browser writes the letter there.
  const isWritten = isHeldBack && isInText(document.activeElement)
  if (isHeldBack && !isWritten) event.preventDefault()
  const isRepeated = repeat && pressed.on === "lines"
  if (!isRepeated) hearKey(isWritten ? { ...pressed, on: "text" } : pressed)
  if (isHeldBack || isRepeated) return
  const { onLines } = currentLetters()
  if (!onLines.length) runWaitingKeys()
  const isDelayed = onLines.length
    ? delayCommand(event, onLines.length === 1)
    : delayFirstLetter(letters, pressed, event)
  if (isDelayed) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** Must be installed before all other listeners for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  // The line for the first letters may still be loading.
  if (isCaretComing()) goOnWriting()
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener("pointerdown", onPress, options)
  keepFocusAtPresses(listening.signal)
  const endPlaces = getRouter().store.subscribe(onPlace)
  const endKeys = onKeyLayer("first", onKey, { composing: "pass" })
  return () => {
    listening.abort()
    endPlaces()
    endKeys()
  }
}
