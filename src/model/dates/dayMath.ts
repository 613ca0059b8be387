/**
 * Calendar days as texts of the form YYYY-MM-DD, which compare correctly as they stand. The arithmetic
 * counts days in UTC and knows no time zone.
 */

const dayLength = 86_400_000

const digits = (n: number, length: number): string => String(n).padStart(length, "0")

/** The month counts from 1. */
export const dayFromParts = (year: number, month: number, day: number): string =>
  `${digits(year, 4)}-${digits(month, 2)}-${digits(day, 2)}`

/** Year, month from 1, and day of the month. */
export const dayParts = (day: string): [year: number, month: number, day: number] => [
  Number(day.slice(0, 4)),
  Number(day.slice(5, 7)),
  Number(day.slice(8, 10)),
]

/** As YYYY-MM. */
export const monthOf = (day: string): string => day.slice(0, 7)

export const daysInMonth = (year: number, month: number): number => {
  if (month !== 2) return [4, 6, 9, 11].includes(month) ? 30 : 31
  return (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0 ? 29 : 28
}

export const isDayString = (text: unknown): text is string => {
  if (typeof text !== "string" || !/^\d{4}-\d{2}-\d{2}$/.test(text)) return false
  const [year, month, day] = dayParts(text)
  return month >= 1 && month <= 12 && day >= 1 && day <= daysInMonth(year, month)
}

/** Whole days since 1970-01-01. */
export const dayNumber = (day: string): number => Math.round(Date.parse(day) / dayLength)

export const dayOfNumber = (number: number): string => {
  const date = new Date(number * dayLength)
  return dayFromParts(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate())
}

/** Midnight of the day on the device's clock, for date pickers and formatters without a zone. */
export const parseDay = (day: string): Date => {
  const [year, month, dayOfMonth] = dayParts(day)
  const date = new Date(2000, 0, 1)
  // Unlike the constructor this takes the years before 100 as they are.
  date.setFullYear(year, month - 1, dayOfMonth)
  return date
}

export const localDayString = (date: Date): string =>
  dayFromParts(date.getFullYear(), date.getMonth() + 1, date.getDate())

export const addDays = (day: string, n: number): string => dayOfNumber(dayNumber(day) + n)

/** The day of the month is cut to the length of the month, unless the month has it. */
export const dayInMonth = (year: number, month: number, dayOfMonth: number): string => {
  const months = year * 12 + month - 1
  const realYear = Math.floor(months / 12)
  const realMonth = months - realYear * 12 + 1
  return dayFromParts(realYear, realMonth, Math.min(dayOfMonth, daysInMonth(realYear, realMonth)))
}

export const addMonths = (day: string, n: number): string => {
  const [year, month, dayOfMonth] = dayParts(day)
  return dayInMonth(year, month + n, dayOfMonth)
}

/** From a to b; negative when b is earlier. */
export const daysBetween = (a: string, b: string): number => dayNumber(b) - dayNumber(a)

/** 0 for Monday to 6 for Sunday. */
export const weekdayIndex = (day: string): number => (((dayNumber(day) + 3) % 7) + 7) % 7

/** Strictly after the day. */
export const nextMonday = (day: string): string => addDays(day, 7 - weekdayIndex(day))
