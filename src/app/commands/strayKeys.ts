/** Tells `nextWord` of keys and presses, and keeps letters that were meant as text from running as commands. */
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import {
  endSequence,
  endsSequence,
  singleKeyShortcutId,
} from "#core/navigation/keys/shortcutKeys.ts"
import {
  isInWord,
  isTextKey,
  keysBefore,
  type Letters,
  type PressedKey,
  wordPace,
} from "#editor/nextWord/letters.ts"
import {
  currentLetters,
  endCommand,
  hearKey,
  hearPress,
  isCaretWaiting,
} from "#editor/nextWord/nextWord.ts"
import { playKey } from "#editor/nextWord/typedKeys.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isPaneDrawn } from "#outline/selection/rowElements.ts"
import { writeInSelected } from "#outline/selection/selectionKeys.ts"
import {
  canBeTakenBack,
  effectOnLines,
  rememberLines,
  replaceLinesByText,
} from "#outline/selection/wordsOverLines.ts"
import { keepCaretAtPresses, pressedControls } from "#shared/controls/pressedButtons.ts"
import { elementOf } from "#shared/lib/domAttributes.ts"
import { isBetweenTabs } from "#shared/lib/freeSpace.ts"
import { onKeyLayer, pressLater } from "#shared/lib/keyLayers.ts"
import { isInText, isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  return ctrl || alt || meta || name.startsWith("Shift+Arrow")
}

/** These look like text fields. */
const cells = "[data-property], [data-outline] [data-object-view]"
const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"], [data-sonner-toaster]'

const onPress = ({ target, button }: PointerEvent): void => {
  runWaitingKeys()
  endCommand()
  const isIn = (selector: string) => Boolean(elementOf(target)?.closest(selector))
  // The caret comes back when the popup closes.
  if (button === 2 || isIn(popups) || isBetweenTabs(target)) return
  const on = isInText(target) ? "text" : isIn(cells) && !isIn(pressedControls) ? "cell" : "control"
  // Pressed buttons leave the focus where it is.
  if (on === "control" && outlineStore.getState().editing && isCaretWaiting()) {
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
  if (owner !== "page" || isPopupOpen() || elementOf(target)?.closest("td")) return "own"
  if (areLinesSelected()) return "lines"
  return target === document.body ? "nothing" : "control"
}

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

/** Keys that are commands, unless the next letter shows that they begin a word. */
let waiting: readonly KeyboardEvent[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let isGivenNow = false

const runWaitingKeys = (): void => {
  clearTimeout(timer)
  const keys = waiting
  waiting = []
  isGivenNow = true
  for (const key of keys) pressLater(key, key.timeStamp)
  isGivenNow = false
}

const keepWaiting = (event: KeyboardEvent): void => {
  waiting = [...waiting, event]
  clearTimeout(timer)
  // On a busy device the next letter may arrive late. The second timer lets it be handled before the wait ends.
  timer = setTimeout(() => {
    timer = setTimeout(runWaitingKeys)
  }, wordPace)
}

/**
 * Whether the key may begin a word, and would do something that can't be taken back with the selected lines.
 * Elsewhere only quiet commands wait, and all of them behind a text.
 */
const hasToWait = (letters: Letters, pressed: PressedKey, event: KeyboardEvent): boolean => {
  const { on, endsSequence } = pressed
  const onPage = singleKeyShortcutId(event, "page")
  if (on === "lines") {
    const isCommand = singleKeyShortcutId(event, "selection") !== null || onPage !== null
    // A blank scrolls the page.
    const isMore = endsSequence || event.key === " " || (isCommand && !canBeTakenBack(event))
    return waiting.length > 0 || isMore
  }
  if (!onPage || endsSequence || on === "text" || on === "own" || opensField.has(onPage))
    return false
  return letters.isWriting || quietCommands.has(onPage)
}

const stop = (event: KeyboardEvent): void => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Whether the key that is held has run a command. If that has led into a text, its repeats write nothing there. */
let isCommandHeld = false

const onKey = (event: KeyboardEvent): void => {
  const { key, target, timeStamp: time } = event
  if (modifiers.has(key) || isGivenNow) return
  if (event.repeat) {
    if (isCommandHeld && isInText(target)) stop(event)
    return
  }
  const letters = currentLetters()
  const isCombined = isCombination(event)
  // The command of the first letter may have put the caret into a line.
  const isOverLines = keysBefore(letters, time)[0]?.on === "lines" && isTextKey(key) && !isCombined
  const place = placeOfKey(target)
  const pressed: PressedKey = {
    key,
    time,
    on: isOverLines ? "lines" : place,
    isCombination: isCombined,
    endsSequence: endsSequence(event),
    does: effectOnLines(event),
  }
  isCommandHeld = false
  if (isInWord(letters, pressed)) {
    clearTimeout(timer)
    waiting = []
    endSequence()
    if (isOverLines) replaceLinesByText(letters.run.map(letter => letter.key).join(""))
    else if (place === "lines") writeInSelected()
    // If a text has the focus by now, the browser writes the letter there, unless the key does more.
    const isWritten = isInText(document.activeElement)
    hearKey(isWritten ? { ...pressed, on: "text" } : pressed)
    const isHandled = activeEditor?.view.hasFocus() && playKey(activeEditor.view, event)
    if (isWritten && !isHandled) event.stopImmediatePropagation()
    else stop(event)
    return
  }
  hearKey(pressed)
  isCommandHeld = pressed.on !== "text" && !isCombined && isTextKey(key)
  const { run } = currentLetters()
  if (run.length < 2) runWaitingKeys()
  if (run.length === 1) rememberLines()
  if (hasToWait(letters, pressed, event)) {
    stop(event)
    keepWaiting(event)
  } else if (isOverLines && place === "text") stop(event)
}

/** Must be installed before all other listeners for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener("pointerdown", onPress, options)
  window.addEventListener("popstate", endCommand, options)
  keepCaretAtPresses(listening.signal)
  const endKeys = onKeyLayer("first", onKey, { composing: "pass" })
  return () => {
    listening.abort()
    endKeys()
  }
}
