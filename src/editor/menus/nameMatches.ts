/** What the lists of notes and of tags have in common: every key ranks all names there are. */
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { aliasesOf, nameKeysOf } from "#model/titles/objectNames.ts"

export interface NameMatch {
  /** The key of the name that holds the text. */
  readonly key: string
  /** That name, when it isn't the title. */
  readonly alias?: string
}

/** The text is given by its `titleKey`. */
export const matchName = (object: ObjectRecord, text: string): NameMatch | null => {
  const { title, aliases } = nameKeysOf(object)
  if (title.includes(text)) return { key: title }
  const at = aliases.findIndex(alias => alias.includes(text))
  return at < 0 ? null : { key: aliases[at]!, alias: aliasesOf(object)[at]! }
}

export const isNamed = (object: ObjectRecord, key: string): boolean => {
  const { title, aliases } = nameKeysOf(object)
  return title === key || aliases.includes(key)
}

/** Criteria as numbers, the weightiest first; less is better. */
export type Order = readonly number[]

export const compareOrders = (a: Order, b: Order): number => {
  for (const [index, value] of a.entries()) {
    const difference = value - b[index]!
    if (difference) return difference
  }
  return 0
}

/** The first ones in order, without sorting all the others. */
export const firstOf = <T>(
  items: Iterable<T>,
  compare: (a: T, b: T) => number,
  limit: number,
): T[] => {
  const first: T[] = []
  for (const item of items) {
    let at = first.length
    while (at > 0 && compare(item, first[at - 1]!) < 0) at--
    if (at === limit) continue
    first.splice(at, 0, item)
    if (first.length > limit) first.pop()
  }
  return first
}
