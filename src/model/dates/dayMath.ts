/**
 * Calendar days as texts of the form YYYY-MM-DD, which compare correctly as they stand. The arithmetic
 * counts days in UTC and knows no time zone.
 */

export const dayMs = 86_400_000

const digits = (n: number, length: number): string => String(n).padStart(length, "0")

/** Makes a day from its parts. Months count from 1. */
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
export const dayNumber = (day: string): number => Math.round(Date.parse(day) / dayMs)

export const dayOfNumber = (number: number): string => {
  const date = new Date(number * dayMs)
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

/** The day in a month, or the month's last one if it is shorter. Month 13 is in the next year. */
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

/** The number of days from `a` to `b`, which is negative if `b` is earlier. */
export const daysBetween = (a: string, b: string): number => dayNumber(b) - dayNumber(a)

/** The weekday, from 0 for Monday to 6 for Sunday. */
export const weekdayIndex = (day: string): number => (((dayNumber(day) + 3) % 7) + 7) % 7

/** The first Monday after the day. */
export const nextMonday = (day: string): string => addDays(day, 7 - weekdayIndex(day))

// Weeks, and the keys that name the notes of weeks, months, quarters and years

interface WeekNumber {
  readonly year: number
  readonly week: number
  /** Such as w2601. */
  readonly label: string
}

const twoDigits = (n: number): string => String(n % 100).padStart(2, "0")

const mondayOf = (day: string): string => addDays(day, -weekdayIndex(day))

/** Week 1 is the first with at least five days in January, one more than ISO 8601 asks for. */
const startOfWeekOne = (year: number): string => {
  const newYear = dayFromParts(year, 1, 1)
  return addDays(mondayOf(newYear), weekdayIndex(newYear) <= 2 ? 0 : 7)
}

export const weekNumber = (day: string): WeekNumber => {
  const monday = mondayOf(day)
  const [calendarYear] = dayParts(day)
  const year =
    [calendarYear + 1, calendarYear].find(candidate => startOfWeekOne(candidate) <= monday) ??
    calendarYear - 1
  const week = (dayNumber(monday) - dayNumber(startOfWeekOne(year))) / 7 + 1
  return { year, week, label: `w${twoDigits(year)}${twoDigits(week)}` }
}

/** The week that holds the day, Monday first. */
export const weekDays = (day: string): string[] => {
  const monday = mondayOf(day)
  return [0, 1, 2, 3, 4, 5, 6].map(n => addDays(monday, n))
}

/** The weeks that cover a month of the form YYYY-MM. */
export const monthWeeks = (month: string): string[][] => {
  const first = `${month}-01`
  const [year, monthNumber] = dayParts(first)
  // Counted, since days after the year 9999 don't compare as texts.
  const count = Math.ceil((weekdayIndex(first) + daysInMonth(year, monthNumber)) / 7)
  return Array.from({ length: count }, (_, n) => weekDays(addDays(first, n * 7)))
}

export type PeriodUnit = "week" | "month" | "quarter" | "year"

export const periodUnits: readonly PeriodUnit[] = ["week", "month", "quarter", "year"]

export const isPeriodUnit = (unit: unknown): unit is PeriodUnit =>
  periodUnits.includes(unit as PeriodUnit)

export const periodKeysOf = (day: string): Record<PeriodUnit, string> => {
  const [year, month] = dayParts(day)
  return {
    week: weekNumber(day).label,
    month: `M${twoDigits(year)}${twoDigits(month)}`,
    quarter: `Q${twoDigits(year)}${twoDigits(Math.ceil(month / 3))}`,
    year: day.slice(0, 4),
  }
}

export interface PeriodKey {
  readonly unit: PeriodUnit
  readonly key: string
}

const numberedUnits: Readonly<Record<string, { unit: PeriodUnit; letter: string; last: number }>> =
  {
    w: { unit: "week", letter: "w", last: 53 },
    m: { unit: "month", letter: "M", last: 12 },
    q: { unit: "quarter", letter: "Q", last: 4 },
  }

/** Reads a typed period key in either case; a bare year counts only when asked for. */
export const parsePeriodKey = (
  text: string,
  options: { year?: boolean } = {},
): PeriodKey | null => {
  const key = text.trim()
  const [, letter, digits] = /^([wmq])(\d{4})$/i.exec(key) ?? []
  if (letter && digits) {
    const kind = numberedUnits[letter.toLowerCase()]!
    const number = Number(digits.slice(2))
    if (number < 1 || number > kind.last) return null
    return { unit: kind.unit, key: kind.letter + digits }
  }
  return options.year && /^(19|20|21)\d\d$/.test(key) ? { unit: "year", key } : null
}
