/**
 * Order keys fix the order of siblings in storage: every device sorts a child list by comparing
 * them as plain text. A key is an integer part, whose first letter says how many digits follow,
 * and a fraction that never ends in "0". There is always room for one more between two keys.
 */

/** Blocks with equal keys keep the order that they have. */
export const bySortKey = (
  a: { readonly sortKey: string },
  b: { readonly sortKey: string },
): number => (a.sortKey < b.sortKey ? -1 : a.sortKey > b.sortKey ? 1 : 0)

/** In the order of their character codes, so that keys compare like numbers. */
const digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
/** The first letter of a key. "A" to "Z" begin negative integers, "a" to "z" all others. */
const heads = digits.slice(10)
const smallestInteger = `A${"0".repeat(26)}`

const integerLength = (key: string): number => {
  const head = key.charAt(0)
  return head >= "a" ? head.charCodeAt(0) - 95 : 92 - head.charCodeAt(0)
}

const integerOf = (key: string): string => key.slice(0, integerLength(key))

const fractionOf = (key: string): string => key.slice(integerLength(key))

export const isValidSortKey = (key: string): boolean =>
  /^[A-Za-z][0-9A-Za-z]*$/.test(key) &&
  key.length >= integerLength(key) &&
  !fractionOf(key).endsWith("0") &&
  key !== smallestInteger

/** The next integer up or down; null beyond the last one. */
const stepInteger = (integer: string, step: 1 | -1): string | null => {
  const [full, empty] = step > 0 ? ["z", "0"] : ["0", "z"]
  let at = integer.length - 1
  while (at > 0 && integer.charAt(at) === full) at--
  const carried = empty.repeat(integer.length - 1 - at)
  if (at > 0) {
    const digit = digits.charAt(digits.indexOf(integer.charAt(at)) + step)
    return integer.slice(0, at) + digit + carried
  }
  const head = heads.charAt(heads.indexOf(integer.charAt(0)) + step)
  return head ? head + empty.repeat(integerLength(head) - 1) : null
}

/** A fraction between two others, or above `lower` if there is no upper one. */
const midpoint = (lower: string, upper: string | null): string => {
  if (upper) {
    let same = 0
    while ((lower.charAt(same) || "0") === upper.charAt(same)) same++
    if (same) return upper.slice(0, same) + midpoint(lower.slice(same), upper.slice(same))
  }
  const low = lower ? digits.indexOf(lower.charAt(0)) : 0
  const high = upper ? digits.indexOf(upper.charAt(0)) : digits.length
  if (high - low > 1) return digits.charAt(Math.round((low + high) / 2))
  if (upper && upper.length > 1) return upper.charAt(0)
  return digits.charAt(low) + midpoint(lower.slice(1), null)
}

const outOfRange = (): never => {
  throw new RangeError("no order key lies beyond the last one")
}

const keyBefore = (upper: string): string => {
  const integer = integerOf(upper)
  if (integer === smallestInteger) return integer + midpoint("", fractionOf(upper))
  return integer < upper ? integer : (stepInteger(integer, -1) ?? outOfRange())
}

const keyAfter = (lower: string): string => {
  const integer = integerOf(lower)
  return stepInteger(integer, 1) ?? integer + midpoint(fractionOf(lower), null)
}

/** Expects valid bounds in ascending order. */
const makeKey = (lower: string | null, upper: string | null): string => {
  if (lower === null) return upper === null ? "a0" : keyBefore(upper)
  if (upper === null) return keyAfter(lower)
  const integer = integerOf(lower)
  if (integer === integerOf(upper)) {
    return integer + midpoint(fractionOf(lower), fractionOf(upper))
  }
  const next = stepInteger(integer, 1)
  return next && next < upper ? next : integer + midpoint(fractionOf(lower), null)
}

/** A key between two siblings' keys, or null when these are broken or out of order. */
export const keyBetween = (lower: string | null, upper: string | null): string | null => {
  if (lower !== null && !isValidSortKey(lower)) return null
  if (upper !== null && !isValidSortKey(upper)) return null
  if (lower !== null && upper !== null && lower >= upper) return null
  try {
    const key = makeKey(lower, upper)
    return (lower === null || lower < key) && (upper === null || key < upper) ? key : null
  } catch {
    return null
  }
}

/** Ascending keys between two valid bounds, kept short by halving the room. */
export const keysBetween = (
  lower: string | null,
  upper: string | null,
  count: number,
): string[] => {
  if (count === 0) return []
  if (upper === null || lower === null) {
    const keys = [makeKey(lower, upper)]
    while (keys.length < count) {
      keys.push(upper === null ? makeKey(keys.at(-1)!, null) : makeKey(null, keys.at(-1)!))
    }
    return upper === null ? keys : keys.reverse()
  }
  const middle = makeKey(lower, upper)
  const before = Math.floor(count / 2)
  return [
    ...keysBetween(lower, middle, before),
    middle,
    ...keysBetween(middle, upper, count - before - 1),
  ]
}

/**
 * A first key that grows with time. Lists that two devices begin apart then follow one another once
 * they meet, and their lines don't mix.
 */
export const keyOfMoment = (time: number): string => {
  let [key, rest] = ["", time]
  while (key.length < 7) {
    key = digits.charAt(rest % digits.length) + key
    rest = Math.floor(rest / digits.length)
  }
  return `g${key}`
}

const randomDigit = (from: number): string =>
  digits.charAt(from + Math.floor(Math.random() * (digits.length - from)))

/** Random digits keep two devices that insert at the same place from making the same key. */
export const jitterKey = (key: string, upper: string | null): string => {
  const jittered = key + randomDigit(0) + randomDigit(0) + randomDigit(1)
  return upper === null || jittered < upper ? jittered : key
}

/**
 * The very next key after one with random digits, where no other device makes one: lines written one
 * after the other stay together. Null when `lower` has no such digits, or `upper` leaves no room.
 */
export const keyRightAfter = (lower: string, upper: string | null): string | null => {
  if (fractionOf(lower).length < 3) return null
  const next = digits.charAt(digits.indexOf(lower.slice(-1)) + 1)
  const key = next ? lower.slice(0, -1) + next : `${lower}1`
  return upper === null || key < upper ? key : null
}

export const keyRightBefore = (upper: string, lower: string | null): string | null => {
  if (fractionOf(upper).length < 3) return null
  const last = digits.indexOf(upper.slice(-1)) - 1
  const key = upper.slice(0, -1) + (last ? digits.charAt(last) : "0z")
  return lower === null || lower < key ? key : null
}
