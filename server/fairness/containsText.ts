/** The part of a text that is searched for first. Few texts have it without all that follows. */
const firstLetters = 50

/** For each letter, how many letters before the next one also begin the text. */
const beginnings = (text: string): Int32Array => {
  const lengths = new Int32Array(text.length)
  for (let at = 1, length = 0; at < text.length; at++) {
    while (length > 0 && text[at] !== text[length]) length = lengths[length - 1]!
    if (text[at] === text[length]) length++
    lengths[at] = length
  }
  return lengths
}

/**
 * Whether a text has another one in it. `includes` takes seconds for two long texts that repeat a letter, and others
 * wait meanwhile.
 */
export const containsText = (text: string, wanted: string): boolean => {
  const start = text.indexOf(wanted.slice(0, firstLetters))
  if (start < 0 || wanted.length <= firstLetters) return start >= 0
  if (text.startsWith(wanted, start)) return true
  const lengths = beginnings(wanted)
  for (let at = start, length = 0; at < text.length; at++) {
    while (length > 0 && text[at] !== wanted[length]) length = lengths[length - 1]!
    if (text[at] === wanted[length]) length++
    if (length === wanted.length) return true
  }
  return false
}
