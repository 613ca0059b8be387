const keycaps = /[#*0-9]\uFE0F?\u20E3/gu

const eastAsian =
  "(?=\\p{L})[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}]"
const latinOrDigit = "(?:(?=\\p{L})\\p{Script=Latin}|\\p{Nd})"
const run = `${latinOrDigit}(?:${latinOrDigit}|\\p{M})*`
const words = new RegExp(`${eastAsian}|${run}(?:['’-]${run}|(?<=\\p{Nd})\\.\\p{Nd}+)*`, "gu")

/** East Asian letters count one each; "don't", "well-known" and "3.14" are one word each. */
export const countTextWords = (text: string): number =>
  text.replace(keycaps, "").match(words)?.length ?? 0
