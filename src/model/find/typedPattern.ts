/**
 * Finds a typed text in texts that stay as they are, so that every offset holds. People type straight
 * quotation marks and plain blanks for whatever the text has there, and often no accents.
 */
import { accents, plainKey, straightQuotes } from "../titles/titleKeys.ts"

/** Escapes a text, so that a regular expression finds exactly that. */
export const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")

const signs: Readonly<Record<string, string>> = {
  "'": "['\u2018-\u201a\u02bc]",
  '"': '["\u201c-\u201e]',
  " ": "[^\\S\\n]",
}

/** Latin, Greek, Cyrillic, Hebrew, Arabic and full-width letters. */
const ranges = [
  [0xc0, 0x6ff],
  [0x1e00, 0x1fff],
  [0xff01, 0xff5e],
] as const

let known: ReadonlyMap<string, string> | undefined

/** All letters for which people type another one, or two, by what they type. */
const lettersTypedAs = (): ReadonlyMap<string, string> => {
  if (known) return known
  const letters = new Map<string, string>()
  for (const [first, last] of ranges) {
    for (let code = first; code <= last; code++) {
      const letter = String.fromCharCode(code)
      const typed = plainKey(letter)
      if (typed && typed !== letter.toLowerCase()) {
        letters.set(typed, (letters.get(typed) ?? "") + letter)
      }
    }
  }
  known = letters
  return letters
}

/** "ss" may stand for "ß", and "é" may be written as two characters. */
const typedUnits = /ss|ae|oe|th|./gisu

const looseLetter = (letter: string): string => {
  const others = lettersTypedAs().get(letter.toLowerCase()) ?? ""
  if ([...letter].length === 2) {
    return `(?:${[...letter].map(looseLetter).join("")}|[${others}])`
  }
  const parts = letter.normalize("NFD")
  if (parts !== letter) return `(?:${letter}|${parts})`
  const own = escapePattern(letter)
  return /[\p{L}\p{N}]/u.test(letter) || others
    ? `[${own.replace("-", "\\-")}${others}]${accents.source}*`
    : own
}

/**
 * The pattern of a typed text. With `isLoose` it also finds letters with accents for those typed without.
 * A typed accent always counts.
 */
export const typedPattern = (query: string, isLoose: boolean): string =>
  straightQuotes(query.normalize("NFC"))
    .replace(/[^\S\n]/g, " ")
    .replace(typedUnits, unit => {
      const sign = signs[unit]
      if (sign) return sign
      return isLoose ? looseLetter(unit) : [...unit].map(escapePattern).join("")
    })
