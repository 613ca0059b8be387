/**
 * Whether a key that is pressed outside of any text is a command or a lost letter. It is a command only
 * after the user has left the text on purpose: by Escape, by a button, or for a screen without a text.
 * Otherwise it belongs to words, which must not change the theme or delete a line.
 */
import type { CaretSnapshot } from "./outlineState.ts"
import { type KeptPlace, keepCaret } from "./places.ts"

/** What had the focus before a popup opened, and gets it back when the popup closes. */
export interface BeforePopup {
  /** Null when a text had the focus, or nothing. */
  readonly element: Element | null
  /** Finds what to focus when `element` is gone, since a choice has put something else in its place. */
  readonly findNext: () => readonly HTMLElement[]
  /** Remembered here, as the editor lets go of the caret as soon as the popup has the focus. */
  readonly caret: CaretSnapshot | null
  readonly address: string
  /** The same for the dialog from which the popup was opened, for when that dialog is gone. */
  readonly under: BeforePopup | null
}

/** What the user does with the keyboard, and what gets the focus back when popups close. */
export interface Hand {
  readonly does:
    | "writing"
    /** In a text, where the last command may have selected lines. On those, letters are commands. */
    | "choosing"
    /** Has written in a dialog or a field and is done there. A letter is a command, if no word follows it. */
    | "done"
    | "free"
  /** Whether the last text field is in a dialog. */
  readonly isInDialog: boolean
  /** The last key that didn't go into a text. */
  readonly last: { readonly key: string; readonly time: number; readonly isStray: boolean } | null
  /** Letters that came in quick succession on selected lines: commands, unless they turn out to be a word. */
  readonly onLines: readonly HandKey[]
  /** The last pressed button, and the caret before: the button takes the focus before its popup opens. */
  readonly pressed: { readonly button: Element; readonly caret: CaretSnapshot | null } | null
  /** The open popups, the topmost last. Each stays here until it has given the focus back. */
  readonly popups: readonly BeforePopup[]
  /** The field that had the focus last. Null for a note's text, whose caret the store knows. */
  readonly field: HTMLElement | null
  /**
   * The place for typed words while a line is selected that the user hasn't selected, for example
   * after a search.
   */
  readonly place: KeptPlace | null
  /** Where the user pressed last. The outline there gets the keys while nothing has the focus. */
  readonly at: { readonly side: "main" | "panel"; readonly pane: string | null }
  /** The selected line that Escape let go of. Enter leads back to it. */
  readonly escapedLine: string | null
}

const calm = {
  does: "free",
  isInDialog: false,
  last: null,
  onLines: [],
  pressed: null,
  place: null,
} as const

export const freeHand: Hand = {
  ...calm,
  popups: [],
  field: null,
  at: { side: "main", pane: null },
  escapedLine: null,
}

export interface HandKey {
  readonly type: "key"
  readonly key: string
  readonly time: number
  /**
   * What has the focus. A menu and the like has keys of its own ("own"); on "nothing",
   * Enter leads back into the text.
   */
  readonly on: "text" | "own" | "lines" | "control" | "nothing"
  readonly isCombination: boolean
  /** The key completes a command of two keys. */
  readonly endsSequence: boolean
  /** The key selects the next line, which users often do several times in a row. */
  readonly isStep: boolean
}

type HandEvent =
  | HandKey
  | {
      readonly type: "press"
      /** A "cell" looks like a text field. A "popup" leaves the caret where it is. */
      readonly on: "text" | "cell" | "popup" | "control"
      readonly pressed: Hand["pressed"]
    }
  | (Omit<BeforePopup, "under"> & {
      readonly type: "popup"
      /** What had the focus before. */
      readonly from: "nothing" | "menu" | "dialog" | "page"
    })
  | { readonly type: "popupGone"; readonly before: BeforePopup | null }
  /** Enter in an empty field that makes one thing after another: nothing more is to be added. */
  | { readonly type: "nothingMore" }
  | { readonly type: "at"; readonly at: Hand["at"] }
  | { readonly type: "escape"; readonly line: string }
  /** A screen without a text has opened, or Tab leads from control to control. */
  | { readonly type: "screen" }
  | { readonly type: "caretComing"; readonly place?: KeptPlace }
  /** A text field got the focus. */
  | { readonly type: "field"; readonly field: Hand["field"]; readonly isInDialog: boolean }

/** Keys that follow each other faster than this are a word, and not two commands. */
export const wordPace = 250

export const isTextKey = (key: string): boolean => key.length === 1 || key === "Dead"

const isLetter = (key: string): boolean => isTextKey(key) && key !== " "

/** Keys that belong to a word when they follow its letters. */
const goesWithWords = ({ key, on }: HandKey): boolean =>
  [" ", "Backspace", "Delete"].includes(key) || (key === "Enter" && on === "control")

/** Whether the key follows another letter at the pace of a word. The same key again is a repeated command. */
const isInWord = ({ last }: Hand, { key, time, endsSequence }: HandKey): boolean => {
  if (!last || endsSequence || time - last.time >= wordPace) return false
  return last.isStray || (isLetter(last.key) && last.key !== key)
}

