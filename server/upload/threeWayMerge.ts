import { isRecord } from "#shared/lib/isRecord.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

/**
 * Merging what two sides made of one value. `then` is what both started from, `now` what stands on
 * the server, `next` what the device wants. Undefined means that there is no value.
 */

const keyOfItem = (item: unknown): string | null => {
  if (typeof item === "string") return item
  return isRecord(item) && typeof item.id === "string" ? item.id : null
}

type Items = ReadonlyMap<string, unknown>

/** The items by id or text; null for a list whose items can't be told apart. */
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

/** In the device's order, with what the others added at the end and without what they removed. */
const mergeItems = (then: Items, now: Items, next: Items): unknown[] => {
  const merged: unknown[] = []
  for (const [key, item] of next) {
    if (then.has(key) && !now.has(key) && sameValue(then.get(key), item)) continue
    merged.push(mergeValue(then.get(key), now.get(key), item))
  }
  for (const [key, item] of now) {
    if (!next.has(key) && !(then.has(key) && sameValue(then.get(key), item))) merged.push(item)
  }
  return merged
}

/**
 * Lists of ids and records are merged item by item and key by key; where both sides changed the same
 * thing, the device's value holds.
 */
export const mergeValue = (then: unknown, now: unknown, next: unknown): unknown => {
  if (sameValue(now, then) || sameValue(now, next)) return next
  if (sameValue(next, then)) return now
  if (isRecord(now) && isRecord(next)) {
    const old = isRecord(then) ? then : {}
    const keys = new Set([...Object.keys(now), ...Object.keys(next)])
    return Object.fromEntries(
      [...keys]
        .map(key => [key, mergeValue(old[key], now[key], next[key])] as const)
        .filter(([, value]) => value !== undefined),
    )
  }
  if (Array.isArray(now) && Array.isArray(next)) {
    const lists = [itemsOf(then), itemsOf(now), itemsOf(next)] as const
    if (lists[0] && lists[1] && lists[2]) return mergeItems(lists[0], lists[1], lists[2])
  }
  return next
}

/** Properties that are sets: what two devices add is added by both. */
const setProperties: ReadonlySet<string> = new Set(["aliases", "tags", "iteration"])

type Properties = Readonly<Record<string, unknown>>

export interface MergedProperties {
  readonly merged: Properties
  /** The device's values of properties that both sides changed; the server's stand in `merged`. */
  readonly clashes: Properties
}

/** Other properties are whole values: half of one date and half of another make no date. */
export const mergeProperties = (
  then: Properties,
  now: Properties,
  next: Properties,
  isEditedElsewhere: () => boolean,
): MergedProperties => {
  const merged: Record<string, unknown> = { ...now }
  const clashes: Record<string, unknown> = {}
  for (const key of new Set([...Object.keys(then), ...Object.keys(next)])) {
    const [old, present, wanted] = [then[key], now[key], next[key]]
    if (sameValue(old, wanted) || sameValue(present, wanted)) continue
    if (!sameValue(present, old) && isEditedElsewhere()) {
      if (setProperties.has(key)) merged[key] = mergeValue(old, present, wanted)
      else if (wanted !== undefined) clashes[key] = wanted
    } else if (wanted === undefined) delete merged[key]
    else merged[key] = wanted
  }
  return { merged, clashes }
}

/**
 * Two records as JSON text, when both sides changed different members of them: the width of a table's
 * column here, a cell there. Null when they can't both be had.
 */
export const mergeMembers = (then: unknown, now: unknown, next: unknown): string | null => {
  const records = [then, now, next].map(text => {
    const value: unknown = typeof text === "string" ? JSON.parse(text) : null
    return isRecord(value) ? value : null
  })
  const [old, present, wanted] = records
  if (!old || !present || !wanted) return null
  const { merged, clashes } = mergeProperties(old, present, wanted, () => true)
  return Object.keys(clashes).length > 0 ? null : JSON.stringify(merged)
}
