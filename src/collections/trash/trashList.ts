/** What lies in the trash, in the batches in which it got there. */
import { daysBetween } from "#model/dates/dayMath.ts"
import { dayOfTime } from "#model/dates/timeZone.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { normalizeTitle } from "#model/titles/titleKeys.ts"

const deletionOf = ({ deletedAt = 0 }: ObjectRecord): number => deletedAt

/** The objects come newest first; each one within a minute of the next belongs to its batch. */
export const groupTrashBatches = (
  objects: readonly ObjectRecord[],
  gap = 60_000,
): ObjectRecord[][] => {
  const batches: ObjectRecord[][] = []
  for (const object of objects) {
    const batch = batches.at(-1)
    const last = batch?.at(-1)
    if (batch && last && deletionOf(last) - deletionOf(object) < gap) batch.push(object)
    else batches.push([object])
  }
  return batches
}

export const matchesTrashFilter = (
  { title, objectClassId }: ObjectRecord,
  text: string,
  classId: string | null,
): boolean =>
  (classId === null || objectClassId === classId) &&
  normalizeTitle(title).includes(normalizeTitle(text))

/** Whole days, by the user's calendar. */
export const trashDayCount = (deletedAt: number, now: number): number =>
  Math.max(0, daysBetween(dayOfTime(deletedAt), dayOfTime(now)))
