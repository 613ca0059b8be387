/**
 * Where the next letter goes when no text has the focus. Single keys are commands only for a hand that has
 * left the writing on purpose: by Escape, by a button, or for a screen without a text. Any other means words,
 * which must not change the theme or delete a line; and so does one that gives letter after letter. Who opens
 * a dialog or a menu in the middle of writing goes on there when it closes.
 */
import { captureCaret } from "./outlineHooks.ts"
import type { CaretSnapshot, EditingState } from "./outlineState.ts"
import { outlineStore } from "./outlineStore.ts"

/** What was there before a popup came. */
export interface BeforePopup {
  /** What had the focus; null for who was writing, or at nothing. */
  readonly element: Element | null
  /** For when a choice has taken the place of the button that asked for it. */
  readonly findNext: () => readonly HTMLElement[]
  /** The text gives up the editor as soon as the popup has the focus. */
  readonly caret: CaretSnapshot | null
  readonly address: string
  /** Of the dialog that gave way to this one. */
  readonly under: BeforePopup | null
}

export interface Hand {
  readonly does:
    | "writing"
    /** In a text, but what it did last may have selected lines, whose keys are commands. */
    | "choosing"
    | "free"
  /**
   * The key that opened the dialog which was written in. It opens the next one as well, as for task after
   * task, though the hand is still writing.
   */
  readonly opener: string
  /** The last key that no text has taken. */
  readonly last: { readonly key: string; readonly time: number; readonly isStray: boolean } | null
  /** The letters that selected lines got one right behind the other: commands, unless they are a word. */
  readonly onLines: readonly HandKey[]
  /** The button that was pressed last, which has taken the focus before its popup comes, and who had it. */
  readonly pressed: { readonly button: Element; readonly caret: CaretSnapshot | null } | null
  /** For each popup until it has given the focus back, the one on top last. */
  readonly popups: readonly BeforePopup[]
  /** The field that had the focus last; null for the text of a note, which knows itself when it is written in. */
  readonly field: HTMLElement | null
  /** Where the next words go, while its line is only selected and nobody chose that. */
  readonly place: EditingState | null
  /** The line that Escape has left for nowhere: Enter leads back to it. */
  readonly left: string | null
}

const calm = {
  does: "free",
  opener: "",
  last: null,
  onLines: [],
  pressed: null,
  place: null,
} as const

export const freeHand: Hand = { ...calm, popups: [], field: null, left: null }

export interface HandKey {
  readonly type: "key"
  readonly key: string
  readonly time: number
  /** A menu and the like has "own" keys. On "nothing" Enter leads back into the text. */
  readonly on: "text" | "own" | "lines" | "control" | "nothing"
  readonly isCombination: boolean
  /** It completes a command of two keys. */
  readonly endsSequence: boolean
  /** Its command selects the next line, and is often given in a row. */
  readonly isStep: boolean
}

type HandEvent =
  | HandKey
  | {
      readonly type: "press"
      /**
       * A "cell" looks as if one could write in it. A "popup" leaves the caret where it is, or takes a line
       * that is being written as it is.
       */
      readonly on: "text" | "cell" | "popup" | "control"
      readonly pressed: Hand["pressed"]
    }
  | (Omit<BeforePopup, "under"> & {
      readonly type: "popup"
      /** Where the focus was. */
      readonly from: "nothing" | "menu" | "dialog" | "page"
    })
  | { readonly type: "popupGone"; readonly before: BeforePopup | null }
  | { readonly type: "left"; readonly line: string }
  /** One without a text has come, or Tab leads from control to control. */
  | { readonly type: "screen" }
  | { readonly type: "caretComing"; readonly place?: EditingState }
  /** One in which typed keys are text got the focus. */
  | { readonly type: "field"; readonly field: Hand["field"]; readonly isInDialog: boolean }

/** Nobody gives two commands that fast. */
export const wordPace = 250

export const isText = (key: string): boolean => key.length === 1 || key === "Dead"

const isLetter = (key: string): boolean => isText(key) && key !== " "

/** Behind a word that was held back they belong to it. */
const goesWithWords = ({ key, on }: HandKey): boolean =>
  [" ", "Backspace", "Delete"].includes(key) || (key === "Enter" && on === "control")

