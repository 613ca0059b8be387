/** The days and periods of the journal: their notes and their addresses. */
import { isDayString } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { chooseDatedNote } from "#model/objects/datedNoteChoice.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { objectPath } from "../links/linkForms.ts"
import { dayOfJournalPath, isObjectPath } from "../routes/routes.ts"

/** Today has an address that stays the same from day to day. */
export const journalDayHref = (day: string, today: string, dailyNoteId?: string | null): string => {
  if (day === today) return "/journal"
  return dailyNoteId ? objectPath(dailyNoteId) : `/journal/${day}`
}

/** The day of a daily note. */
export const dailyNoteDay = (object: ObjectRecord | null | undefined): string | null => {
  const date = object?.objectClassId === classIds.dailyNote && object.properties.date
  // Properties may come from anywhere, and no calendar can be drawn around another text.
  return isDayString(date) ? date : null
}

const dailyNotesByDate = (objects: Iterable<ObjectRecord>): Map<string, ObjectRecord> => {
  const notes = new Map<string, ObjectRecord>()
  for (const object of objects) {
    const day = isLive(object) && dailyNoteDay(object)
    const other = day && notes.get(day)
    if (day) notes.set(day, other ? chooseDatedNote(other, object) : object)
  }
  return notes
}

const periodTitle = /^(?:[wMQ]\d{4}|\d{4})$/

/** Periods that have a note. In earlier versions it was an ordinary one, known by its title. */
const existingPeriodKeys = (objects: Iterable<ObjectRecord>): Set<string> => {
  const keys = new Set<string>()
  for (const object of objects) {
    if (!isLive(object)) continue
    const { period } = object.properties
    const title = object.title.trim()
    if (object.objectClassId === classIds.period && period) keys.add(period)
    else if (periodTitle.test(title)) keys.add(title)
  }
  return keys
}

type Loaded = Pick<OutlineState, "objects" | "redirects">

/**
 * Reads all objects only when one of them has changed, and answers with the same map as long as the
 * result is equal, so that nothing is drawn again when somebody just writes.
 */
const readOnce = <Value>(
  read: (loaded: Loaded) => ReadonlyMap<string, Value>,
): ((loaded: Loaded) => ReadonlyMap<string, Value>) => {
  let seen: Loaded | null = null
  let result: ReadonlyMap<string, Value> = new Map()
  return ({ objects, redirects }) => {
    if (seen?.objects === objects && seen.redirects === redirects) return result
    seen = { objects, redirects }
    const next = read(seen)
    const isSame = next.size === result.size && [...next].every(([key, v]) => result.get(key) === v)
    if (!isSame) result = next
    return result
  }
}

/** The id of each day's note. Of two notes of a day, the one that leads to the other doesn't count. */
export const journalNotes = readOnce(({ objects, redirects }) => {
  const notes = dailyNotesByDate([...objects.values()].filter(({ id }) => !redirects.has(id)))
  return new Map(Array.from(notes, ([day, { id }]) => [day, id]))
})

export const periodsWithNote = readOnce(
  ({ objects }) => new Map(Array.from(existingPeriodKeys(objects.values()), key => [key, true])),
)

/** The day that a path shows; that of an object's path is known only by its daily note. */
export const routeDay = (
  path: string,
  shownDay: string | null | undefined,
  today: string,
): string | null => {
  if (path === "/journal") return today
  return dayOfJournalPath(path) ?? (isObjectPath(path) ? (shownDay ?? null) : null)
}
