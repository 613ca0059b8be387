/**
 * Letters that follow each other within 400 ms are one word, and a letter alone is a command. Over selected lines
 * the word takes their place, with its signs and digits; where no text is, it runs no commands.
 */

export interface Letters {
  /**
   * Whether the user was writing before. Lines that are selected now were not chosen by the user, so that
   * letters go into a line there; elsewhere the first letter waits until it is clear that no word follows.
   */
  readonly isWriting: boolean
  /** The last keys outside of a text, each within the pace of a word. */
  readonly run: readonly PressedKey[]
}

export const noLetters: Letters = { isWriting: false, run: [] }

export interface PressedKey {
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
  /** What a command for selected lines does, if it does no more than that. */
  readonly does?: "steps" | "changesLines" | undefined
}

/** In milliseconds. */
export const wordPace = 400

export const isTextKey = (key: string): boolean => key.length === 1 || key === "Dead"

/** The keys that one of this time follows at the pace of a word. */
export const keysBefore = ({ run }: Letters, time: number): readonly PressedKey[] =>
  time - (run.at(-1)?.time ?? Number.NEGATIVE_INFINITY) < wordPace ? run : []

/** The second key of a command goes with the first one. */
const countsAsLetter = ({ key, on, endsSequence }: PressedKey): boolean =>
  !endsSequence && (on === "lines" || /\p{L}/u.test(key))

/**
 * One may press the same letter again, commands of two keys, or steps through the lines with another command
 * between and behind them.
 */
const areCommands = (keys: readonly PressedKey[]): boolean => {
  const letters = keys.filter(countsAsLetter)
  const others = letters.filter(({ does }) => does !== "steps")
  const steps = letters.length - others.length
  if (others.some(({ key }) => key !== others[0]!.key)) return false
  return steps !== 1 || others.every(({ does }) => does === "changesLines")
}

/** Whether the key belongs to a word for which no caret stands anywhere. It must run no command then. */
export const isInWord = (letters: Letters, pressed: PressedKey): boolean => {
  const { key, on, isCombination } = pressed
  if (isCombination || on === "text" || on === "own") return false
  if (on === "lines" && letters.isWriting) return isTextKey(key)
  const before = keysBefore(letters, pressed.time)
  return isTextKey(key) && before.length > 0 && !areCommands([...before, pressed])
}

export const lettersAfter = (letters: Letters, pressed: PressedKey): Letters => {
  const { key, time, on, isCombination } = pressed
  if (key === "Escape") return noLetters
  const { isWriting } = letters
  // Tab only passes through fields. A combination may select lines, on which letters are commands.
  if (on === "text") return { ...noLetters, isWriting: key !== "Tab" && !isCombination }
  if (isCombination) return { ...noLetters, isWriting }
  return {
    isWriting: isWriting && (on === "lines" || on === "own"),
    run: key.length === 1 ? [...keysBefore(letters, time), pressed] : [],
  }
}
