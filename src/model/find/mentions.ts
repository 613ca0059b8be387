/** Finds the names of notes in texts. The server lists such places, and the device makes links of them. */
import { searchKey } from "../titles/titleKeys.ts"
import { findInText, type TextSpan } from "./findMatches.ts"
import { isWithinWord } from "./wordBounds.ts"

/** Finds the first place where a text names a note. */
export type FindMention = (text: string, name: string) => TextSpan | null

/**
 * A name within a longer word is no mention, nor is one within the longer name of another note: "王小明"
 * doesn't mean "小明".
 */
export const mentionFinder = (longerNames: readonly string[]): FindMention => {
  const longer = longerNames.map(name => ({ name, key: searchKey(name) }))
  return (text, name) => {
    let taken: readonly TextSpan[] | undefined
    for (const [from, to] of findInText(text, name, false)) {
      if (isWithinWord(text, from) || isWithinWord(text, to)) continue
      if (!taken) {
        const key = searchKey(text)
        taken = longer
          .filter(other => other.name.length > name.length && key.includes(other.key))
          .flatMap(other => [...findInText(text, other.name, false)])
      }
      if (!taken.some(([start, end]) => start <= from && to <= end)) return [from, to]
    }
    return null
  }
}
