/** A run of rows in one list. They are drawn and removed together. */
export interface Stretch {
  /** Stays the same when rows are added or removed, so that the others keep their elements. */
  readonly key: number
  readonly ids: readonly string[]
}

/** The usual number of rows, which fill about a third of a window. */
const usualLength = 16
const longest = 2 * usualLength

let lastKey = 0

/** Divides the rows evenly. The first stretch keeps the key of the old one. */
const split = (ids: readonly string[], oldKey: number | undefined): Stretch[] => {
  if (!ids.length) return []
  const count = ids.length > longest ? Math.ceil(ids.length / usualLength) : 1
  return Array.from({ length: count }, (_, index) => ({
    key: (index === 0 ? oldKey : undefined) ?? ++lastKey,
    ids: ids.slice(
      Math.round((index * ids.length) / count),
      Math.round(((index + 1) * ids.length) / count),
    ),
  }))
}

const stretchesOfList = new WeakMap<readonly string[], readonly Stretch[]>()

/**
 * Divides a list into stretches. Where rows haven't changed, the stretches of the earlier list are
 * used again, and the same list always has the same stretches.
 */
export const stretchesOf = (
  ids: readonly string[],
  before: readonly Stretch[] = [],
): readonly Stretch[] => {
  const known = stretchesOfList.get(ids)
  if (known) return known
  const standsAt = (stretch: Stretch, at: number) =>
    stretch.ids.every((id, index) => id === ids[at + index])
  let [head, start] = [0, 0]
  while (head < before.length && standsAt(before[head]!, start)) start += before[head++]!.ids.length
  let [tail, end] = [before.length, ids.length]
  while (tail > head) {
    const at = end - before[tail - 1]!.ids.length
    if (at < start || !standsAt(before[tail - 1]!, at)) break
    end = at
    tail--
  }
  // New rows between two stretches are added to one of these, or each of them would become a
  // stretch of its own.
  if (head === tail && start < end && before.length) {
    if (head) start -= before[--head]!.ids.length
    else end += before[tail++]!.ids.length
  }
  const stretches = [
    ...before.slice(0, head),
    ...split(ids.slice(start, end), before[head]?.key),
    ...before.slice(tail),
  ]
  stretchesOfList.set(ids, stretches)
  return stretches
}
