/**
 * What a key means when no text takes it. Single keys are commands only for a hand that has left the
 * writing on purpose: by Escape, by a button, or for a screen without a text. Any other means words, which
 * must not change the theme or delete a line; and so does one that gives letter after letter.
 */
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
}

export const freeHand: Hand = { does: "free", opener: "", last: null }

export interface HandKey {
  readonly type: "key"
  readonly key: string
  readonly time: number
  /** A menu and the like has "own" keys. On "nothing" Enter leads back into the text. */
  readonly on: "text" | "own" | "lines" | "control" | "nothing"
  readonly isCombination: boolean
  /** It completes a command of two keys. */
  readonly endsSequence: boolean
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
    }
  /** One without a text has come. */
  | { readonly type: "screen" }
  /** A field got the focus. */
  | { readonly type: "field"; readonly isInDialog: boolean }

/** Nobody gives two commands that fast. */
const wordPace = 250

const isLetter = (key: string): boolean => (key.length === 1 && key !== " ") || key === "Dead"

/** Behind a word that was held back they belong to it. */
const goesWithWords = ({ key, on }: HandKey): boolean =>
  [" ", "Backspace", "Delete"].includes(key) || (key === "Enter" && on === "control")

/** Right behind another letter, but for the same key again. */
const isInWord = ({ last }: Hand, { key, time, endsSequence }: HandKey): boolean => {
  if (!last || endsSequence || time - last.time >= wordPace) return false
  return last.isStray || (isLetter(last.key) && last.key !== key)
}

/** Whether the key is part of words that have nowhere to go: then it does nothing. */
export const isStray = (hand: Hand, event: HandKey): boolean => {
  const { key, on } = event
  const isWord = isLetter(key) || goesWithWords(event)
  if (!isWord || event.isCombination || on === "text" || on === "own") return false
  if (on === "lines" && hand.does !== "writing") return false
  if (on !== "lines" && hand.does === "free") return isInWord(hand, event)
  return (isLetter(key) && key !== hand.opener) || Boolean(hand.last?.isStray)
}

const afterPress = { text: "choosing", cell: "writing", popup: "free", control: "free" } as const

export const handAfter = (hand: Hand, event: HandEvent): Hand => {
  switch (event.type) {
    case "press":
      if (event.on === "popup" && hand.does !== "free") return { ...hand, last: null }
      return { ...freeHand, does: afterPress[event.on] }
    case "screen":
      return { ...hand, does: "free" }
    case "field":
      return { ...hand, opener: (event.isInDialog && !hand.last?.isStray && hand.last?.key) || "" }
    case "key": {
      const { key, time, on, isCombination } = event
      if (key === "Escape") return freeHand
      // By Tab one only comes through a field; a line that it indents is being written in anyway.
      if (on === "text" && key === "Tab") return { ...hand, last: null }
      if (on === "text")
        return { ...hand, does: isCombination ? "choosing" : "writing", last: null }
      return { ...hand, last: isCombination ? null : { key, time, isStray: isStray(hand, event) } }
    }
  }
}
