import type { ObjectRecord } from "./objectRecord.ts"

/** Whether anything was done with it since it was made. */
export const isTouched = ({
  createdAt,
  lastUpdated,
}: Pick<ObjectRecord, "createdAt" | "lastUpdated">): boolean => lastUpdated > createdAt

/**
 * Devices that were offline may each have made a note of the same day or period. All of them have to
 * show the same one, and never an empty one in the place of one with text.
 */
export const chooseDatedNote = (a: ObjectRecord, b: ObjectRecord): ObjectRecord => {
  if (isTouched(a) !== isTouched(b)) return isTouched(a) ? a : b
  if (a.createdAt !== b.createdAt) return a.createdAt < b.createdAt ? a : b
  return a.id < b.id ? a : b
}
