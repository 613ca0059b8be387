/** The rules by which tasks repeat. */
import { isRecord } from "#shared/lib/isRecord.ts"
import {
  addDays,
  addMonths,
  dayInMonth,
  dayParts,
  isDayString,
  weekdayIndex,
} from "../dates/dayMath.ts"

export const repeatUnits = ["day", "week", "month", "year"] as const

export type RepeatUnit = (typeof repeatUnits)[number]

/** Stored as a record; `normalizeRepeatRule` writes its members in this order. */
export interface RepeatRule {
  readonly unit: RepeatUnit
  /** 1 to 999. */
  readonly every: number
  /** Whether the next date follows the calendar or the day on which the task was completed. */
  readonly basis: "calendar" | "completion"
  /** For weeks: 0 for Monday to 6 for Sunday, ascending. Absent, the weekday of the task's date holds. */
  readonly weekdays?: readonly number[]
  /** For months: a day from 1 to 31, or the last day of shorter months. */
  readonly monthDay?: number | "last"
  /** The series ends on a day or after a number of times, never both. */
  readonly until?: string
  readonly count?: number
}

const isWhole = (value: unknown, from: number, to = Number.POSITIVE_INFINITY): value is number =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to

const readWeekdays = (value: unknown): readonly number[] =>
  Array.isArray(value)
    ? [...new Set(value.filter(weekday => isWhole(weekday, 0, 6)))].sort((a, b) => a - b)
    : []

/** Reads a stored rule; null when it is none. */
export const normalizeRepeatRule = (value: unknown): RepeatRule | null => {
  if (!isRecord(value)) return null
  const { every, monthDay, until, count } = value
  const unit = repeatUnits.find(known => known === value.unit)
  if (!unit) return null
  const weekdays = unit === "week" ? readWeekdays(value.weekdays) : []
  const hasMonthDay = unit === "month" && (monthDay === "last" || isWhole(monthDay, 1, 31))
  return {
    unit,
    every: isWhole(every, 1, 999) ? every : 1,
    basis: value.basis === "completion" ? "completion" : "calendar",
    ...(weekdays.length > 0 && { weekdays }),
    ...(hasMonthDay && { monthDay: monthDay as number | "last" }),
    ...(isDayString(until) ? { until } : isWhole(count, 1) && { count }),
  }
}

type RepeatPresetId = "daily" | "workdays" | "weekly" | "monthly" | "yearly"

/** Monday to Friday. */
export const workdays: readonly number[] = [0, 1, 2, 3, 4]

/** The common rules for a task on that day. */
export const repeatPresets = (
  day: string,
): readonly { readonly id: RepeatPresetId; readonly rule: RepeatRule }[] => {
  const rule = (unit: RepeatUnit, more?: Partial<RepeatRule>): RepeatRule => ({
    unit,
    every: 1,
    basis: "calendar",
    ...more,
  })
  return [
    { id: "daily", rule: rule("day") },
    { id: "workdays", rule: rule("week", { weekdays: workdays }) },
    { id: "weekly", rule: rule("week", { weekdays: [weekdayIndex(day)] }) },
    { id: "monthly", rule: rule("month", { monthDay: dayParts(day)[2] }) },
    { id: "yearly", rule: rule("year") },
  ]
}

const sameList = (a: readonly number[] = [], b: readonly number[] = []): boolean =>
  a.length === b.length && a.every((value, i) => value === b[i])

export const isWorkdaysRule = (rule: RepeatRule): boolean =>
  rule.unit === "week" && rule.every === 1 && sameList(rule.weekdays, workdays)

const sameRepeatRule = (a: RepeatRule, b: RepeatRule): boolean =>
  a.unit === b.unit &&
  a.every === b.every &&
  a.basis === b.basis &&
  sameList(a.weekdays, b.weekdays) &&
  a.monthDay === b.monthDay &&
  a.until === b.until &&
  a.count === b.count

