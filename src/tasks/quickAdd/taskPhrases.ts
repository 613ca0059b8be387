/** Dates, times and repeats as people write them in Chinese and English, read at a place in a text. */
import { addDays, dayFromParts, isDayString, weekdayIndex } from "#model/dates/dayMath.ts"
import type { RepeatRule, RepeatUnit } from "#model/tasks/repeatRules.ts"

/** What was read, and where it ends. */
interface Phrase<Value> {
  readonly value: Value
  readonly end: number
}

/** All patterns are sticky: they match at the place or not at all. */
export const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

// Numerals

const chineseDigits: Readonly<Record<string, number>> = {
  一: 1,
  二: 2,
  两: 2,
  三: 3,
  四: 4,
  五: 5,
  六: 6,
  七: 7,
  八: 8,
  九: 9,
}

/** "12", "十二" and "二十一"; null for what is no number, such as "三四". */
const readNumeral = (text: string): number | null => {
  if (/^\d+$/.test(text)) return Number(text)
  const parts = /^([一二两三四五六七八九])?(十)?([一二三四五六七八九])?$/.exec(text)
  if (!parts) return null
  const [, first, ten, last] = parts
  if (!ten) return first && !last ? chineseDigits[first]! : null
  return (first ? chineseDigits[first]! : 1) * 10 + (last ? chineseDigits[last]! : 0)
}

// Days

const chineseWeekdays = "一二三四五六日"

const chineseWeekday = (name: string): number =>
  chineseWeekdays.indexOf(name === "天" ? "日" : name)

const englishWeekdays = ["mon", "tue", "wed", "thu", "fri", "sat", "sun"]

type WeekChoice = "coming" | "this" | "next" | "afterNext"

const weekChoices: Readonly<Record<string, WeekChoice>> = {
  本: "this",
  这: "this",
  下: "next",
  下下: "afterNext",
}

const weekdayFrom = (today: string, weekday: number, week: WeekChoice): string => {
  const distance = weekday - weekdayIndex(today)
  switch (week) {
    case "coming":
      return addDays(today, (distance + 7) % 7)
    case "this":
      return addDays(today, distance)
    case "next":
      return addDays(today, distance + 7)
    case "afterNext":
      return addDays(today, distance + 14)
  }
}

/** In this year unless it is past, else in the next. */
const comingMonthDay = (today: string, month: number | null, day: number | null): string | null => {
  if (!month || !day) return null
  const year = Number(today.slice(0, 4))
  const [now, next] = [year, year + 1].map(each => dayFromParts(each, month, day))
  if (isDayString(now) && now >= today) return now
  return isDayString(next) ? next : null
}

type DayPattern = readonly [
  pattern: RegExp,
  read: (match: RegExpExecArray, today: string) => string | null,
]

/** In the order in which they are tried. */
const dayPatterns: readonly DayPattern[] = [
  [
    /(\d{4})-(\d{1,2})-(\d{1,2})/y,
    ([, year, month, day]) => {
      const written = dayFromParts(Number(year), Number(month), Number(day))
      return isDayString(written) ? written : null
    },
  ],
  [
    /([一二三四五六七八九十\d]{1,3})月([一二三四五六七八九十\d]{1,3})[日号]/y,
    ([, month, day], today) => comingMonthDay(today, readNumeral(month!), readNumeral(day!)),
  ],
  [
    /(\d{1,2})[-/.](\d{1,2})(?![\d:])/y,
    ([, month, day], today) => comingMonthDay(today, Number(month), Number(day)),
  ],
  [/大后天/y, (_, today) => addDays(today, 3)],
  [/后天/y, (_, today) => addDays(today, 2)],
  [/明[天日]/y, (_, today) => addDays(today, 1)],
  [/今[天日]/y, (_, today) => today],
  [
    /(下下|下|本|这)?(?:周|星期|礼拜)([一二三四五六日天])/y,
    ([, week, weekday], today) =>
      weekdayFrom(today, chineseWeekday(weekday!), week ? weekChoices[week]! : "coming"),
  ],
  [/\btoday\b/iy, (_, today) => today],
  [/\btomorrow\b/iy, (_, today) => addDays(today, 1)],
  [
    /\b(next )?(mon|tue|wed|thu|fri|sat|sun)[a-z]*\b/iy,
    ([, next, weekday], today) => {
      const index = englishWeekdays.indexOf(weekday!.toLowerCase())
      return weekdayFrom(today, index, next ? "next" : "coming")
    },
  ],
]

export const readDay = (text: string, at: number, today: string): Phrase<string> | null => {
  for (const [pattern, read] of dayPatterns) {
    const match = matchAt(pattern, text, at)
    const value = match && read(match, today)
    if (value) return { value, end: at + match[0].length }
  }
  return null
}

// Times

interface ClockTime {
  readonly hour: number
  readonly minute: number
  /** "3点" without "下午", which behind a time in the afternoon is one as well. */
  readonly isOpen?: boolean
}

const afternoonFrom: Readonly<Record<string, number>> = { 下午: 12, 傍晚: 12, 晚上: 12, 中午: 5 }

