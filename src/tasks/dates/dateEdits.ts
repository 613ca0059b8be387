/** The changes that the date picker makes to the date of a task. */
import { type DateValue, formatDateValue } from "#model/dates/dateValue.ts"
import { addDays, nextMonday } from "#model/dates/dayMath.ts"

/** The date without these fields. They are removed and not set to undefined. */
const without = (value: DateValue, ...fields: readonly (keyof DateValue)[]): DateValue =>
  Object.fromEntries(
    Object.entries(value).filter(([field]) => !fields.includes(field as keyof DateValue)),
  ) as unknown as DateValue

/** Moves the date to a single day, and keeps its time. */
export const onDay = (value: DateValue | null, day: string): DateValue =>
  value?.time ? { day, time: value.time } : { day }

/** Changes the first day of a range. If the range would end before that day, it ends on it. */
export const startingOn = (value: DateValue | null, day: string): DateValue => {
  if (!value) return { day }
  const endsBefore = value.endDay !== undefined && value.endDay < day
  return { ...value, day, ...(endsBefore && { endDay: day }) }
}

export const endingOn = (value: DateValue, day: string): DateValue => ({
  ...value,
  endDay: day < value.day ? value.day : day,
})

/** Sets the first time. Without one, the second time goes as well. */
export const startingAt = (value: DateValue, time: string): DateValue =>
  time ? { ...value, time } : without(value, "time", "endTime")

export const endingAt = (value: DateValue, endTime: string): DateValue =>
  endTime ? { ...value, endDay: value.endDay ?? value.day, endTime } : without(value, "endTime")

/** Whether the end is stored. An end that lies before the start isn't. */
export const keepsEnd = (value: DateValue): boolean => formatDateValue(value).includes("/")

/** Names and days for putting off a task. */
export const quickDays = (today: string) =>
  [
    ["dates.today", today],
    ["dates.tomorrow", addDays(today, 1)],
    ["tasks.nextMonday", nextMonday(today)],
  ] as const
