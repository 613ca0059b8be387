/** Reads times and repeat rules as people write them in Chinese and English. */
import {
  type RepeatRule,
  type RepeatUnit,
  repeatUnits,
  workdays,
} from "#model/tasks/repeatRules.ts"
import {
  amountUnit,
  chineseWeekday,
  englishMonth,
  englishWeekday,
  type PhrasePlace,
} from "./dayPhrases.ts"
import { matchAt, type Phrase, readNumeral } from "./readPhrases.ts"

// Times

interface ClockTime {
  readonly hour: number
  readonly minute: number
  /**
   * The half of the day is open, as in "3点" without "下午". After a time in the afternoon
   * it means the afternoon, too.
   */
  readonly isOpen?: boolean
}

/** The hours to which each word for an afternoon or evening adds twelve. "深夜1点" stays as it is. */
const afternoonHours: Readonly<Record<string, readonly [from: number, until: number]>> = {
  下午: [0, 12],
  午后: [0, 12],
  傍晚: [0, 12],
  晚上: [0, 12],
  晚间: [0, 12],
  晚: [0, 12],
  夜晚: [6, 12],
  夜里: [6, 12],
  夜间: [6, 12],
  半夜: [6, 12],
  深夜: [6, 12],
  中午: [0, 5],
}

const periodWord = `(?:(上午|早上|[早清凌]晨|${Object.keys(afternoonHours).join("|")}|早)\\s*)?`

const quarters: Readonly<Record<string, number>> = { 半: 30, 一刻: 15, 三刻: 45 }

/** Whether the words mean an hour. "一点" is also "a bit", and "三点建议" are three points. */
const isHour = (match: RegExpExecArray): boolean => {
  const [written, period, hour, exact, quarter, minutes] = match
  if (exact || quarter || minutes || (period && period.length > 1)) return true
  const before = match.input.slice(0, match.index)
  const after = match.input.slice(match.index + written.length)
  if (/^(?:[档檔]|建议|意见|要求|理由|原因|想法|内容|问题|总结|经验|感想|收获|注意)/.test(after))
    return false
  if (hour !== "一") return true
  const isRange = /^\s*[-–~到至]\s*(?:\d|[一二两三四五六七八九十]+点)/.test(after)
  return isRange || (!period && /(?:[天日号]|周[一二三四五六])\s*$/.test(before))
}

const inPeriod = (hour: number, period = ""): number => {
  const [from, until] = afternoonHours[period] ?? [0, 0]
  return hour >= from && hour < until ? hour + 12 : hour
}

type TimePattern = readonly [pattern: RegExp, read: (match: RegExpExecArray) => ClockTime | null]

const fromHalfDay = (hour: number, half: string): number =>
  (hour % 12) + (half.toLowerCase() === "p" ? 12 : 0)

