/** What the parts of the date picker do to the date of a task. */
import { type DateValue, formatDateValue } from "#model/dates/dateValue.ts"
import { addDays, nextMonday } from "#model/dates/dayMath.ts"

/** The same date without the fields; absent ones must not be there at all. */
const without = (value: DateValue, ...fields: readonly (keyof DateValue)[]): DateValue =>
  Object.fromEntries(
    Object.entries(value).filter(([field]) => !fields.includes(field as keyof DateValue)),
  ) as unknown as DateValue

/** A day chosen by its name: the time stays, a range ends. */
export const onDay = (value: DateValue | null, day: string): DateValue =>
  value?.time ? { day, time: value.time } : { day }

/** A range that would end before its new start ends on that day. */
export const startingOn = (value: DateValue | null, day: string): DateValue => {
  if (!value) return { day }
  const endsBefore = value.endDay !== undefined && value.endDay < day
  return { ...value, day, ...(endsBefore && { endDay: day }) }
}

export const endingOn = (value: DateValue, day: string): DateValue => ({
  ...value,
  endDay: day < value.day ? value.day : day,
})

/** An empty time takes the one at the end with it. */
export const startingAt = (value: DateValue, time: string): DateValue =>
  time ? { ...value, time } : without(value, "time", "endTime")

export const endingAt = (value: DateValue, endTime: string): DateValue =>
  endTime ? { ...value, endDay: value.endDay ?? value.day, endTime } : without(value, "endTime")

/** An end that is written as it is, and not dropped for lying before the start. */
export const keepsEnd = (value: DateValue): boolean => formatDateValue(value).includes("/")

/** The days that tasks are most often put off to, by their names. */
export const quickDays = (today: string) =>
  [
    ["dates.today", today],
    ["dates.tomorrow", addDays(today, 1)],
    ["tasks.nextMonday", nextMonday(today)],
  ] as const
