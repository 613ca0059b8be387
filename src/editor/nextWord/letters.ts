/**
 * Letters that are pressed where no caret stands. One alone is a command, but letters at the pace of a word
 * are a word that has missed its text: they run no commands. Over selected lines they take the place of these.
 */

export interface Letters {
  /**
   * Whether the user was writing before. Lines that are selected now were not chosen by the user, so that
   * letters go into a line there; elsewhere the first letter waits until it is clear that no word follows.
   */
  readonly isWriting: boolean
  /** The last key that didn't go into a text. */
  readonly last: { readonly key: string; readonly time: number; readonly isStray: boolean } | null
  /** Letters that came in quick succession on selected lines: commands, unless they turn out to be a word. */
  readonly onLines: readonly PressedKey[]
}

export const noLetters: Letters = { isWriting: false, last: null, onLines: [] }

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
  /** The key selects the next line, which users often do several times in a row. */
  readonly isStep: boolean
}

/** Keys that follow each other faster than this are a word, and not two commands. */
export const wordPace = 250

export const isTextKey = (key: string): boolean => key.length === 1 || key === "Dead"

const isLetter = (key: string): boolean => isTextKey(key) && key !== " "

/** Keys that belong to a word when they follow its letters. */
const goesWithWords = ({ key, on }: PressedKey): boolean =>
  [" ", "Backspace", "Delete"].includes(key) || (key === "Enter" && on === "control")

/** Whether the key follows another letter at the pace of a word. The same key again is a repeated command. */
const isInWord = ({ last }: Letters, { key, time, endsSequence }: PressedKey): boolean => {
  if (!last || endsSequence || time - last.time >= wordPace) return false
  return last.isStray || (isLetter(last.key) && last.key !== key)
}

/**
 * The letters on selected lines that this key follows at the pace of a word. A word
 * never begins with two steps.
 */
const lettersBefore = (
  { onLines }: Letters,
  { time, isStep }: PressedKey,
): readonly PressedKey[] => {
  const isQuick = time - (onLines.at(-1)?.time ?? Number.NEGATIVE_INFINITY) < wordPace
  const areSteps = onLines.length > 1 && onLines.every(letter => letter.isStep)
  return isQuick && (isStep || !areSteps) ? onLines : []
}

/**
 * The letters that were typed over selected lines, once this key shows that they are a word. They may
 * include a command that has led into a text.
 */
export const wordOverLines = (letters: Letters, pressed: PressedKey): string => {
  const { key, on, isCombination, endsSequence, isStep } = pressed
  const before = lettersBefore(letters, pressed)
  const [first] = before
  if (!first || isCombination || !isTextKey(key) || (endsSequence && before.length === 1)) return ""
  const isRow = before.every(letter => letter.key === key) || (first.isStep && isStep)
  return isRow && on !== "text" ? "" : before.map(letter => letter.key).join("")
}

/** Whether the key belongs to a word for which no caret stands anywhere. It must run no command then. */
export const isStray = (letters: Letters, pressed: PressedKey): boolean => {
  const { key, on, isCombination } = pressed
  if (isCombination || on === "text" || on === "own") return false
  if (on !== "lines") return (isLetter(key) || goesWithWords(pressed)) && isInWord(letters, pressed)
  // A blank counts too, since it would scroll the page. Other keys only go with the letters before.
  const goesOn = goesWithWords(pressed) && Boolean(letters.last?.isStray)
  return letters.isWriting && (isTextKey(key) || goesOn)
}

export const lettersAfter = (letters: Letters, pressed: PressedKey): Letters => {
  const { key, time, on, isCombination } = pressed
  if (key === "Escape") return noLetters
  const { isWriting } = letters
  // Tab only passes through fields. In an outline it indents the line in which the user writes anyway.
  // A combination may select lines, on which letters are commands.
  if (on === "text") return { ...noLetters, isWriting: key === "Tab" ? isWriting : !isCombination }
  if (isCombination) return { ...noLetters, isWriting }
  return {
    isWriting: isWriting && (on === "lines" || on === "own"),
    onLines: on === "lines" && isLetter(key) ? [...lettersBefore(letters, pressed), pressed] : [],
    last: { key, time, isStray: isStray(letters, pressed) },
  }
}