/** The patterns for times. The first one that matches counts. */
const timePatterns: readonly TimePattern[] = [
  [
    // In "9-10am" and "11-1pm", the second time says which half of the day is meant.
    /(\d{1,2})(?:[:.](\d{2}))?(?=\s?(?:[-–~]|to\s)\s?(\d{1,2})(?:[:.]\d{2})?\s?([ap])m(?![a-z]))/iy,
    ([, written, minute, end, half]) => {
      const hours = [Number(written), Number(end)].map(hour => fromHalfDay(hour, half!))
      const hour = hours[0]! > hours[1]! ? (hours[0]! + 12) % 24 : hours[0]!
      return Number(written) > 12 ? null : { hour, minute: Number(minute ?? 0) }
    },
  ],
  [
    // The British write "3.10pm". Excludes words that begin like this: "3 amps".
    /(\d{1,2})(?:[:.](\d{2}))?\s?([ap])m(?![a-z])/iy,
    ([, written, minute, half]) => {
      const hour = Number(written)
      if (hour > 12) return null
      return { hour: fromHalfDay(hour, half!), minute: Number(minute ?? 0) }
    },
  ],
  [/(\d{1,2}):(\d{2})/y, ([, hour, minute]) => ({ hour: Number(hour), minute: Number(minute) })],
  [
    new RegExp(
      String.raw`${periodWord}(\d{1,2}|[一二两三四五六七八九十]{1,3})(?:点(钟|整)?|:(?=\d{2}))(?:(半|[一三]刻)|((?:\d{1,2}|[一二三四五六七八九十]{1,3})(?=分)|(?:\d{2}|[一二三四五六七八九十]{2,3})(?![\d个人位号]))分?)?`,
      "y",
    ),
    match => {
      const [, period, written, , quarter, minutes] = match
      const hour = readNumeral(written!)
      const minute = quarter ? quarters[quarter]! : minutes ? readNumeral(minutes) : 0
      if (hour === null || minute === null || !isHour(match)) return null
      // Midnight after an evening belongs to the next day.
      if (hour === 12 && /[晚夜]/.test(period ?? "")) return null
      return { hour: inPeriod(hour, period), minute, isOpen: !period }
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

/** The time as text. Null if no clock shows it. */
const clockText = ({ hour, minute }: ClockTime): string | null =>
  hour <= 23 && minute <= 59
    ? `${String(hour).padStart(2, "0")}:${String(minute).padStart(2, "0")}`
    : null

export interface TimeSpan {
  readonly time: string
  /** An end that isn't later than the start is on the next day. */
  readonly endTime?: string
  /** Only if it is written. */
  readonly endDay?: string
}

/** The times that stand for parts of the day. */
const hoursOfParts: readonly (readonly [words: RegExp, time: string])[] = [
  [/morning|早/i, "09:00"],
  [/afternoon/i, "15:00"],
  [/evening|night|晚/i, "20:00"],
]

/** The time for "tomorrow evening" or "今晚". Undefined if no part of the day is named. */
export const hourOfPart = (phrase: string): string | undefined =>
  hoursOfParts.find(([words]) => words.test(phrase))?.[1]

/** Whether the half of the day is open: "tonight at 8:30" is 20:30, but "8:30am" stays. */
export const isHalfOpen = (time: string): boolean => !/[ap]m|[早晚晨午夜]/i.test(time)

export const toAfternoon = ({ time, endTime, endDay }: TimeSpan): TimeSpan => {
  const later = (clock: string) =>
    clock < "12" ? `${Number(clock.slice(0, 2)) + 12}${clock.slice(2)}` : clock
  const start = later(time)
  if (!endTime) return { time: start }
  if (endDay) return { time: start, endTime, endDay }
  const end = later(endTime)
  // "Tonight 11-12:30" ends after midnight.
  return { time: start, endTime: end > start ? end : endTime.replace(/^12/, "00") }
}

/** The first hour of "9-9:30" and "下午3-5点". What follows shows that it is a time. */
const bareStart = new RegExp(String.raw`${periodWord}(\d{1,2})(?=[-–~到至]|\s(?:to|until)\s)`, "iy")

const readBareStart = (text: string, at: number): Phrase<ClockTime> | null => {
  const match = matchAt(bareStart, text, at)
  if (!match) return null
  const value = { hour: inPeriod(Number(match[2]), match[1]), minute: 0, isOpen: !match[1] }
  return { value, end: at + match[0].length }
}

/** The last hour of "9:30-10". What follows it decides: "10:30-2 people" has no second time. */
const bareEnd = new RegExp(
  String.raw`(?<=[\dm点][-–~])(\d{1,2})(?![\d:.%/\p{L}-]|${amountUnit})`,
  "iuy",
)

const readBareEnd = (text: string, at: number): Phrase<ClockTime> | null => {
  const match = matchAt(bareEnd, text, at)
  return (
    match && {
      value: { hour: Number(match[1]), minute: 0, isOpen: true },
      end: at + match[0].length,
    }
  )
}

export const rangeLink = /\s*(?:[-–~到至]|(?:to|until)\s)\s*/iy

/** Reads a time, or a span if a second time follows. */
export const readTime = (text: string, at: number): Phrase<TimeSpan> | null => {
  const clock = readClock(text, at)
  const start = clock ?? readBareStart(text, at)
  const time = start && clockText(start.value)
  if (!time) return null
  const link = matchAt(rangeLink, text, start.end)
  const lastAt = link ? start.end + link[0].length : at
  const last = link && (readClock(text, lastAt) ?? (clock && readBareEnd(text, lastAt)))
  if (last) {
    const { hour, isOpen } = last.value
    const isMorning = start.value.hour < 12
    const written = text.slice(lastAt, last.end)
    // "11-1:30", "12:30-1:30", "9:00-5:00" and "下午3:30-5:00" end after noon, but "15:30-5:00" doesn't.
    const hasHalfDays = start.value.hour <= 12 || !isHalfOpen(text.slice(at, start.end))
    const isBare = !clock || !(hasHalfDays ? /^0|点|[ap]m/i : /[:点]|[ap]m/i).test(written)
    const isEarlier = isBare && hour < start.value.hour
    const follows = ((isOpen && !isMorning) || isEarlier) && hour < 12
    const endTime = clockText({ ...last.value, hour: follows ? hour + 12 : hour })
    if (endTime && endTime > time) return { value: { time, endTime }, end: last.end }
    // "20:45-07:45" ends on the next day. "9点到5点" could be meant otherwise.
    const nextTime = isOpen && isMorning ? null : clockText(last.value)
    if (nextTime) return { value: { time, endTime: nextTime }, end: last.end }
  }
  return clock && { value: { time }, end: clock.end }
}

/**
 * The end of a span that isn't understood, such as "between 9 and 10:30". Reading half of it would
 * be wrong.
 */
export const readUnclearRange = (text: string, at: number): number | null => {
  const start = matchAt(/\d{1,2}(?:[-–~到至]|\s(?:to|until|and|or)\s)/iy, text, at)
  if (!start || readTime(text, at)) return null
  return readClock(text, at + start[0].length)?.end ?? null
}

/** The end of several times, as in "8am and 8pm". A task has only one time, so they stay in the title. */
export const readSeveralTimes = (text: string, at: number): number | null => {
  const first = readTime(text, at)
  const link = first && matchAt(/\s*(?:[、和或&]|\b(?:and|or)\b)\s*/iy, text, first.end)
  return link ? (readTime(text, first.end + link[0].length)?.end ?? null) : null
}

// Repeats

/**
 * Whether the repeat is part of a name, as in "整理每月账单". To repeat a task, people
 * separate the words or write "每天".
 */
const isRepeatInName = ({ 0: written, index, input }: RegExpExecArray): boolean =>
  /^每[日周月年]$/.test(written) &&
  /\p{Script=Han}$/u.test(input.slice(0, index)) &&
  /^\p{Script=Han}/u.test(input.slice(index + written.length))

/** "每周一次" means once a week, and not on Mondays. "每周一三点" means three o'clock on Mondays. */
const chineseRepeat =
  /(完成后\s*)?每(\d{1,3}|[一二两三四五六七八九十]{1,3})?\s*(?:((?:个|周的?)?工作日)|([天日]|(?=[早晚]\s*[\d一二两三四五六七八九十]))|个?(?:周|星期|礼拜)(?:([一二三四五六])[到至~-](?:周|星期|礼拜)?([二三四五六日天])|(末)|((?:(?:[、,，/和及]|[、,，/和及\s]?每?(?:周|星期|礼拜))?[一二三四五六日天](?!次|(?<=一)起(?![床草])|本书|篇|(?<=日)程|(?<=[一二三四五六]{2})点|(?<=[一二三四五六]二)十[一二三]?点))*))|(个?月)(?:的?(\d{1,2}|[一二三四五六七八九十]{1,3})(?:[号日]|(?<=\d)(?=前|\s(?!次)|$))|(最后一天|月?[底末]))?(?![初第]|[上中下]旬|最后|\d{1,2}[号日、到至~-]|[、,，和及到至~-]\d)|年(?!\s?(?:[初底末春夏秋冬寒暑]|\d{1,2}月(?!\d)|[一二三四五六七八九十]{1,2}月(?![一二三四五六七八九十])|[一-鿿]{1,2}节|元旦|中秋|国庆|生日)))(?:一次|左右|[之以]?前(?![往台端去面后期夕天任妻男女几半一二两三四五六七八九十\d]))?/y

/** A weekly rule for these days, which may be in any order and occur twice. */
const weekly = (
  every: number,
  basis: RepeatRule["basis"],
  days: readonly number[] = [],
): RepeatRule => {
  const weekdays = [...new Set(days)].sort((a, b) => a - b)
  return { unit: "week", every, basis, ...(weekdays.length > 0 && { weekdays }) }
}

const readChineseRepeat = (match: RegExpExecArray): RepeatRule => {
  const [, after, count, workday, day, first, last, weekend, weekdays, month, monthDay, lastDay] =
    match
  const basis = after ? "completion" : "calendar"
  if (workday) return weekly(1, basis, workdays)
  const every = (count ? readNumeral(count) : null) ?? 1
  if (day !== undefined) return { unit: "day", every, basis }
  if (weekend) return weekly(every, basis, [5])
  if (first && last) {
    const [from, to] = [chineseWeekday(first), chineseWeekday(last)]
    const between = [0, 1, 2, 3, 4, 5, 6].filter(each => each >= from && each <= to)
    return weekly(every, basis, between)
  }
  if (weekdays !== undefined) {
    return weekly(every, basis, weekdays.match(/[一二三四五六日天]/g)?.map(chineseWeekday))
  }
  if (!month) return { unit: "year", every, basis }
  if (lastDay) return { unit: "month", every, basis, monthDay: "last" }
  const wanted = monthDay ? readNumeral(monthDay) : null
  return { unit: "month", every, basis, ...(wanted && wanted <= 31 && { monthDay: wanted }) }
}

const weekdayName =
  "(?:mon(?:day)?|tue(?:sday)?|wed(?:nesday)?|thur?(?:sday)?|fri(?:day)?|sat(?:urday)?|sun(?:day)?)s?"

/** The numbers of these words are their indexes, from "two" on. */
const countWords = ["other", "second", "two", "three", "four", "five", "six"]

const weekdayNames = String.raw`${weekdayName}(?:(?:,\s*|\s+and\s+|,\s*and\s+|\s*[/&]\s*)(?:every\s+)?${weekdayName})*`

const englishRepeat = new RegExp(
  String.raw`(after done\s+)?every\s+(?:(\d{1,3}|${countWords.join("|")})\s+)?(?:(weekday|weekend|${repeatUnits.join("|")})s?|(?=(?:morning|afternoon|evening|night)\b)|(${weekdayNames}))\b`,
  "iy",
)

const readWeekdayNames = (names: string): number[] =>
  names.match(new RegExp(weekdayName, "gi"))!.map(englishWeekday)

const readEnglishRepeat = ([, after, count, unit, days]: RegExpExecArray): RepeatRule => {
  const basis = after ? "completion" : "calendar"
  const word = unit?.toLowerCase()
  if (word === "weekday") return weekly(1, basis, workdays)
  const counted = countWords.indexOf(count?.toLowerCase() ?? "")
  const every = counted < 0 ? Number(count ?? 1) : Math.max(counted, 2)
  if (word === "weekend") return weekly(every, basis, [5])
  // "Every morning" names no unit.
  if (!days) return { unit: repeatUnits.find(unit => unit === word) ?? "day", every, basis }
  return weekly(every, basis, readWeekdayNames(days))
}

/** The days of "every week on Mondays" and "every month by the 5th". */
const dayOfWeek = new RegExp(String.raw`\s+(?:on\s+)?(${weekdayNames})\b`, "iy")
const dayOfMonth =
  /\s+(?:(?:on|by|before)\s+)?(?:the\s+)?(?:(\d|[12]\d|3[01])(?:st|nd|rd|th)|last\s+day|end)\b/iy

/** Days that no rule can name: "every month on the second Tuesday". */
const unclearDay = new RegExp(
  String.raw`\s+(?:of\s+(?:the|each|every)\s+month\b|(?:on\s+)?(?:the\s+)?(?:(?:first|second|third|fourth|last|\d(?:st|nd|rd|th))\s+${weekdayName}\b|\d{1,2}(?:st|nd|rd|th)\s*(?:[,&/-]|and\b|or\b|to\b)\s*(?:the\s+)?\d))`,
  "iy",
)

/** In "every year in May", the task isn't meant for today. "Every day in May" may begin today. */
const partOfYear = new RegExp(
  String.raw`\s+(?:(?:in|at|around|before|after)\s+)?(?:the\s+)?(?:${englishMonth}\b(?!\.?\s\d)|(?:spring|summer|autumn|fall|winter|christmas|easter)\b)`,
  "iy",
)

/** Adds the day that follows a rule. Null if only half of it would be understood. */
const withDayAfter = (
  text: string,
  { value, end }: Phrase<RepeatRule>,
): Phrase<RepeatRule> | null => {
  const { unit, every, basis, weekdays } = value
  const isRare = unit === "month" || unit === "year"
  if (matchAt(unclearDay, text, end) || (isRare && matchAt(partOfYear, text, end))) return null
  const week = unit === "week" && !weekdays && matchAt(dayOfWeek, text, end)
  if (week) {
    return { value: weekly(every, basis, readWeekdayNames(week[1]!)), end: end + week[0].length }
  }
  const month = unit === "month" && matchAt(dayOfMonth, text, end)
  if (!month) return { value, end }
  const monthDay = month[1] ? Number(month[1]) : "last"
  return { value: { ...value, monthDay }, end: end + month[0].length }
}

/** The Chinese words for a unit stand in `chineseRepeat`. */
const repeatWords: Readonly<Record<RepeatUnit, string>> = {
  day: "daily",
  week: "weekly",
  month: "monthly",
  year: "yearly",
}

const repeatWord = new RegExp(String.raw`(?:${Object.values(repeatWords).join("|")})\b`, "iy")

/** Reads "pay the rent monthly" as a repeat, but not "Monthly report", which is a name. */
const readRepeatWord = (
  text: string,
  at: number,
  place?: (end: number) => PhrasePlace,
): Phrase<RepeatRule> | null => {
  const match = matchAt(repeatWord, text, at)
  if (!match) return null
  const end = at + match[0].length
  const around = place?.(end)
  if (around && !(around.before && around.isLast)) return null
  const word = match[0].toLowerCase()
  const unit = repeatUnits.find(each => repeatWords[each] === word)!
  return withDayAfter(text, { value: { unit, every: 1, basis: "calendar" }, end })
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
  if (english) {
    return withDayAfter(text, { value: readEnglishRepeat(english), end: at + english[0].length })
  }
  return readRepeatWord(text, at, place)
}
