/** What is said of tasks in several places. */
import { type DateValue, dateValueLastDay } from "#model/dates/dateValue.ts"
import { dayLabel } from "#model/dates/dayLabels.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"

/** "Tomorrow" or "Mar 5 Thu"; the short form leaves out the weekday. */
export const taskDayLabel = (day: string, today: string, short = false): string => {
  // The three nearest days are settled first and have no weekday, so the short form makes no
  // difference to them.
  if (day === today) return translate("dates.today")
  if (day === addDays(today, 1)) return translate("dates.tomorrow")
  if (day === addDays(today, -1)) return translate("dates.yesterday")
  const { label, weekday } = dayLabel(day, today, currentLanguage())
  return short ? label : `${label} ${weekday}`
}

/** Such as "Mar 5 Thu 09:00–10:30". */
export const taskDateLabel = (value: DateValue, today: string): string => {
  const { day, time, endTime } = value
  // A missing time is dropped before joining, so a whole day has no trailing space.
  const start = [taskDayLabel(day, today), time].filter(Boolean).join(" ")
  const endDay = dateValueLastDay(value)
  // On a single day, the end is just a time, as in 09:00–10:30.
  if (endDay === day) return endTime ? `${start}–${endTime}` : start
  // An end on another day names that day, with its time if there is one.
  return `${start} – ${[taskDayLabel(endDay, today), endTime].filter(Boolean).join(" ")}`
}

/**
 * Uses only the first day; time and end are left out.
 */
export const taskShortDayLabel = (value: DateValue, today: string): string =>
  taskDayLabel(value.day, today, true)
