/** The days and periods of the journal: their notes and their addresses. */
import { isDayString } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  cacheLast,
  derivedFromObjects,
  groupObjects,
  liveOfClass,
} from "#model/objects/objectGroups.ts"
import {
  chooseDatedNote,
  isLive,
  isTouched,
  type ObjectRecord,
} from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { objectPath } from "../links/linkForms.ts"
import { dayOfJournalPath, isObjectPath } from "../routes/routes.ts"

/** The address of a day. Today's address is the same every day. */
export const journalDayHref = (day: string, today: string, dailyNoteId?: string | null): string => {
  if (day === today) return "/journal"
  return dailyNoteId ? objectPath(dailyNoteId) : `/journal/${day}`
}

export const dailyNoteDay = (object: ObjectRecord | null | undefined): string | null => {
  const date = object?.objectClassId === classIds.dailyNote && object.properties.date
  // Stored properties may hold anything, and a calendar needs a real day.
  return isDayString(date) ? date : null
}

/** What decides which note a day shows. Null for objects that are no daily notes. */
const dayClaim = (object: ObjectRecord | undefined): string | null => {
  const day = object && isLive(object) && dailyNoteDay(object)
  return day ? `${day} ${object.createdAt} ${isTouched(object)}` : null
}

/** All daily notes. The list stays the same value while text is typed. */
const datedNotes = derivedFromObjects(
  (objects): readonly ObjectRecord[] =>
    [...liveOfClass(objects, classIds.dailyNote).values()].filter(dailyNoteDay),
  (old, now) => dayClaim(old) !== dayClaim(now),
)

type Redirects = OutlineState["redirects"]

const notesByDay = cacheLast((notes: readonly ObjectRecord[]) =>
  cacheLast((redirects: Redirects): ReadonlyMap<string, string> => {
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

/** The id of each day's note. A note that was merged into another one doesn't count. */
export const journalNotes = ({
  objects,
  redirects,
}: Pick<OutlineState, "objects" | "redirects">): ReadonlyMap<string, string> =>
  notesByDay(datedNotes(objects))(redirects)

const periodTitle = /^(?:[wMQ]\d{4}|\d{4})$/

/**
 * The period that a note belongs to. Before 22 December 2026, the notes of periods were ordinary notes with
 * the period as their title.
 */
const periodOfNote = (object: ObjectRecord | undefined): string | null => {
  if (!object || !isLive(object)) return null
  const { period } = object.properties
  if (object.objectClassId === classIds.period && period) return period
  const title = object.title.trim()
  return periodTitle.test(title) ? title : null
}

const byPeriod = groupObjects(object => {
  const period = periodOfNote(object)
  return period ? [period] : []
})

/** The periods that have a note. The set stays the same value until that changes. */
export const periodsWithNote = derivedFromObjects(
  (objects): ReadonlySet<string> => new Set(byPeriod(objects).keys()),
  (old, now) => periodOfNote(old) !== periodOfNote(now),
)

/** The day that a path shows. For an object's path, that is the day of the daily note shown there. */
export const routeDay = (
  path: string,
  shownDay: string | null | undefined,
  today: string,
): string | null => {
  if (path === "/journal") return today
  return dayOfJournalPath(path) ?? (isObjectPath(path) ? (shownDay ?? null) : null)
}
