/** Finds the names of notes in texts. The server lists such places, and the device makes links of them. */
import { searchKey } from "../titles/titleKeys.ts"
import { type KeyOf, placesIn, type TextSpan } from "./searchTerms.ts"
import { isWithinWord } from "./wordBounds.ts"

/** Finds the first place where a text names a note. */
export type FindMention = (text: string, name: string) => TextSpan | null

/** The same in steps, since a text can be as long as a book, and have the name everywhere. */
type SearchMention = (text: string, name: string) => Generator<void, TextSpan | null, void>

const keyOf: KeyOf = text => searchKey(text).replace(/[^\S\n]/g, " ")

const date = /\d{1,4}([-./])\d{1,2}\1\d{1,4}/g
const longestDate = 10

/** "31.12.2017" means a day and not the year, nor does "2017-12-31" mean the month. */
const isWithinDate = (text: string, from: number, to: number): boolean => {
  if (!/[-./]/.test(text.charAt(from - 1) + text.charAt(to))) return false
  const start = Math.max(0, from - longestDate)
  return [...text.slice(start, to + longestDate).matchAll(date)].some(({ 0: found, index }) => {
    const at = start + index
    return at <= from && at + found.length >= to && found.length > to - from
  })
}

/** Tells whether a name covers a place. The places have to be asked for from left to right. */
const coverBy = (places: Iterable<TextSpan>) => {
  const rest = places[Symbol.iterator]()
  let next = rest.next()
  return (from: number, to: number): boolean => {
    while (!next.done && next.value[1] < to) next = rest.next()
    return !next.done && next.value[0] <= from
  }
}

/**
 * A name within a longer word or a date is no mention, nor is one within the longer name of another note:
 * "王小明" doesn't mean "小明".
 */
export const mentionSearch = (longerNames: readonly string[]): SearchMention => {
  let last: { readonly text: string; readonly places: ReturnType<typeof placesIn> } | undefined
  return function* (text, name) {
    if (last?.text !== text) last = { text, places: placesIn(text, keyOf) }
    const { places } = last
    let covers: readonly ReturnType<typeof coverBy>[] | undefined
    for (const [from, to] of places(name)) {
      yield
      if (isWithinWord(text, from) || isWithinWord(text, to)) continue
      if (isWithinDate(text, from, to)) continue
      covers ??= longerNames
        .filter(other => other.length > name.length)
        .map(other => coverBy(places(other)))
      let isCovered = false
      for (const isCovering of covers) {
        yield
        isCovered ||= isCovering(from, to)
      }
      if (!isCovered) return [from, to]
    }
    return null
  }
}

export const mentionFinder = (longerNames: readonly string[]): FindMention => {
  const search = mentionSearch(longerNames)
  return (text, name) => {
    const steps = search(text, name)
    let step = steps.next()
    while (!step.done) step = steps.next()
    return step.value
  }
}
