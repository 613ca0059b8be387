/** The part of a text that is searched for. Few texts have it without all that follows. */
const firstLetters = 50

/**
 * Whether a text has another one in it, for those who keep it in a version if not. Only the first place where it can
 * begin counts: `includes` takes seconds for two long texts that repeat a letter, and others wait meanwhile.
 */
export const containsText = (text: string, wanted: string): boolean => {
  const start = text.indexOf(wanted.slice(0, firstLetters))
  return start >= 0 && text.startsWith(wanted, start)
}
