/** The part in which two texts or lists differ, between their equal beginning and their equal end. */
export const changedStretch = <List extends string | readonly string[]>(
  before: List,
  after: List,
) => {
  const shorter = Math.min(before.length, after.length)
  let at = 0
  while (at < shorter && before[at] === after[at]) at++
  if (at === before.length && at === after.length) return null
  let end = 0
  while (end < shorter - at && before[before.length - 1 - end] === after[after.length - 1 - end]) {
    end++
  }
  return {
    at,
    removed: before.slice(at, before.length - end) as List,
    inserted: after.slice(at, after.length - end) as List,
  }
}
