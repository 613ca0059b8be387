/** Tells words from commands where no text has the focus. `wordOrCommand.ts` says what becomes of them. */

export interface PressedKey {
  /** Empty if the letter comes later by itself, as behind the dead key of an "ô" or from an input method. */
  readonly key: string
  /** In milliseconds. */
  readonly time: number
  /** The key completes a command of two keys. */
  readonly endsSequence: boolean
  /** What a command for selected lines does, if it does no more than that. */
  readonly does?: "steps" | "changesLines" | undefined
}

/** In milliseconds. */
export const wordPace = 400

/**
 * Whether these keys are a word, and no commands. One may press the same key again, commands of two keys, or steps
 * through the lines with another command between and behind them.
 */
export const isWord = (keys: readonly PressedKey[]): boolean => {
  const letters = keys.filter(({ endsSequence }) => !endsSequence)
  const others = letters.filter(({ does }) => does !== "steps")
  if (others.some(({ key }) => key !== others[0]!.key)) return true
  const isOneStep = letters.length - others.length === 1
  return isOneStep && others.some(({ does }) => does !== "changesLines")
}
