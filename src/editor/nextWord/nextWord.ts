/**
 * Where the next word goes: there is one place at most, and a caret shows there. That is the line or field that
 * has the focus, or a line that is about to come (`comingCaret.ts`), which draws its caret into the page until
 * it is there. Where no caret stands, single letters are commands (`letters.ts`).
 *
 * The user also does other things beside a text. `deeds` says what becomes of the place then, and
 * `returningCaret.ts` brings it back.
 */
import { type Letters, lettersAfter, noLetters, type PressedKey } from "./letters.ts"

type Becomes =
  /** The caret stays where it is. */
  | "stays"
  /** The caret is gone until the user returns. */
  | "comesBack"
  /** The caret goes along to the new text. */
  | "moves"
  | "ends"

/**
 * A caret that has come by itself, such as that of today's page, only waits: the next deed elsewhere shows that
 * nobody wanted to write. One that was pressed or written at is the user's own.
 */
const deeds = {
  /** A press on a button, a box or a link that leaves the text on the screen. */
  press: { waiting: "ends", own: "stays" },
  /** A menu or a dialog that opens and closes. */
  popup: { waiting: "comesBack", own: "comesBack" },
  otherTab: { waiting: "ends", own: "comesBack" },
  /** Midnight, while today's page is open. */
  newDay: { waiting: "moves", own: "moves" },
  /** In the same tab, until the user goes back in the browser's history. */
  otherPage: { waiting: "ends", own: "comesBack" },
  escape: { waiting: "ends", own: "ends" },
} satisfies Record<string, Record<"waiting" | "own", Becomes>>

export type Deed = keyof typeof deeds

let isWaiting = false
let letters: Letters = noLetters
let isCommand = false

export const placeAfter = (deed: Deed): Becomes => deeds[deed][isWaiting ? "waiting" : "own"]

export const currentLetters = (): Letters => letters

/**
 * Whether the last deed was a single key, like X, which closes a tab. Such keys lead to no caret: it would
 * take the next one as text.
 */
export const isAfterCommand = (): boolean => isCommand

/** Must be called for every press, also in menus. */
export const endCommand = (): void => {
  isCommand = false
}

/** Must be called for every key, after `isStray` and `wordOverLines` were asked about it. */
export const hearKey = (pressed: PressedKey): void => {
  if (pressed.on === "text") isWaiting = false
  isCommand = !(pressed.isCombination || pressed.on === "text" || pressed.on === "own")
  letters = lettersAfter(letters, pressed)
}

/**
 * Must be called for every press, after `placeAfter` was asked about it. A "cell" looks like a text field but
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

/** A screen without a text has opened, or Tab leads from control to control. */
export const endWriting = (): void => {
  letters = noLetters
}
