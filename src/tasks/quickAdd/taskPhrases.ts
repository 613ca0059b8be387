/**
 * Dates, times and repeats as people write them in Chinese and English, read at a place in a text.
 * Where words can also be part of a name ("2.5 kg", "sun cream", "a bit"), they are no phrase.
 */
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

const plainSigns: Readonly<Record<string, string>> = {
  週: "周",
  後: "后",
  點: "点",
  兩: "两",
  號: "号",
  禮: "礼",
  這: "这",
  個: "个",
  時: "时",
  間: "间",
  鐘: "钟",
  鍾: "钟",
  "：": ":",
  "／": "/",
  "－": "-",
  "．": ".",
  "～": "~",
}

/** The patterns know Simplified Chinese and the signs of a Western keyboard. Every letter keeps its place. */
export const toPlainSigns = (text: string): string =>
  text
    .replace(/[週後點兩號禮這個時間鐘鍾：／－．～]/g, sign => plainSigns[sign]!)
    .replace(/[０-９]/g, digit => String.fromCharCode(digit.charCodeAt(0) - 0xfee0))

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

const englishWeekday = (name: string): number =>
  ["mon", "tue", "wed", "thu", "fri", "sat", "sun"].indexOf(name.slice(0, 3).toLowerCase())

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

const readEnglishWeekday = ([, next, weekday]: RegExpExecArray, today: string): string =>
  weekdayFrom(today, englishWeekday(weekday!), next ? "next" : "coming")

/** In this year unless it is past, else in the next. */
const comingMonthDay = (today: string, month: number | null, day: number | null): string | null => {
  if (!month || !day) return null
  const year = Number(today.slice(0, 4))
  const [now, next] = [year, year + 1].map(each => dayFromParts(each, month, day))
  if (isDayString(now) && now >= today) return now
  return isDayString(next) ? next : null
}

/** What stands around a phrase. */
interface PhrasePlace {
  /** The words of the title before it. */
  readonly before: string
  /** Such as "on", when one belongs to it. */
  readonly prefix: string
  /** Nothing follows it, or only another phrase. */
  readonly isLast: boolean
}

interface DayPattern {
  readonly pattern: RegExp
  readonly read: (match: RegExpExecArray, today: string) => string | null
  /** Left out where it's always a day. */
  readonly counts?: (place: PhrasePlace) => boolean
}

const clockAhead = String.raw`(?=[早晚]\s*(?:\d{1,2}|[一二两三四五六七八九十]{1,3})[点:])`

const readMonthDay = ([, month, day]: RegExpExecArray, today: string): string | null =>
  comingMonthDay(today, Number(month), Number(day))

/** "2-3天内", "1.5小时" and "5-10 minutes" are amounts. */
const unit = String.raw`\s?(?:[个天人次年岁页杯斤克米升元块]|周(?![一二三四五六日天末])|小时|分钟|公[里斤]|(?:kg|g|km|m|ml|l|h|hours?|min|minutes?|days?|weeks?|people|cups?)\b)`

/** Neither a part of a longer number ("1.2.3") nor of a range ("3/10-3/12"); "7-11" is a shop. */
const monthDayPattern = (sign: string): RegExp =>
  new RegExp(
    String.raw`(?<!\d[-/.:])(?!7-11)(\d{1,2})${sign}(\d{1,2})(?![\d:]|[-/.]\d|${unit})`,
    "iy",
  )