type TimePattern = readonly [pattern: RegExp, read: (match: RegExpExecArray) => ClockTime | null]

/** The first that matches decides. */
const timePatterns: readonly TimePattern[] = [
  [
    // Not the beginning of a word: "3 amps" is no time.
    /(\d{1,2})(?::(\d{2}))?\s?([ap])m(?![a-z])/iy,
    ([, written, minute, half]) => {
      const hour = Number(written)
      if (hour > 12) return null
      const isAfternoon = half!.toLowerCase() === "p"
      return { hour: (hour % 12) + (isAfternoon ? 12 : 0), minute: Number(minute ?? 0) }
    },
  ],
  [/(\d{1,2}):(\d{2})/y, ([, hour, minute]) => ({ hour: Number(hour), minute: Number(minute) })],
  [
    /(上午|早上|早晨|中午|下午|傍晚|晚上)?(\d{1,2}|[一二两三四五六七八九十]{1,3})点(?:(半)|(\d{1,2}|[一二三四五六七八九十]{1,3})分?)?/y,
    ([, period, written, half, minutes]) => {
      const hour = readNumeral(written!)
      const minute = half ? 30 : minutes ? readNumeral(minutes) : 0
      if (hour === null || minute === null) return null
      const isAfternoon = period !== undefined && hour < (afternoonFrom[period] ?? 0)
      return { hour: hour + (isAfternoon ? 12 : 0), minute, isOpen: !period }
    },
  ],
]

const readClock = (text: string, at: number): Phrase<ClockTime> | null => {
  for (const [pattern, read] of timePatterns) {
    const match = matchAt(pattern, text, at)
    if (!match) continue
    const value = read(match)
    return value && { value, end: at + match[0].length }
  }
  return null
}

/** Null when no clock shows it. */
const clockText = ({ hour, minute }: ClockTime): string | null =>
  hour <= 23 && minute <= 59
    ? `${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}`
    : null

export interface TimeSpan {
  readonly time: string
  readonly endTime?: string
}

/** A time, or two of them when the second is the later one. */
export const readTime = (text: string, at: number): Phrase<TimeSpan> | null => {
  const start = readClock(text, at)
  const time = start && clockText(start.value)
  if (!time) return null
  const link = matchAt(/\s*[-–~到至]\s*/y, text, start.end)
  const last = link && readClock(text, start.end + link[0].length)
  if (last) {
    const { hour, isOpen } = last.value
    const follows = isOpen && start.value.hour >= 12 && hour < 12
    const endTime = clockText({ ...last.value, hour: follows ? hour + 12 : hour })
    if (endTime && endTime > time) return { value: { time, endTime }, end: last.end }
  }
  return { value: { time }, end: start.end }
}

// Repeats

const workdays = [0, 1, 2, 3, 4]

const chineseRepeat =
  /(完成后\s*)?每(\d{1,3}|[一二两三四五六七八九十]{1,3})?\s*(?:(个?工作日)|([天日])|个?(?:周|星期|礼拜)([一二三四五六日天]*)|(个?月)(?:(\d{1,2}|[一二三四五六七八九十]{1,3})[号日]|(最后一天))?|年)/y

const readChineseRepeat = (match: RegExpExecArray): RepeatRule => {
  const [, after, count, workday, day, weekdays, month, monthDay, last] = match
  const basis = after ? "completion" : "calendar"
  if (workday) return { unit: "week", every: 1, basis, weekdays: workdays }
  const every = (count ? readNumeral(count) : null) ?? 1
  if (day) return { unit: "day", every, basis }
  if (weekdays !== undefined) {
    const chosen = [...new Set([...weekdays].map(chineseWeekday))].sort((a, b) => a - b)
    return { unit: "week", every, basis, ...(chosen.length > 0 && { weekdays: chosen }) }
  }
  if (!month) return { unit: "year", every, basis }
  if (last) return { unit: "month", every, basis, monthDay: "last" }
  const wanted = monthDay ? readNumeral(monthDay) : null
  return { unit: "month", every, basis, ...(wanted && wanted <= 31 && { monthDay: wanted }) }
}

const englishRepeat =
  /(after done\s+)?every\s+(?:(\d{1,3})\s+)?(weekday|mon|tue|wed|thu|fri|sat|sun|day|week|month|year)s?\b/iy

const readEnglishRepeat = ([, after, count, written]: RegExpExecArray): RepeatRule => {
  const basis = after ? "completion" : "calendar"
  const word = written!.toLowerCase()
  if (word === "weekday") return { unit: "week", every: 1, basis, weekdays: workdays }
  const every = count ? Number(count) : 1
  const weekday = englishWeekdays.indexOf(word)
  return weekday < 0
    ? { unit: word as RepeatUnit, every, basis }
    : { unit: "week", every, basis, weekdays: [weekday] }
}

export const readRepeat = (text: string, at: number): Phrase<RepeatRule> | null => {
  const chinese = matchAt(chineseRepeat, text, at)
  if (chinese) return { value: readChineseRepeat(chinese), end: at + chinese[0].length }
  const english = matchAt(englishRepeat, text, at)
  return english && { value: readEnglishRepeat(english), end: at + english[0].length }
}
