/**
 * Counts the values in a JSON text without parsing it. Parsing a few megabytes of nothing but brackets
 * would take many times their size in memory, and seconds in which nobody else is answered.
 */
interface JsonSize {
  /** Adds the next piece of the text. False if there are too many values or they are nested too deep. */
  add(piece: Uint8Array): boolean
  /** The number of values so far. */
  values(): number
}

const quote = 0x22
const backslash = 0x5c
const comma = 0x2c

/** `[` and `{` differ in one bit, and so do `]` and `}`. No other character is taken for them. */
const isOpening = (byte: number): boolean => (byte | 0x20) === 0x7b
const isClosing = (byte: number): boolean => (byte | 0x20) === 0x7d

export const measureJson = (mostValues: number, deepest: number): JsonSize => {
  let values = 0
  let depth = 0
  let isText = false
  let isEscaped = false
  return {
    add: piece => {
      const { length } = piece
      for (let at = 0; at < length; at++) {
        let byte = piece[at]!
        if (isText) {
          if (isEscaped) {
            isEscaped = false
            continue
          }
          // Most of a long text is passed over here, in half the time.
          while (byte !== quote && byte !== backslash && ++at < length) byte = piece[at]!
          if (byte === backslash) isEscaped = true
          else if (byte === quote) isText = false
        } else if (byte === quote) isText = true
        else if (byte === comma) values++
        else if (isOpening(byte)) {
          values++
          if (++depth > deepest) return false
        } else if (isClosing(byte)) depth--
      }
      return values <= mostValues
    },
    values: () => values,
  }
}
