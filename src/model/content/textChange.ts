/** Where the letters of a text are after the whole text was replaced, as by that of another device. */
import { changedStretch } from "#shared/lib/changedStretch.ts"

/** The stretch `from`–`to` was replaced by one that ends at `newTo`. */
interface TextChange {
  readonly from: number
  readonly to: number
  readonly newTo: number
}

/** The smallest change that turns one text into the other. Equal texts differ in nothing at their end. */
export const textChange = (before: string, after: string): TextChange => {
  const { at, removed, inserted } = changedStretch(before, after) ?? {
    at: before.length,
    removed: "",
    inserted: "",
  }
  // Two emoji may differ only in the second half of their code, and no caret can stand between the halves.
  const isHalf = /[\uD800-\uDBFF]/.test(before[at - 1] ?? "")
  return { from: isHalf ? at - 1 : at, to: at + removed.length, newTo: at + inserted.length }
}

/** An offset after the change. Text that was inserted right there stands before it, or behind it for -1. */
export const offsetAfter = (
  { from, to, newTo }: TextChange,
  offset: number,
  side: 1 | -1 = 1,
): number => {
  if (offset < from || (offset === from && (side < 0 || from < to))) return offset
  if (offset >= to) return offset + newTo - to
  return side < 0 ? from : newTo
}