/**
 * The letters on selected lines that this key follows at the pace of a word. A word
 * never begins with two steps.
 */
const lettersBefore = ({ onLines }: Hand, { time, isStep }: HandKey): readonly HandKey[] => {
  const isQuick = time - (onLines.at(-1)?.time ?? Number.NEGATIVE_INFINITY) < wordPace
  const areSteps = onLines.length > 1 && onLines.every(letter => letter.isStep)
  return isQuick && (isStep || !areSteps) ? onLines : []
}

/**
 * The letters that were typed over selected lines, once this key shows that they are a word. They may
 * include a command that has led into a text.
 */
export const wordOverLines = (hand: Hand, event: HandKey): string => {
  const { key, on, isCombination, endsSequence, isStep } = event
  const letters = lettersBefore(hand, event)
  const [first] = letters
  if (!first || isCombination || !isTextKey(key) || (endsSequence && letters.length === 1))
    return ""
  const isRow = letters.every(letter => letter.key === key) || (first.isStep && isStep)
  return isRow && on !== "text" ? "" : letters.map(letter => letter.key).join("")
}

/** Whether the key belongs to words that are not going into any text. It must do nothing then. */
export const isStray = (hand: Hand, event: HandKey): boolean => {
  const { key, on } = event
  const isWord = isLetter(key) || goesWithWords(event)
  if (!isWord || event.isCombination || on === "text" || on === "own") return false
  if (on === "lines" && (hand.does === "choosing" || hand.does === "free")) return false
  if (on !== "lines" && (hand.does === "done" || hand.does === "free")) return isInWord(hand, event)
  if (on === "lines" && hand.place) return true
  // A blank on selected lines counts too, since it would scroll the page.
  const isWriting = on === "lines" ? isTextKey(key) : isLetter(key)
  return isWriting || Boolean(hand.last?.isStray)
}

const beforePopup = (
  { pressed, popups }: Hand,
  { from, element, findNext, caret, address }: Extract<HandEvent, { type: "popup" }>,
): BeforePopup => {
  const top = popups.at(-1)
  // The new popup replaces the top one, which is just closing: a menu whose entry opens a dialog, or a
  // popup that the user has closed. The focus later returns to where the old popup would have put it.
  if (top && (from === "nothing" || from === "menu")) return { ...top }
  // The button was pressed in the middle of writing, so the caret gets the
  // focus back, and not the button.
  const isPressed = from === "nothing" || element === pressed?.button
  if (isPressed && pressed?.caret?.editing) {
    return { element: null, findNext: () => [], caret: pressed.caret, address, under: null }
  }
  return { element, findNext, caret, address, under: (from === "dialog" && top) || null }
}

const afterPress = { text: "choosing", cell: "writing", popup: "free", control: "free" } as const

export const handAfter = (hand: Hand, event: HandEvent): Hand => {
  switch (event.type) {
    case "press": {
      const { on, pressed } = event
      if (on === "popup" && hand.does !== "free") return { ...hand, last: null, pressed }
      return { ...hand, ...calm, does: afterPress[on], pressed }
    }
    case "popup":
      // While the page itself has the focus no other popup is open, even if
      // one hasn't reported its end.
      return {
        ...hand,
        popups: [...(event.from === "page" ? [] : hand.popups), beforePopup(hand, event)],
      }
    case "popupGone": {
      const does = hand.isInDialog && hand.does === "writing" ? "done" : hand.does
      return { ...hand, does, popups: hand.popups.filter(before => before !== event.before) }
    }
    case "nothingMore":
      return { ...hand, does: "done" }
    case "at":
      return { ...hand, at: event.at }
    case "escape":
      return { ...hand, escapedLine: event.line }
    case "screen":
      return { ...hand, does: "free" }
    case "caretComing":
      return { ...hand, does: "writing", isInDialog: false, place: event.place ?? null }
    case "field":
      return { ...hand, isInDialog: event.isInDialog, field: event.field }
    case "key": {
      const { key, time, on, isCombination } = event
      if (key === "Escape") return { ...hand, ...calm }
      // Enter keeps the place, since it leads back there as a letter does.
      const place = key === "Enter" && on === "lines" ? hand.place : null
      const now = { ...hand, last: null, onLines: [], pressed: null, place }
      // Tab only passes through fields. In an outline it indents the line in which the user writes
      // anyway.
      if (on === "text" && key === "Tab") return now
      if (on === "text") return { ...now, does: isCombination ? "choosing" : "writing" }
      if (isCombination) return now
      const onLines = on === "lines" && isLetter(key) ? [...lettersBefore(hand, event), event] : []
      const does = hand.does === "done" && on !== "lines" ? "free" : hand.does
      return { ...now, does, onLines, last: { key, time, isStray: isStray(hand, event) } }
    }
  }
}

let hand = freeHand

export const currentHand = (): Hand => hand

/** The caret, or where it was until a popup or a pressed button took the focus. */
export const caretOfHand = (): CaretSnapshot | null =>
  keepCaret() ?? hand.popups.at(-1)?.caret ?? hand.pressed?.caret ?? null

export const tellHand = (event: HandEvent): void => {
  hand = handAfter(hand, event)
}
