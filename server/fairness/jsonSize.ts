/**
 * Counts the values of a JSON text without parsing it. A few megabytes of nothing but brackets take
 * many times as much memory as they are long, and seconds in which nobody else is answered.
 */
interface JsonSize {
  /** Takes the next piece. False once there are too many values, or too many within each other. */
  add(piece: Uint8Array): boolean
}

const quote = 0x22
const backslash = 0x5c
const comma = 0x2c

/** `[` and `{`, `]` and `}`: each pair differs in one bit, which no other character shares. */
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
        const byte = piece[at]!
        if (isText) {
          if (isEscaped) isEscaped = false
          else if (byte === backslash) isEscaped = true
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
  }
}