/** In the order in which they are tried. */
const dayPatterns: readonly DayPattern[] = [
  {
    pattern: /(\d{4})(?:([-/.])(\d{1,2})\2(\d{1,2})(?!\d)|年(\d{1,2})月(\d{1,2})[日号]?)/y,
    read: ([, year, , ...parts]) => {
      const [month, day] = parts.filter(Boolean).map(Number)
      const written = dayFromParts(Number(year), month!, day!)
      return isDayString(written) ? written : null
    },
  },
  {
    pattern: /(?<!\d年)([一二三四五六七八九十\d]{1,3})月([一二三四五六七八九十\d]{1,3})[日号]/y,
    read: ([, month, day], today) => comingMonthDay(today, readNumeral(month!), readNumeral(day!)),
  },
  {
    pattern: monthDayPattern("/"),
    read: readMonthDay,
    counts: ({ before, prefix, isLast }) => !before || prefix !== "" || isLast,
  },
  {
    // "Read pages 10-12" and "upgrade to 2.5" are no days.
    pattern: monthDayPattern("[-.]"),
    read: readMonthDay,
    counts: ({ before, prefix, isLast }) =>
      !before || prefix !== "" || (isLast && !/[a-z]$/i.test(before)),
  },
  { pattern: /大后天/y, read: (_, today) => addDays(today, 3) },
  { pattern: /后天/y, read: (_, today) => addDays(today, 2) },
  {
    pattern: /(\d{1,3}|[一二两三四五六七八九十]{1,3})天后/y,
    read: ([, count], today) => {
      const days = readNumeral(count!)
      return days === null ? null : addDays(today, days)
    },
  },
  {
    // Names are written with it: "看今日头条".
    pattern: /[今明]日/y,
    read: ([written], today) => addDays(today, written.startsWith("明") ? 1 : 0),
    counts: ({ before, isLast }) => !before || isLast,
  },
  // In "今晚8点" the evening belongs to the time.
  {
    pattern: new RegExp(`明(?:天|${clockAhead}|[早晚])`, "y"),
    read: (_, today) => addDays(today, 1),
  },
  { pattern: new RegExp(`今(?:天|${clockAhead}|[早晚])`, "y"), read: (_, today) => today },
  {
    pattern: /(?<!上|上个)(?:(下下|下|本|这)个?)?(?:周|星期|礼拜)([一二三四五六日天])/y,
    read: ([, week, weekday], today) =>
      weekdayFrom(today, chineseWeekday(weekday!), week ? weekChoices[week]! : "coming"),
  },
  { pattern: /\btoday\b/iy, read: (_, today) => today },
  { pattern: /\btomorrow\b/iy, read: (_, today) => addDays(today, 1) },
  {
    pattern:
      /(?<!\b(?:last|the) )\b(?:(next)|this )?\s?(mon(?:day)?|tue(?:s(?:day)?)?|wed(?:s|nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|saturday|sunday)\b/iy,
    read: readEnglishWeekday,
  },
  {
    // "Buy sun cream"
    pattern: /(?<!\b(?:last|the) )\b(?:(next)|this )?\s?(sat|sun)\b/iy,
    read: readEnglishWeekday,
    counts: ({ prefix, isLast }) => isLast || (prefix !== "" && !/^on/i.test(prefix)),
  },
]

/** Null as well where the same words can mean something else. */
export const readDay = (
  text: string,
  at: number,
  today: string,
  place?: (end: number) => PhrasePlace,
): Phrase<string> | null => {
  for (const { pattern, read, counts } of dayPatterns) {
    const match = matchAt(pattern, text, at)
    const value = match && read(match, today)
    if (!value) continue
    const end = at + match[0].length
    if (!counts || !place || counts(place(end))) return { value, end }
  }
  return null
}

/** "周一到周五" and "Monday to Friday": where it ends. A task has one day, so all of it is a name. */
export const readDayRange = (text: string, at: number, today: string): number | null => {
  const start = readDay(text, at, today)
  const link = start && matchAt(/\s*(?:[-–~到至]|\bto\b)\s*/iy, text, start.end)
  if (!link) return null
  const from = start.end + link[0].length
  const day = matchAt(/\d{1,2}[日号]/y, text, from)
  return day ? from + day[0].length : (readDay(text, from, today)?.end ?? null)
}

// Times

interface ClockTime {
  readonly hour: number
  readonly minute: number
  /** "3点" without "下午", which behind a time in the afternoon is one as well. */
  readonly isOpen?: boolean
}

/** Up to which hour a time of the afternoon or evening is meant. */
const afternoonUntil: Readonly<Record<string, number>> = {
  下午: 12,
  傍晚: 12,
  晚上: 12,
  晚: 12,
  中午: 5,
}

const quarters: Readonly<Record<string, number>> = { 半: 30, 一刻: 15, 三刻: 45 }

/** "一点" is also "a bit" and "三点建议" three points: the clock is meant where nothing else can be. */
const isHour = (match: RegExpExecArray): boolean => {
  const [written, period, hour, exact, quarter, minutes] = match
  if (exact || quarter || minutes || (period && period.length > 1)) return true
  const before = match.input.slice(0, match.index)
  const after = match.input.slice(match.index + written.length)
  if (/^(?:建议|意见|要求|理由|原因|想法|内容|问题|总结|经验|感想|收获|注意)/.test(after))
    return false
  if (hour !== "一") return true
  const isRange = /^\s*[-–~到至]\s*(?:\d|[一二两三四五六七八九十]+点)/.test(after)
  return isRange || (!period && /(?:[天日号]|周[一二三四五六])\s*$/.test(before))
}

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
    /(?:(上午|早上|早晨|凌晨|中午|下午|傍晚|晚上|早|晚)\s*)?(\d{1,2}|[一二两三四五六七八九十]{1,3})(?:点(钟|整)?|:(?=\d{2}))(?:(半|[一三]刻)|(\d{1,2}|[一二三四五六七八九十]{1,3})分?)?/y,
    match => {
      const [, period, written, , quarter, minutes] = match
      const hour = readNumeral(written!)
      const minute = quarter ? quarters[quarter]! : minutes ? readNumeral(minutes) : 0
      if (hour === null || minute === null || !isHour(match)) return null
      const isAfternoon = period !== undefined && hour < (afternoonUntil[period] ?? 0)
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

/** "整理每月账单": bills of that kind. Who means the repeat sets it apart, or writes "每天". */
const isRepeatInName = ({ 0: written, index, input }: RegExpExecArray): boolean =>
  /^每[日周月年]$/.test(written) &&
  /\p{Script=Han}$/u.test(input.slice(0, index)) &&
  /^\p{Script=Han}/u.test(input.slice(index + written.length))

/** "每周一次" is once a week, not on Mondays. */
const chineseRepeat =
  /(完成后\s*)?每(\d{1,3}|[一二两三四五六七八九十]{1,3})?\s*(?:(个?工作日)|([天日]|(?=[早晚]\s*[\d一二两三四五六七八九十]))|个?(?:周|星期|礼拜)(?:([一二三四五六])[到至~-](?:周|星期|礼拜)?([二三四五六日天])|(末)|((?:(?:[、,，和及](?:周|星期|礼拜)?)?[一二三四五六日天](?!次))*))|(个?月)(?:(\d{1,2}|[一二三四五六七八九十]{1,3})[号日]|(最后一天))?|年)(?:一次)?/y

const readChineseRepeat = (match: RegExpExecArray): RepeatRule => {
  const [, after, count, workday, day, first, last, weekend, weekdays, month, monthDay, lastDay] =
    match
  const basis = after ? "completion" : "calendar"
  if (workday) return { unit: "week", every: 1, basis, weekdays: workdays }
  const every = (count ? readNumeral(count) : null) ?? 1
  if (day !== undefined) return { unit: "day", every, basis }
  if (weekend) return { unit: "week", every, basis, weekdays: [5] }
  if (first && last) {
    const [from, to] = [chineseWeekday(first), chineseWeekday(last)]
    const chosen = [0, 1, 2, 3, 4, 5, 6].filter(each => each >= from && each <= to)
    return { unit: "week", every, basis, ...(chosen.length > 0 && { weekdays: chosen }) }
  }
  if (weekdays !== undefined) {
    const named = weekdays.match(/[一二三四五六日天]/g) ?? []
    const chosen = [...new Set(named.map(chineseWeekday))].sort((a, b) => a - b)
    return { unit: "week", every, basis, ...(chosen.length > 0 && { weekdays: chosen }) }
  }
  if (!month) return { unit: "year", every, basis }
  if (lastDay) return { unit: "month", every, basis, monthDay: "last" }
  const wanted = monthDay ? readNumeral(monthDay) : null
  return { unit: "month", every, basis, ...(wanted && wanted <= 31 && { monthDay: wanted }) }
}

const weekdayName =
  "(?:mon(?:day)?|tue(?:sday)?|wed(?:nesday)?|thu(?:rsday)?|fri(?:day)?|sat(?:urday)?|sun(?:day)?)s?"

const englishRepeat = new RegExp(
  String.raw`(after done\s+)?every\s+(?:(\d{1,3})\s+)?(?:(weekday|day|week|month|year)s?|(${weekdayName}(?:(?:,\s*|\s+and\s+|,\s*and\s+)${weekdayName})*))\b`,
  "iy",
)

const readEnglishRepeat = ([, after, count, unit, days]: RegExpExecArray): RepeatRule => {
  const basis = after ? "completion" : "calendar"
  const word = unit?.toLowerCase()
  if (word === "weekday") return { unit: "week", every: 1, basis, weekdays: workdays }
  const every = count ? Number(count) : 1
  if (word) return { unit: word as RepeatUnit, every, basis }
  const named = days!.split(/,\s*(?:and\s+)?|\s+and\s+/i).map(englishWeekday)
  return { unit: "week", every, basis, weekdays: [...new Set(named)].sort((a, b) => a - b) }
}

const repeatWords: Readonly<Record<string, RepeatUnit>> = {
  daily: "day",
  weekly: "week",
  monthly: "month",
  yearly: "year",
}

/** "Pay the rent monthly" repeats, a "Monthly report" has that name. */
const readRepeatWord = (
  text: string,
  at: number,
  place?: (end: number) => PhrasePlace,
): Phrase<RepeatRule> | null => {
  const match = matchAt(/(?:daily|weekly|monthly|yearly)\b/iy, text, at)
  if (!match) return null
  const end = at + match[0].length
  const around = place?.(end)
  if (around && !(around.before && around.isLast)) return null
  const unit = repeatWords[match[0].toLowerCase()]!
  return { value: { unit, every: 1, basis: "calendar" }, end }
}

export const readRepeat = (
  text: string,
  at: number,
  place?: (end: number) => PhrasePlace,
): Phrase<RepeatRule> | null => {
  const chinese = matchAt(chineseRepeat, text, at)
  if (chinese && isRepeatInName(chinese)) return null
  if (chinese) return { value: readChineseRepeat(chinese), end: at + chinese[0].length }
  const english = matchAt(englishRepeat, text, at)
  if (english) return { value: readEnglishRepeat(english), end: at + english[0].length }
  return readRepeatWord(text, at, place)
}