/** Whether a rule has the interval of a preset, whatever its basis and its end. */
export const sameInterval = (
  a: RepeatRule,
  { until: _until, count: _count, ...b }: RepeatRule,
): boolean => sameRepeatRule(a, { ...b, basis: a.basis })

const nextInWeeks = (rule: RepeatRule, day: string): string => {
  const weekday = weekdayIndex(day)
  const weekdays = rule.weekdays?.length ? rule.weekdays : [weekday]
  const later = weekdays.find(candidate => candidate > weekday)
  return later === undefined
    ? addDays(day, 7 * rule.every - weekday + weekdays[0]!)
    : addDays(day, later - weekday)
}

const nextInMonths = (rule: RepeatRule, day: string): string => {
  const [year, month, dayOfMonth] = dayParts(day)
  const wanted = rule.monthDay === "last" ? 31 : (rule.monthDay ?? dayOfMonth)
  const inThisMonth = dayInMonth(year, month, wanted)
  return rule.every === 1 && inThisMonth > day
    ? inThisMonth
    : dayInMonth(year, month + rule.every, wanted)
}

/** The first occurrence by the calendar after the day. */
export const nextOccurrence = (rule: RepeatRule, day: string): string => {
  switch (rule.unit) {
    case "week":
      return nextInWeeks(rule, day)
    case "month":
      return nextInMonths(rule, day)
    case "year":
      return nextInMonths({ ...rule, every: 12 * rule.every }, day)
    case "day":
      return addDays(day, rule.every)
  }
}

/** The day so much later, whatever days the rule names. */
export const addRepeatInterval = (rule: RepeatRule, day: string): string => {
  switch (rule.unit) {
    case "day":
      return addDays(day, rule.every)
    case "week":
      return addDays(day, 7 * rule.every)
    case "month":
      return addMonths(day, rule.every)
    case "year":
      return addMonths(day, 12 * rule.every)
  }
}

/** People who are still up then haven't begun the next day. */
const endOfNight = "04:00"

/**
 * The last day whose occurrence is over. What is still ahead today isn't missed when last night's is
 * ticked after midnight. `now` is a day with its time.
 */
export const lastDayOver = (
  { basis }: RepeatRule,
  time: string | undefined,
  now: string,
): string => {
  const [today = "", clock = ""] = now.split("T")
  const isAhead = time ? time > clock : clock < endOfNight
  return basis === "calendar" && isAhead ? addDays(today, -1) : today
}

export interface RepeatAdvance {
  /** Null when the series has ended. */
  readonly next: string | null
  /** The occurrences that were passed over, up to the day on which the task was done. */
  readonly missed: readonly string[]
  readonly finished: boolean
}

/** The next date of a task that was done or skipped. Only a completion counts towards the rule's `count`. */
export const advanceRepeat = (
  rule: RepeatRule,
  occurrenceDay: string,
  doneDay: string,
  doneCount: number,
  countsThis: boolean,
): RepeatAdvance => {
  if (rule.count && doneCount + (countsThis ? 1 : 0) >= rule.count) {
    return { next: null, missed: [], finished: true }
  }
  const missed: string[] = []
  let next: string
  if (rule.basis === "completion") {
    next = addRepeatInterval(rule, doneDay)
  } else {
    next = nextOccurrence(rule, occurrenceDay)
    while (next <= doneDay && missed.length < 5000) {
      missed.push(next)
      next = nextOccurrence(rule, next)
    }
  }
  const finished = rule.until !== undefined && next > rule.until
  return { next: finished ? null : next, missed, finished }
}

/** The first dates of the series, `start` included. */
export const repeatPreview = (rule: RepeatRule, start: string, n = 3): string[] => {
  const following = rule.basis === "completion" ? addRepeatInterval : nextOccurrence
  const days = [start]
  while (days.length < n) {
    const next = following(rule, days.at(-1)!)
    if (rule.until && next > rule.until) break
    days.push(next)
  }
  return days
}
