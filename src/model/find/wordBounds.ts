/** Where words begin and end. Chinese and some other scripts have no blanks between them. */

/** Scripts without blanks between words. A word can begin at any character there. */
const unspaced = ["Han", "Hiragana", "Katakana", "Hangul", "Thai", "Lao", "Khmer", "Myanmar"]

const pattern = new RegExp(
  `^(?!${unspaced.map(script => `\\p{Script=${script}}`).join("|")})[\\p{L}\\p{N}]`,
  "u",
)

/** Whether the text begins with a letter or digit of a script that has blanks between words. */
export const beginsSpaced = (text: string): boolean => pattern.test(text)

/** Most texts are asked about at each letter, so those of English are told apart quickly. */
const isSpacedAt = (text: string, at: number): boolean => {
  const code = text.charCodeAt(at)
  if (code >= 128) return beginsSpaced(text.slice(at, at + 2))
  const small = code | 32
  return (small >= 97 && small <= 122) || (code >= 48 && code <= 57)
}

export const isWithinWord = (text: string, at: number): boolean =>
  at > 0 && at < text.length && isSpacedAt(text, at - 1) && isSpacedAt(text, at)

/** Whether one of the text's words begins with `word`, or is that word if `isWhole`. */
export const hasWord = (text: string, word: string, isWhole: boolean): boolean => {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    const isWithin = isWithinWord(text, at)
    if (!isWithin && !(isWhole && isWithinWord(text, at + word.length))) return true
    // No other place in this word begins one. A text can have the letters in all of its words.
    if (isWithin) while (at + 1 < text.length && isSpacedAt(text, at + 1)) at++
  }
  return false
}
