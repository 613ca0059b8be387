/** Scripts without blanks between words, where a word may begin at any character. */
const unspaced = ["Han", "Hiragana", "Katakana", "Hangul", "Thai", "Lao", "Khmer", "Myanmar"]

const pattern = new RegExp(
  `^(?!${unspaced.map(script => `\\p{Script=${script}}`).join("|")})[\\p{L}\\p{N}]`,
  "u",
)

/** Whether the text begins with a letter or digit whose neighbours belong to the same word. */
export const beginsSpaced = (text: string): boolean => pattern.test(text)
