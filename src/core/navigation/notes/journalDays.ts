/** The days and periods of the journal: their notes and their addresses. */
import { isDayString } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { groupObjects, keepLast, liveOfClass, madeOfObjects } from "#model/objects/objectGroups.ts"
import {
  chooseDatedNote,
  isLive,
  isTouched,
  type ObjectRecord,
} from "#model/objects/objectRecord.ts"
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

/** What decides which note a day has; null when the object is none. */
const dayClaim = (object: ObjectRecord | undefined): string | null => {
  const day = object && isLive(object) && dailyNoteDay(object)
  return day ? `${day} ${object.createdAt} ${isTouched(object)}` : null
}

/** The same list while somebody just writes. */
const datedNotes = madeOfObjects(
  (objects): readonly ObjectRecord[] =>
    [...liveOfClass(objects, classIds.dailyNote).values()].filter(dailyNoteDay),
  (old, now) => dayClaim(old) !== dayClaim(now),
)

type Redirects = OutlineState["redirects"]

const notesByDay = keepLast((notes: readonly ObjectRecord[]) =>
  keepLast((redirects: Redirects): ReadonlyMap<string, string> => {
    const byDay = new Map<string, ObjectRecord>()
    for (const note of notes) {
      if (redirects.has(note.id)) continue
      const day = dailyNoteDay(note)!
      const other = byDay.get(day)
      byDay.set(day, other ? chooseDatedNote(other, note) : note)
    }
    return new Map(Array.from(byDay, ([day, { id }]) => [day, id]))
  }),
)

/** The id of each day's note. Of two notes of a day, the one that leads to the other doesn't count. */
export const journalNotes = ({
  objects,
  redirects,
}: Pick<OutlineState, "objects" | "redirects">): ReadonlyMap<string, string> =>
  notesByDay(datedNotes(objects))(redirects)

const periodTitle = /^(?:[wMQ]\d{4}|\d{4})$/

/** The period of a note. In earlier versions it was an ordinary one, known by its title. */
const notedPeriod = (object: ObjectRecord | undefined): string | null => {
  if (!object || !isLive(object)) return null
  const { period } = object.properties
  if (object.objectClassId === classIds.period && period) return period
  const title = object.title.trim()
  return periodTitle.test(title) ? title : null
}

const byPeriod = groupObjects(object => {
  const period = notedPeriod(object)
  return period ? [period] : []
})

/** The same set until a period gets its first note or loses its last. */
export const periodsWithNote = madeOfObjects(
  (objects): ReadonlySet<string> => new Set(byPeriod(objects).keys()),
  (old, now) => notedPeriod(old) !== notedPeriod(now),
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
