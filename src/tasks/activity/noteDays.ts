/** On which days of the user's clock a note was made, changed and worked on again. */
import { dayOfTime, onTimeZoneChange } from "#model/dates/timeZone.ts"
import { dayActivityOf } from "#model/objects/builtinClasses.ts"
import { groupObjects } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { iterationDays } from "#model/objects/propertyValues.ts"

interface NoteDays {
  readonly created: string
  readonly updated: string
  readonly iterated: readonly string[]
}

let known = new WeakMap<ObjectRecord, NoteDays>()

onTimeZoneChange(() => {
  known = new WeakMap()
})

const readDays = (object: ObjectRecord): NoteDays => {
  let days = known.get(object)
  if (!days) {
    days = {
      created: dayOfTime(object.createdAt),
      updated: dayOfTime(object.lastUpdated),
      iterated: iterationDays(object.properties),
    }
    known.set(object, days)
  }
  return days
}

/** Null for what is no activity: deleted notes, daily notes, tasks and templates. */
export const noteDaysOf = (object: ObjectRecord): NoteDays | null =>
  isLive(object) && dayActivityOf(object.objectClassId) ? readDays(object) : null

/** By `kind day`, such as "created 2026-03-05". */
export const notesByDay = groupObjects(
  object => {
    const days = noteDaysOf(object)
    if (!days) return []
    const { created, updated, iterated } = days
    return [`created ${created}`, `updated ${updated}`, ...iterated.map(day => `iterated ${day}`)]
  },
  // Another time zone has other days.
  () => known,
)
