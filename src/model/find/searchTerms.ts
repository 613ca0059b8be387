/**
 * What people type to find something: words in any order, and "phrases" between quotation marks. All
 * lists and the search of the server read it with this file.
 */
import { plainKey, searchKey } from "../titles/titleKeys.ts"

interface SearchTerm {
  readonly text: string
  /** Stands between quotation marks: only whole words are meant. */
  readonly isPhrase: boolean
}

/** A phrase without its second mark is still being typed. */
const pattern = /"([^"]*)("(?=\s|$)|$)|\S+/g

/** A typed "#civil" means the tag, whose name and whose links have no such sign. */
export const withoutTagSign = (text: string): string => text.replace(/^[#＃](?=[\p{L}\p{N}])/u, "")

/** The terms in the form in which texts are searched, each once. */
export const searchTerms = (query: string): readonly SearchTerm[] => {
  const terms = new Map<string, SearchTerm>()
  for (const [word, phrase, end] of searchKey(query).matchAll(pattern)) {
    const text = (phrase ?? withoutTagSign(word)).trim().replace(/\s+/g, " ")
    if (text) terms.set(text, { text, isPhrase: Boolean(end) })
  }
  return [...terms.values()]
}

/** A function that says whether a text contains everything that was typed, whatever its accents. */
export const textFinder = (query: string): ((text: string) => boolean) => {
  const holdsTerms = plainTextFinder(query)
  return text => holdsTerms(plainKey(text))
}

/** As `textFinder`, for lists that keep the `plainKey` of each text. */
export const plainTextFinder = (query: string): ((plainText: string) => boolean) => {
  const terms = searchTerms(query).map(({ text }) => plainKey(text))
  return plainText => terms.every(term => plainText.includes(term))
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
