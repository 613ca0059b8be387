/** Tells `nextWord` of keys and presses, and keeps words that are typed outside of any text from running as commands. */
import { endCommand, hearKey, hearPress, isCaretWaiting } from "#editor/nextWord/nextWord.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import {
  endLetters,
  isLetterOfWord,
  isOverLines,
  pressedLetter,
} from "#outline/selection/wordOrCommand.ts"
import { keepCaretAtPresses } from "#shared/controls/pressedButtons.ts"
import { elementOf } from "#shared/lib/domAttributes.ts"
import { isBetweenTabs } from "#shared/lib/freeSpace.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isInText, isPopupOpen, keyOwner } from "#shared/lib/keyOwner.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"

const popups = '[aria-haspopup="menu"], [role="menu"], [role="dialog"], [data-sonner-toaster]'

const onPress = ({ target, button }: PointerEvent): void => {
  endLetters()
  endCommand()
  // The caret comes back when the popup closes.
  if (button === 2 || elementOf(target)?.closest(popups) || isBetweenTabs(target)) return
  // Pressed buttons leave the focus where it is.
  if (!isInText(target) && outlineStore.getState().editing && isCaretWaiting()) setEditing(null)
  hearPress()
}

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isCombination = (event: KeyboardEvent): boolean => {
  const { ctrl, alt, meta } = pressedKey(event)
  return ctrl || alt || meta
}

const stop = (event: KeyboardEvent): void => {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** The letter that has run a command. If that has led into a text, its repeats write nothing there. */
let commandKey: string | null = null

const onKey = (event: KeyboardEvent): void => {
  const { key, target, timeStamp, repeat } = event
  if (modifiers.has(key)) return
  const isText = isInText(target)
  if (repeat) {
    if (isText && key === commandKey) stop(event)
    return
  }
  const isPlain = !isCombination(event)
  const isForPage = !isText && keyOwner(target) === "page" && !isPopupOpen()
  const letter = pressedLetter(event)
  // The command of the first letter may have put the caret into a line.
  const isLetter = isPlain && letter && (isForPage || (isText && isOverLines(timeStamp)))
  commandKey = isLetter ? key : null
  if (isLetter) {
    if ((isLetterOfWord(letter) || isText) && letter.key) stop(event)
  } else if (!event.isComposing) endLetters()
  const isWritten = isInText(document.activeElement)
  hearKey(isWritten ? "text" : isForPage && isPlain ? "command" : "other")
}

/**
 * What an input method or a dead key writes behind a letter belongs to its word, too, even if the command of that
 * letter has led into a text. The field of selected lines hands on its text by itself.
 */
const onComposed = (event: Event): void => {
  const { data, isComposing, target, timeStamp } = event as InputEvent
  if (isComposing || !isOverLines(timeStamp) || (data && !isInText(target))) return
  isLetterOfWord({ key: data ?? "", time: timeStamp, endsSequence: false })
}

/** Must be installed before all other listeners for letters. */
export const holdBackStrayKeys = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener("pointerdown", onPress, options)
  window.addEventListener("popstate", endCommand, options)
  for (const type of ["compositionstart", "input", "compositionend"]) {
    window.addEventListener(type, onComposed, options)
  }
  keepCaretAtPresses(listening.signal)
  const endKeys = onKeyLayer("first", onKey, { composing: "pass" })
  return () => {
    listening.abort()
    endKeys()
  }
}
