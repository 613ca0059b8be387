/** Weeks, and the keys that name the notes of weeks, months, quarters and years. */
import { addDays, dayFromParts, dayNumber, dayParts, daysInMonth, weekdayIndex } from "./dayMath.ts"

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
