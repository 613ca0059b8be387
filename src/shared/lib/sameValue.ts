import { isRecord } from "./isRecord.ts"
import type { PersistentMap } from "./persistentMap.ts"

const membersOf = (record: Readonly<Record<string, unknown>>): string[] =>
  Object.keys(record).filter(name => record[name] !== undefined)

/** Whether two pieces of data are equal. The order of members and undefined ones don't count. */
export const sameValue = (a: unknown, b: unknown): boolean => {
  if (Object.is(a, b)) return true
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameValue(item, b[index]))
  }
  if (!isRecord(a) || !isRecord(b)) return false
  const names = membersOf(a)
  return (
    names.length === membersOf(b).length &&
    names.every(name => Object.hasOwn(b, name) && sameValue(a[name], b[name]))
  )
}

const keyOfItem = (item: unknown): string | null => {
  if (typeof item === "string") return item
  return isRecord(item) && typeof item.id === "string" ? item.id : null
}

type Items = ReadonlyMap<string, unknown>

/** The list's items by id or text. Null if some of them can't be told apart. */
const itemsOf = (list: unknown): Items | null => {
  if (list === undefined || list === null) return new Map()
  if (!Array.isArray(list)) return null
  const items = new Map<string, unknown>()
  for (const item of list) {
    const key = keyOfItem(item)
    if (key === null || items.has(key)) return null
    items.set(key, item)
  }
  return items
}

/** Whose value holds where both have changed the same entry. */
type Winner = "now" | "next"

/**
 * The items in the order of `next`, with those that `now` has added at the end, and without
 * those that it has removed.
 */
const mergeItems = (then: Items, now: Items, next: Items, winner: Winner): unknown[] => {
  const merged: unknown[] = []
  for (const [key, item] of next) {
    const isRemoved = then.has(key) && !now.has(key)
    if (isRemoved && (winner === "now" || sameValue(then.get(key), item))) continue
    merged.push(mergeValue(then.get(key), now.get(key), item, winner))
  }
  for (const [key, item] of now) {
    if (!next.has(key) && !(then.has(key) && sameValue(then.get(key), item))) merged.push(item)
  }
  return merged
}

/**
 * Merges two changes of one value: `then` is the old value, `now` the stored one, and `next` the one to
 * be stored; undefined means none. Records and lists of ids are merged entry by entry, and where both
 * changed the same entry, `winner` says whose value holds.
 */
export const mergeValue = (
  then: unknown,
  now: unknown,
  next: unknown,
  winner: Winner = "next",
): unknown => {
  if (sameValue(now, then) || sameValue(now, next)) return next
  // One side has removed the value and the other has changed it: the change wins.
  if (sameValue(next, then) || next === undefined) return now
  if (isRecord(now) && isRecord(next)) {
    const old = isRecord(then) ? then : {}
    const keys = new Set([...Object.keys(now), ...Object.keys(next)])
    return Object.fromEntries(
      [...keys]
        .map(key => [key, mergeValue(old[key], now[key], next[key], winner)] as const)
        .filter(([, value]) => value !== undefined),
    )
  }
  if (Array.isArray(now) && Array.isArray(next)) {
    const lists = [itemsOf(then), itemsOf(now), itemsOf(next)] as const
    if (lists[0] && lists[1] && lists[2]) {
      return mergeItems(lists[0], lists[1], lists[2], winner)
    }
  }
  return winner === "next" ? next : now
}

/**
 * The new entries, but with the old values where both are equal, so that comparing by identity shows
 * what has changed. Returns the old map if nothing has.
 */
export const keepEqualEntries = <V>(
  old: PersistentMap<V>,
  next: ReadonlyMap<string, V>,
  isEqual: (old: V, next: V) => boolean,
): PersistentMap<V> => {
  const kept = old.edit()
  for (const key of old.keys()) if (!next.has(key)) kept.delete(key)
  for (const [key, value] of next) {
    const known = old.get(key)
    if (known === undefined || !isEqual(known, value)) kept.set(key, value)
  }
  return kept.finish()
}