/** Right behind another letter, but for the same key again. */
const isInWord = ({ last }: Hand, { key, time, endsSequence }: HandKey): boolean => {
  if (!last || endsSequence || time - last.time >= wordPace) return false
  return last.isStray || (isLetter(last.key) && last.key !== key)
}

/** The letters on selected lines that this one follows at the pace of a word. None begins with two steps. */
const lettersBefore = ({ onLines }: Hand, { time, isStep }: HandKey): readonly HandKey[] => {
  const isQuick = time - (onLines.at(-1)?.time ?? Number.NEGATIVE_INFINITY) < wordPace
  const areSteps = onLines.length > 1 && onLines.every(letter => letter.isStep)
  return isQuick && (isStep || !areSteps) ? onLines : []
}

/**
 * What was typed over selected lines until now, when this key shows that it was a word; else nothing. The
 * first letter may have led into a text.
 */
export const wordOverLines = (hand: Hand, event: HandKey): string => {
  const { key, on, isCombination, endsSequence, isStep } = event
  const letters = lettersBefore(hand, event)
  const [first] = letters
  if (!first || isCombination || !isText(key) || (endsSequence && letters.length === 1)) return ""
  const isRow = letters.every(letter => letter.key === key) || (first.isStep && isStep)
  return isRow && on !== "text" ? "" : letters.map(letter => letter.key).join("")
}

/** Whether the key is part of words that have nowhere to go: then it does nothing. */
export const isStray = (hand: Hand, event: HandKey): boolean => {
  const { key, on } = event
  const isWord = isLetter(key) || goesWithWords(event)
  if (!isWord || event.isCombination || on === "text" || on === "own") return false
  if (on === "lines" && hand.does !== "writing") return false
  if (on !== "lines" && hand.does === "free") return isInWord(hand, event)
  if (on === "lines" && hand.place) return true
  // On a selected line a blank would scroll the page.
  const isWriting = on === "lines" ? isText(key) : isLetter(key)
  return (isWriting && key !== hand.opener) || Boolean(hand.last?.isStray)
}

const beforePopup = (
  { pressed, popups }: Hand,
  { from, element, findNext, caret, address }: Extract<HandEvent, { type: "popup" }>,
): BeforePopup => {
  const top = popups.at(-1)
  // A menu goes when one of its entries opens a dialog, and a quick hand opens the next popup before
  // the last one is quite gone: this one gives back what that has taken.
  if (top && (from === "nothing" || from === "menu")) return { ...top }
  // Whoever pressed the button in the middle of writing goes on there, and not at the button.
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
      // Nothing else has the focus then, whatever has become of it.
      return {
        ...hand,
        popups: [...(event.from === "page" ? [] : hand.popups), beforePopup(hand, event)],
      }
    case "popupGone":
      return { ...hand, popups: hand.popups.filter(before => before !== event.before) }
    case "left":
      return { ...hand, left: event.line }
    case "screen":
      return { ...hand, does: "free" }
    case "caretComing":
      return { ...hand, does: "writing", place: event.place ?? null }
    case "field": {
      const opener = (event.isInDialog && !hand.last?.isStray && hand.last?.key) || ""
      return { ...hand, opener, field: event.field }
    }
    case "key": {
      const { key, time, on, isCombination } = event
      if (key === "Escape") return { ...hand, ...calm }
      // Enter leads back to it as well.
      const place = key === "Enter" && on === "lines" ? hand.place : null
      const now = { ...hand, last: null, onLines: [], pressed: null, place }
      // By Tab one only comes through a field; a line that it indents is being written in anyway.
      if (on === "text" && key === "Tab") return now
      if (on === "text") return { ...now, does: isCombination ? "choosing" : "writing" }
      if (isCombination) return now
      const onLines = on === "lines" && isLetter(key) ? [...lettersBefore(hand, event), event] : []
      return { ...now, onLines, last: { key, time, isStray: isStray(hand, event) } }
    }
  }
}

let hand = freeHand

export const currentHand = (): Hand => hand

/** Where one writes, or did until a popup or a pressed button took the focus. */
export const caretOfHand = (): CaretSnapshot | null =>
  captureCaret(outlineStore.getState()) ?? hand.popups.at(-1)?.caret ?? hand.pressed?.caret ?? null

export const tellHand = (event: HandEvent): void => {
  hand = handAfter(hand, event)
}
