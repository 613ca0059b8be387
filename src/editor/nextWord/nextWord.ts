/**
 * Where the next word goes: there is one place at most, and a caret shows there. That is the line or field that
 * has the focus, or a line that is about to come (`comingCaret.ts`), which draws its caret into the page until
 * it is there. Where no caret stands, single letters are commands (`letters.ts`).
 */
import { type Letters, lettersAfter, noLetters, type PressedKey } from "./letters.ts"

/**
 * A caret that has come by itself, such as that of today's page, only waits: the next deed elsewhere shows that
 * nobody wanted to write. One that was pressed or written at stays, or comes back when the user returns.
 */
let isWaiting = false

export const isCaretWaiting = (): boolean => isWaiting

let letters: Letters = noLetters
let isCommand = false

export const currentLetters = (): Letters => letters

/**
 * Whether the last deed was a single key, like X, which closes a tab. Such keys lead to no caret: it would
 * take the next one as text.
 */
export const isAfterCommand = (): boolean => isCommand

/** Must be called for every press, also in menus, and when the browser itself leads to a page, as by Back. */
export const endCommand = (): void => {
  isCommand = false
}

/** Must be called for every key, after `isInWord` was asked about it. */
export const hearKey = (pressed: PressedKey): void => {
  if (pressed.on === "text") isWaiting = false
  isCommand = !(pressed.isCombination || pressed.on === "text" || pressed.on === "own")
  letters = lettersAfter(letters, pressed)
}

/**
 * Must be called for every press, after `isCaretWaiting` was asked about it. A "cell" looks like a text field but
 * isn't one, so that words may follow there.
 */
export const hearPress = (on: "text" | "cell" | "control"): void => {
  isWaiting = false
  letters = { ...noLetters, isWriting: on === "cell" }
}

/** A caret comes by itself, for somebody who may only want to read. */
export const waitForWords = (): void => {
  isWaiting = true
}

/** The user is led to a line, and goes on writing there even if the line is selected as a whole. */
export const goOnWriting = (): void => {
  letters = { ...noLetters, isWriting: true }
}
