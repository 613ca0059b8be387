/**
 * How a repeating task goes on.
 *
 * A day that the rule names (Monday, the 30th) always stays. A rule that names none follows the date
 * until an occurrence was ticked, skipped or missed, and then keeps that day of the week, month or year.
 *
 * A task is as late as the latest of its days that a tick counts as over, not as the first missed one.
 */
import { type DateValue, moveDateValue, parseDateValue } from "../dates/dateValue.ts"
import { dayParts, daysBetween, isDayString, weekdayIndex } from "../dates/dayMath.ts"
import { nowDateTimeValue, todayString } from "../dates/timeZone.ts"
import { taskDateProperty, taskRepeatProperty } from "../objects/builtinProperties.ts"
import type { ObjectProperties } from "../objects/objectRecord.ts"
import {
  addRepeatInterval,
  lastDayOver,
  normalizeRepeatRule,
  type RepeatRule,
  repeatPreview,
} from "./repeatRules.ts"

interface RepeatSeries {
  readonly rule: RepeatRule
  readonly date: DateValue
  /** The day from which the rule counts. */
  readonly start: string
}

/** Null for a task that doesn't repeat. */
export const seriesOf = ({ properties }: { readonly properties: ObjectProperties }) => {
  const rule = normalizeRepeatRule(properties[taskRepeatProperty.id])
  const date = parseDateValue(properties[taskDateProperty.id]) ?? { day: todayString() }
  const { seriesStart } = properties
  // "Every three days" and "a week after it was done" name and keep no day.
  const keepsDay = rule?.unit !== "day" && rule?.basis !== "completion"
  return (
    rule && { rule, date, start: keepsDay && isDayString(seriesStart) ? seriesStart : date.day }
  )
}

/** Remembers from where a task counts that gets another date. A new rule counts from the date. */
export const keepSeries = (before: ObjectProperties, after: ObjectProperties): ObjectProperties => {
  const { seriesStart, ...others } = after
  const series = seriesOf({ properties: before })
  const moved = seriesOf({ properties: after })
  if (!series || !moved || before[taskRepeatProperty.id] !== after[taskRepeatProperty.id])
    return others
  if (before[taskDateProperty.id] === after[taskDateProperty.id]) return after
  const { rule, date, start } = series
  const isMissed = date.day < todayString()
  const isNamed = rule.weekdays?.includes(weekdayIndex(date.day)) ?? rule.monthDay
  if (!seriesStart && !isNamed && !isMissed) return after
  // Who mows on Friday for once has done it for Saturday.
  const planned = occurrenceUpTo(series, date.day).day
  return { ...after, seriesStart: moved.date.day < planned ? planned : start }
}

const longestUnit = { day: 1, week: 7, month: 31, year: 366 }

/** The latest occurrence up to a day, or else the first one, and the rule by which it goes on. */
export const occurrenceUpTo = ({ rule, start }: RepeatSeries, limit: string) => {
  // A short month doesn't change the day.
  const own: RepeatRule = { monthDay: dayParts(start)[2], ...rule }
  const until = rule.until && rule.until < limit ? rule.until : limit
  // Lists ask for each row, so all but the last few occurrences are leapt over.
  const passed = Math.floor(daysBetween(start, until) / (longestUnit[rule.unit] * rule.every)) - 2
  const near = addRepeatInterval({ ...rule, every: rule.every * Math.max(0, passed) }, start)
  return { rule: own, day: repeatPreview({ ...own, until }, near, 5000).at(-1)! }
}

/** Where lists show a repeating task. */
export const dueDate = (series: RepeatSeries): DateValue => {
  const { rule, date } = series
  const over = lastDayOver(rule, date.time, nowDateTimeValue())
  const day = over > date.day ? occurrenceUpTo(series, over).day : date.day
  return day > date.day ? parseDateValue(moveDateValue(date, day))! : date
}
