/*
 * Narrows records to live ones whose class has notes, and works out which ids a phone should hold
 * offline. The ids are first collected group by group in order of priority, then stripped of
 * duplicates and of missing or deleted objects, and cut to the limit last. The order of the groups
 * therefore decides what falls away when there are too many.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"

/** What counts as a note in the lists of the shells. */
export const listedNotes = (objects: Iterable<ObjectRecord>): ObjectRecord[] =>
  [...objects].filter(object => isLive(object) && hasNotes(object.objectClassId))

export const newestFirst = (a: ObjectRecord, b: ObjectRecord): number =>
  b.lastUpdated - a.lastUpdated

const recentDays = 14
const recentCount = 40
const offlineLimit = 120

/** The notes that a phone should have at hand without a network, the likeliest first. */
export const offlinePreloadIds = (
  objects: ReadonlyMap<string, ObjectRecord>,
  favorites: readonly string[],
  visited: readonly string[],
  today: string,
): string[] => {
  const firstDay = addDays(today, -recentDays)
  // An object without a day becomes empty text, which sorts before any date.
  const days = [...objects.values()].filter(object => (dailyNoteDay(object) ?? "") >= firstDay)
  const changed = listedNotes(objects.values())
    .filter(object => dailyNoteDay(object) === null)
    .sort(newestFirst)
  const ids = [
    ...favorites,
    ...days.map(({ id }) => id),
    ...visited.slice(0, recentCount),
    ...changed.slice(0, recentCount).map(({ id }) => id),
  ]
  const isThere = (id: string) => {
    const object = objects.get(id)
    return object !== undefined && isLive(object)
  }
  return [...new Set(ids)].filter(isThere).slice(0, offlineLimit)
}
