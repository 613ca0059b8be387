/** The changes that the date picker makes to the date of a task. */
import { type DateValue, dayOfNextTime } from "#model/dates/dateValue.ts"
import { addDays, nextMonday } from "#model/dates/dayMath.ts"

/** The date without these fields. They are removed and not set to undefined. */
const without = (value: DateValue, ...fields: readonly (keyof DateValue)[]): DateValue =>
  Object.fromEntries(
    Object.entries(value).filter(([field]) => !fields.includes(field as keyof DateValue)),
  ) as unknown as DateValue

/** Moves the date to a single day, and keeps its time. */
export const onDay = (value: DateValue | null, day: string): DateValue =>
  value?.time ? { day, time: value.time } : { day }

/** Whether there are two times less than a day apart. The second is the next one after the first. */
const isShift = ({ day, time, endDay, endTime }: DateValue): boolean =>
  time !== undefined && endTime !== undefined && endDay === dayOfNextTime(day, time, endTime)

/** Lets a range with times end after its start, if need be on the next day. */
const endingLater = (value: DateValue): DateValue => {
  const { day, time, endDay, endTime } = value
  if (!time || !endTime || (endDay && endDay > day)) return value
  return { ...value, endDay: dayOfNextTime(day, time, endTime) }
}

/** Changes the first day of a range. If the range would end before that day, it ends on it. */
export const startingOn = (value: DateValue | null, day: string): DateValue => {
  if (!value) return { day }
  const endsBefore = value.endDay !== undefined && value.endDay < day
  const next = { ...value, day, ...(endsBefore && { endDay: day }) }
  return endingLater(isShift(value) ? { ...next, endDay: day } : next)
}

export const endingOn = (value: DateValue, day: string): DateValue =>
  endingLater({ ...value, endDay: day < value.day ? value.day : day })

const minutesOf = (time: string): number => Number(time.slice(0, 2)) * 60 + Number(time.slice(3))

const timeOf = (minutes: number): string =>
  [Math.floor(minutes / 60) % 24, minutes % 60].map(part => String(part).padStart(2, "0")).join(":")

/**
 * Sets the first time. Without one, the second time goes as well. If the second time would be over, it
 * moves by as much.
 */
export const startingAt = (value: DateValue, time: string): DateValue => {
  if (!time) return without(value, "time", "endTime")
  const { day, endDay, endTime } = value
  if (!isShift(value)) return { ...value, time }
  const isOver = endDay === day && endTime! <= time
  const moved = minutesOf(endTime!) + minutesOf(time) - minutesOf(value.time!)
  return endingLater({ ...value, time, endDay: day, endTime: isOver ? timeOf(moved) : endTime! })
}

/** Sets the second time. One that is earlier than the first is on the next day. */
export const endingAt = (value: DateValue, endTime: string): DateValue => {
  if (!endTime) return without(value, "endTime")
  const endDay = value.endDay && !isShift(value) ? value.endDay : value.day
  return endingLater({ ...value, endDay, endTime })
}

/** Names and days for putting off a task. */
export const quickDays = (today: string) =>
  [
    ["dates.today", today],
    ["dates.tomorrow", addDays(today, 1)],
    ["tasks.nextMonday", nextMonday(today)],
  ] as const
