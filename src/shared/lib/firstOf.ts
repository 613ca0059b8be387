/**
 * The first items in order, without sorting all: with ten thousand names that would
 * take too long for a key press.
 */
export const firstOf = <T>(
  items: Iterable<T>,
  limit: number,
  compare: (a: T, b: T) => number,
): T[] => {
  const first: T[] = []
  for (const item of items) {
    if (first.length >= limit && !(limit > 0 && compare(item, first.at(-1)!) < 0)) continue
    let [low, high] = [0, first.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (compare(item, first[middle]!) < 0) high = middle
      else low = middle + 1
    }
    first.splice(low, 0, item)
    if (first.length > limit) first.pop()
  }
  return first
}
