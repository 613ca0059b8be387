/**
 * The value of a date property, stored as text: a day, a day and time, or a range of either, as in
 * "2026-05-17", "2026-05-17T09:00/10:30" and "2026-05-17/2026-05-20".
 */
import { addDays, daysBetween, isDayString } from "./dayMath.ts"

/** The `max` of date fields. Without one, browsers accept years of six digits. */
export const lastDay = "9999-12-31"

export interface DateValue {
  readonly day: string
  readonly time?: string
  /** Present for a range. Both ends carry a time or neither does. */
  readonly endDay?: string
  readonly endTime?: string
}

interface Moment {
  readonly day: string
  readonly time?: string
}

const isTime = (text: string): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(text)

const textOf = ({ day, time }: Moment): string => (time ? `${day}T${time}` : day)

const parseMoment = (text: string): Moment | null => {
  const [day, time, ...rest] = text.split("T")
  if (!isDayString(day) || rest.length > 0) return null
  if (time === undefined) return { day }
  return isTime(time) ? { day, time } : null
}

export const parseDateValue = (text: unknown): DateValue | null => {
  if (typeof text !== "string") return null
  const [startText = "", endText, ...rest] = text.split("/")
  const start = parseMoment(startText)
  if (!start || rest.length > 0) return null
  if (endText === undefined) return start
  const end = isTime(endText) ? { day: start.day, time: endText } : parseMoment(endText)
  if (!end || Boolean(start.time) !== Boolean(end.time) || textOf(start) > textOf(end)) return null
  return { ...start, endDay: end.day, ...(end.time && { endTime: end.time }) }
}

const dateValueEnd = (value: DateValue): string =>
  value.endDay
    ? textOf({ day: value.endDay, ...(value.endTime && { time: value.endTime }) })
    : textOf(value)

export const dateValueLastDay = (value: DateValue): string => value.endDay ?? value.day

export const dateValueCovers = (value: DateValue, day: string): boolean =>
  value.day <= day && day <= dateValueLastDay(value)

/** The stored text of a date. A range that ends where it begins becomes a single date. */
export const formatDateValue = (value: DateValue): string => {
  const start = textOf(value)
  if (!value.endDay || Boolean(value.time) !== Boolean(value.endTime)) return start
  const end = dateValueEnd(value)
  if (end <= start) return start
  return `${start}/${value.endTime && value.endDay === value.day ? value.endTime : end}`
}

/** The day of the next such time after a start, as for a shift from 20:45 to 07:45. */
export const dayOfNextTime = (day: string, time: string, endTime: string): string =>
  endTime > time ? day : addDays(day, 1)

/** Moves the start to a day, and the end with it. */
export const moveDateValue = (value: DateValue, day: string): string =>
  formatDateValue({
    ...value,
    day,
    ...(value.endDay && { endDay: addDays(value.endDay, daysBetween(value.day, day)) }),
  })
