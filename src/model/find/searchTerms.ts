/**
 * A text is found if it has every word that was typed, in any order. Capitals, accents, raised and lowered
 * forms, and signs that nobody sees or has on a keyboard count for nothing: "Trebic" finds "Třebíč", and
 * "H2O" finds "H₂O". All searches ask this file.
 */
import { searchKey, straightQuotes } from "../titles/titleKeys.ts"

// The form in which texts are compared

/**
 * Accents of Latin, Greek, Cyrillic, Hebrew and Arabic letters, and signs that nobody sees, such as soft
 * hyphens. In Japanese and Indian scripts such marks make other letters.
 */
const unread =
  /[\u0300-\u036f\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u0640\u064b-\u065f\u0670\p{Default_Ignorable_Code_Point}]/gu

/** What people type for letters that their keyboard lacks. */
const typedAs: Readonly<Record<string, string>> = {
  ß: "ss",
  æ: "ae",
  œ: "oe",
  ø: "o",
  ł: "l",
  đ: "d",
  ð: "d",
  þ: "th",
  ı: "i",
}

/** Most texts are English or Chinese, and have nothing of all that. */
const isPlain = /^[ -~\u3001-\u3029\u4e00-\u9fff]*$/

/** As `plainKey`, for searches in which upper and lower case count. */
export const casedKey = (text: string): string =>
  isPlain.test(text)
    ? text
    : straightQuotes(text.normalize("NFKD").replace(unread, "").normalize("NFC"))
        .replace(/\s/g, " ")
        .replace(/[\u2010-\u2015\u2212]/g, "-")
        .replace(/\u2044/g, "/")

/** Greek words end in another small letter than they have elsewhere. */
export const lowerCase = (text: string): string => text.toLowerCase().replaceAll("ς", "σ")

export const plainKey = (text: string): string =>
  lowerCase(casedKey(text)).replace(/[ßæœøłđðþı]/g, letter => typedAs[letter]!)

// What was typed

interface SearchTerm {
  /** As `searchKey` has it. */
  readonly text: string
  /** As `plainKey` has it. */
  readonly plain: string
  /** Stands between quotation marks: only whole words are meant. */
  readonly isPhrase: boolean
}

/** A phrase without its second mark is still being typed. */
const pattern = /"([^"]*)("(?=\s|$)|$)|\S+/g

/** A typed "#civil" means the tag, whose name and whose links have no such sign. */
export const withoutTagSign = (text: string): string => text.replace(/^[#＃](?=[\p{L}\p{N}])/u, "")

/** The words and "phrases" that were typed, each once. */
export const searchTerms = (query: string): readonly SearchTerm[] => {
  const terms = new Map<string, SearchTerm>()
  for (const [word, phrase, end] of searchKey(query).matchAll(pattern)) {
    const text = (phrase ?? withoutTagSign(word)).trim().replace(/\s+/g, " ")
    const plain = plainKey(text)
    if (plain) terms.set(text, { text, plain, isPhrase: Boolean(end) })
  }
  return [...terms.values()]
}

/** A function that says whether a text has everything that was typed. */
export const textFinder = (query: string): ((text: string) => boolean) => {
  const holdsTerms = plainTextFinder(query)
  return text => holdsTerms(plainKey(text))
}

/** As `textFinder`, for lists that keep the `plainKey` of each text. */
export const plainTextFinder = (query: string): ((plainText: string) => boolean) => {
  const terms = searchTerms(query)
  return plainText => terms.every(({ plain }) => plainText.includes(plain))
}

/**
 * A function that says how close a text is to what was typed, smaller first: the same text, one that begins
 * with it, one that contains it, and any other. Expects the `plainKey` of the text.
 */
export const plainTextRank = (query: string): ((plainText: string) => number) => {
  const typed = plainKey(query.trim())
  return plainText => {
    const at = plainText.indexOf(typed)
    if (at !== 0) return at > 0 ? 2 : 3
    return plainText === typed ? 0 : 1
  }
}

// Where it stands

/** Makes the form in which a text and what was typed are compared. */
export type KeyOf = (text: string) => string

/** The text from `from` up to, not including, `to`. */
export type TextSpan = readonly [from: number, to: number]

/** Signs that make one letter with the one before them, or none. */
const joined = "\\p{M}\\p{Default_Ignorable_Code_Point}\u0640\u1161-\u11ff\uff9e\uff9f"
const letters = new RegExp(`.[${joined}]*`, "gsu")
const mayChangeLength = new RegExp(`[${joined}\u{10000}-\u{10ffff}]`, "u")

/** For each character of the key, the letter of the text that it comes from. */
const originsOf = (text: string, keyOf: KeyOf): readonly TextSpan[] =>
  Array.from(text.matchAll(letters)).flatMap(({ 0: letter, index }) =>
    Array<TextSpan>(keyOf(letter).length).fill([index, index + letter.length]),
  )

/** Returns a function that finds what was typed in a text that stays as it is. */
export const placesIn = (text: string, keyOf: KeyOf = plainKey) => {
  const key = keyOf(text)
  const isInStep = key.length === text.length && !mayChangeLength.test(text)
  let origins: readonly TextSpan[] | undefined
  return function* (typed: string): Generator<TextSpan> {
    const wanted = keyOf(typed)
    if (!wanted) return
    let end = 0
    for (let at = key.indexOf(wanted); at >= 0; at = key.indexOf(wanted, at + wanted.length)) {
      const last = at + wanted.length - 1
      if (!isInStep) origins ??= originsOf(text, keyOf)
      const from = origins ? origins[at]![0] : at
      // "ﬀ" is one letter, and found once.
      if (from < end) continue
      end = origins ? origins[last]![1] : last + 1
      yield [from, end]
    }
  }
}
