/** The words that name days, times and repeats in a typed task, in Chinese and English. */
import {
  addDays,
  dayFromParts,
  dayInMonth,
  dayParts,
  isDayString,
  weekdayIndex,
} from "#model/dates/dayMath.ts"
import { type RepeatRule, type RepeatUnit, workdays } from "#model/tasks/repeatRules.ts"

/** Traditional signs, each before the simplified one that the tables have. */
const plainSigns = "週周後后點点兩两號号禮礼這这個个時时間间裡里裏里鐘钟從从"

const traditionalSigns = new RegExp(`[${plainSigns.replace(/.(.)/g, pair => pair[0]!)}]`, "g")

/** Writes a line with the signs of the tables. Every letter keeps its place. */
export const toPlainSigns = (text: string): string =>
  text
    .replace(traditionalSigns, sign => plainSigns.charAt(plainSigns.indexOf(sign) + 1))
    .replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))

interface Row<Value> {
  readonly pattern: RegExp
  /** Null if the words name nothing, like "2-30". */
  readonly read: (match: readonly string[], today: string, locale?: string) => Value | null
  /** Whether the words are mostly an amount or a name, and count only beside another phrase. */
  readonly isWeak: boolean
}

/** Letters and digits behind a phrase make it part of a longer word: "Monthly", "Monday.com". */
const wordEnd = String.raw`(?!(?<=[\p{Script=Latin}\d]\.?)\.?[\p{Script=Latin}\d])`

const row = <Value>(words: string, read: Row<Value>["read"], isWeak = false): Row<Value> => ({
  pattern: new RegExp(`(?:${words})${wordEnd}`, "iuy"),
  read,
  isWeak,
})

export const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

export interface Read<Value> {
  readonly value: Value
  readonly end: number
  readonly isWeak: boolean
}

/** Reads the words that begin at exactly this place. */
export const readRow = <Value>(
  table: readonly Row<Value>[],
  text: string,
  at: number,
  today = "",
  locale?: string,
): Read<Value> | null => {
  for (const { pattern, read, isWeak } of table) {
    const match = matchAt(pattern, text, at)
    const value = match && read(match, today, locale)
    if (value !== null) return { value, end: at + match![0].length, isWeak }
  }
  return null
}

const oneToTen = "一二三四五六七八九十"
const number = `(\\d{1,3}|[两${oneToTen}]{1,3})`

/** Reads "12", "十二" and "二十一". Not a number for anything else, such as "三四". */
const numberOf = (written: string): number => {
  const digits = written.replace("两", "二").replace(/^十/, "一十")
  const [, tens, units] = /^(?:(.)十)?([^十])?$/.exec(digits) ?? []
  if (/\d/.test(written)) return Number(written)
  if (!tens && !units) return Number.NaN
  return (tens ? 10 * (oneToTen.indexOf(tens) + 1) : 0) + (units ? oneToTen.indexOf(units) + 1 : 0)
}

// Days

const weekdayNames = ["mon一", "tue二", "wed三", "thu四", "fri五", "sat六", "sun日天"]

const weekdayOf = (name: string): number =>
  weekdayNames.findIndex(names => names.includes(name.slice(0, 3).toLowerCase()))

const week = "(?:周|星期|礼拜)"
const weekday =
  "(?:mon(?:day)?|tue(?:s(?:day)?)?|wed(?:s|nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|sat(?:urday)?|sun(?:day)?)"

const monthNames = "jan feb mar apr may jun jul aug sep oct nov dec".split(" ")
const month =
  "(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)"

const monthOf = (name: string): number => monthNames.indexOf(name.slice(0, 3).toLowerCase()) + 1

const realDay = (year: number, month: number, day: number): string | null => {
  const written = dayFromParts(year, month, day)
  return isDayString(written) ? written : null
}

/** The day in this year, or in the next one if it is past. */
const comingDay = (today: string, month: number, day: number, year?: string): string | null => {
  if (year) return realDay(Number(year.padStart(4, "20")), month, day)
  const [thisYear] = dayParts(today)
  const now = realDay(thisYear, month, day)
  return now && now >= today ? now : realDay(thisYear + 1, month, day)
}

/** The first such day of a month from today on. */
const comingMonthDay = (today: string, day: number): string | null => {
  const [year, month] = dayParts(today)
  const days = [month, month + 1, month + 2].map(each =>
    realDay(year + (each > 12 ? 1 : 0), each > 12 ? each - 12 : each, day),
  )
  return days.find(each => each !== null && each >= today) ?? null
}

/** Whether people there write 31/12. */
const isDayFirst = (locale?: string): boolean =>
  new Intl.DateTimeFormat(locale).format(new Date(2001, 11, 31)).startsWith("31")

/** The day of "3/10", in the order of the region. */
const regionalDay = ([, a, b, year]: readonly string[], today: string, locale?: string) =>
  isDayFirst(locale)
    ? comingDay(today, Number(b), Number(a), year)
    : comingDay(today, Number(a), Number(b), year)

/** Weeks from the present one. */
const weekChoices: Readonly<Record<string, number>> = { 本: 0, 这: 0, 下: 1, next: 1, 下下: 2 }

const dayInWeek = (today: string, name: string, choice?: string): string => {
  const distance = weekdayOf(name) - weekdayIndex(today)
  const weeks = weekChoices[choice?.toLowerCase() ?? ""]
  return addDays(today, weeks === undefined ? (distance + 7) % 7 : distance + 7 * weeks)
}

const day = String.raw`(\d{1,2})(?!:\d)`
const ordinal = "(?:st|nd|rd|th)"

export const days: readonly Row<string>[] = [
  row(`(?<=[\\d日号]\\s?)\\(${week}?([一二三四五六日天])\\)`, ([, name], today) =>
    dayInWeek(today, name!),
  ),
  row(String.raw`(\d{4})[-/.年]${day}[-/.月]${day}[日号]?`, ([, year, month, day]) =>
    realDay(Number(year), Number(month), Number(day)),
  ),
  row(String.raw`${day}/${day}/(\d{4}|\d{2})`, regionalDay),
  row(String.raw`${day}\.${day}\.(\d{4})?`, ([, day, month, year], today) =>
    comingDay(today, Number(month), Number(day), year),
  ),
  row(`(?:([今明后])年)?${number}月${number}[日号]?`, ([, year, month, day], today) =>
    comingDay(
      today,
      numberOf(month!),
      numberOf(day!),
      year && String(dayParts(today)[0] + "今明后".indexOf(year)),
    ),
  ),
  row(`${day}[./]${day}[日号]`, ([, month, day], today) =>
    comingDay(today, Number(month), Number(day)),
  ),
  row(`${day}/${day}`, regionalDay),
  row(`${day}[.-]${day}`, regionalDay, true),
  row(String.raw`${month}\.? ${day}${ordinal}?(?:,? (\d{4}))?`, ([, month, day, year], today) =>
    comingDay(today, monthOf(month!), Number(day), year),
  ),
  row(
    String.raw`(?:the )?${day}${ordinal}?\.? (?:of )?${month}(?:,? (\d{4}))?`,
    ([, day, month, year], today) => comingDay(today, monthOf(month!), Number(day), year),
  ),
  row(`${weekday},? the ${day}${ordinal}`, ([, day], today) => comingMonthDay(today, Number(day))),
  row(`the ${day}${ordinal}`, ([, day], today) => comingMonthDay(today, Number(day)), true),
  row(`(?:(下)|[本这])个?月${number}[日号]`, ([, next, day], today) => {
    const [year, month] = dayParts(today)
    const written = dayInMonth(year, month + (next ? 1 : 0), numberOf(day!))
    return isDayString(written) ? written : null
  }),
  row(`${number}号|${day}日`, ([, day, other], today) =>
    comingMonthDay(today, numberOf(day ?? other!)),
  ),
  row(`${number}(天|${week}|个${week})后`, ([, count, unit], today) => {
    const days = numberOf(count!) * (unit === "天" ? 1 : 7)
    return Number.isNaN(days) ? null : addDays(today, days)
  }),
  row("大后天", (_, today) => addDays(today, 3)),
  row("后天|(?:the )?day after tomorrow", (_, today) => addDays(today, 2)),
  row("明(?:[天日]|儿个?|[早晚])|tom+or+ow|tmrw?", (_, today) => addDays(today, 1)),
  row(
    "今(?:[天日]|儿个?|[早晚])|to(?:day|night)|this (?:morning|afternoon|evening)",
    (_, today) => today,
  ),
  row(`(?<!上个?)(?:(下下|[下本这])个?)?${week}([一二三四五六日天])`, ([, choice, name], today) =>
    dayInWeek(today, name!, choice),
  ),
  row(`(?<!last )(?:(next) |this )?(${weekday})`, ([, choice, name], today) =>
    dayInWeek(today, name!, choice),
  ),
]

// Times

/** Makes an hour as it is written into one of 24. From 24 on, it is on the next day. */
export type HalfOfDay = (hour: number) => number

export interface Clock {
  readonly hour: number
  readonly minute: number
  /** Absent if the time leaves it open, as "7:30" does. */
  readonly half?: HalfOfDay
}

export const am: HalfOfDay = hour => hour % 12
export const pm: HalfOfDay = hour => (hour < 12 ? hour + 12 : hour)
const evening: HalfOfDay = hour => (hour % 12 ? pm(hour) : 24)

/** The parts of the day. "Night" alone is mostly a name, as in "night shift". */
export const partsOfDay: readonly Row<HalfOfDay>[] = [
  row(`上午|早上|[早清]晨|早(?=\\s?[\\d${oneToTen}])`, () => hour => hour),
  row("凌晨", () => am),
  row("中午", () => hour => (hour < 5 ? hour + 12 : hour)),
  row("下午|午后", () => pm),
  row(`傍晚|晚[上间]|晚(?=\\s?[\\d${oneToTen}])`, () => evening),
  row("夜[晚里间]|[半深]夜", () => hour => (hour < 6 ? hour : evening(hour))),
  row("(?:in the )?morning", () => am, true),
  row("(?:in the )?afternoon", () => pm, true),
  row("(?:in the )?evening|night", () => evening, true),
]

/** The part of the day within "tonight", "今晚" and "every evening". */
export const halfWithin = (words: string): HalfOfDay | undefined => {
  if (/晚|night|evening/i.test(words)) return evening
  return /afternoon/i.test(words) ? pm : undefined
}

const clock = (hour: number, minute: number, half?: HalfOfDay): Clock | null =>
  hour <= 23 && minute <= 59 ? { hour, minute, ...(half && { half }) } : null

const quarters: Readonly<Record<string, number>> = { 半: 30, 一刻: 15, 三刻: 45 }

/** "一点" is an hour only behind a day or a part of it. */
const aLittle = `(?<!(?:[今明后]天|[今明][早晚]|\\d[日号]|${week}[一二三四五六日天]|[中下]午|凌晨)\\s?)一(?:时|点(?![钟整半]|[一三]刻|[\\d${oneToTen}]{2}))`

export const times: readonly Row<Clock>[] = [
  row("(\\d{1,2})(?:[:.](\\d{2}))?\\s?([ap])m", ([, hour, minute, half]) =>
    Number(hour) > 12
      ? null
      : clock(Number(hour), Number(minute ?? 0), half!.toLowerCase() === "p" ? pm : am),
  ),
  row("(\\d{1,2}):(\\d{2})", ([, hour, minute]) => clock(Number(hour), Number(minute))),
  row(
    `(?!${aLittle})${number}[点时](?:[钟整]|(半|[一三]刻)|(\\d{2}|[${oneToTen}]{2,3})分?|${number}分)?(?:左右)?`,
    ([, hour, quarter, minutes, minute = minutes]) =>
      clock(numberOf(hour!), quarter ? quarters[quarter]! : minute ? numberOf(minute) : 0),
  ),
  // The first hour of "3-5pm" and "三到五点".
  row(
    `${number}(?:\\.(\\d{2}))?`,
    ([, hour, minute]) => clock(numberOf(hour!), Number(minute ?? 0)),
    true,
  ),
]

// Repeats

/** The days of "一、三", "周一到周五" and "mon/wed/fri", ascending. */
const weekdaysIn = (words: string): number[] => {
  const names = words.match(/mon|tue|wed|thu|fri|sat|sun|[一二三四五六日天]/gi) ?? []
  const days = names.map(weekdayOf)
  const isSpan = /[-–~到至]| to /i.test(words)
  return [0, 1, 2, 3, 4, 5, 6].filter(day =>
    isSpan ? days[0]! <= day && day <= days.at(-1)! : days.includes(day),
  )
}

/** Their numbers are their indexes, from "two" on. "Other" and "second" also mean two. */
const countWords = ["other", "second", "two", "three", "four", "five", "six"]

const countOf = (written = "1"): number => {
  const index = countWords.indexOf(written.toLowerCase())
  const count = index < 0 ? numberOf(written) : Math.max(index, 2)
  return Number.isNaN(count) ? 1 : count
}

const each = `(完成后\\s*)?每${number}?\\s*个?`
const every = `(after done\\s+)?every\\s+(?:(\\d{1,3}|${countWords.join("|")})\\s+)?`

const once = "(?:一次)?"

const repeatRow = (
  words: string,
  rule: (day: string) => Pick<RepeatRule, "unit"> & Partial<RepeatRule>,
): Row<RepeatRule> =>
  row(words, ([, after, count, day = ""]) => {
    const { unit, ...more } = rule(day)
    return { unit, every: countOf(count), basis: after ? "completion" : "calendar", ...more }
  })

const weekly = (days: readonly number[]): Pick<RepeatRule, "unit" | "weekdays"> => ({
  unit: "week",
  ...(days.length > 0 && { weekdays: days }),
})

export const repeats: readonly Row<RepeatRule>[] = [
  repeatRow(`${each}(?:周的?)?工作日`, () => ({ ...weekly(workdays), every: 1 })),
  repeatRow(`${every}weekdays?`, () => ({ ...weekly(workdays), every: 1 })),
  repeatRow(`${each}${week}末`, () => weekly([5])),
  repeatRow(`${every}weekends?`, () => weekly([5])),
  repeatRow(
    `${each}${week}((?:[、/和及到至~-]?(?:\\s?每?${week})?[一二三四五六日天](?![点次]))*)${once}`,
    days => weekly(weekdaysIn(days)),
  ),
  repeatRow(
    `${every}(?:weeks? (?:on )?)?(${weekday}s?(?:(?: to |,? and |, ?| ?[-–/&] ?)(?:every )?${weekday}s?)*)`,
    days => weekly(weekdaysIn(days)),
  ),
  repeatRow(`${each}月(?:最后一天|月?[底末])`, () => ({ unit: "month", monthDay: "last" })),
  repeatRow(`${each}月(?:的?${number}[号日])?${once}`, day => {
    const monthDay = numberOf(day)
    return { unit: "month", ...(monthDay >= 1 && monthDay <= 31 && { monthDay }) }
  }),
  repeatRow(`${every}months? (?:on )?the (\\d{1,2})${ordinal}`, day => ({
    unit: "month",
    monthDay: Number(day),
  })),
  repeatRow(`${each}(?:[天日]|[早晚]上?)${once}`, () => ({ unit: "day" })),
  repeatRow(`${every}(?:morning|afternoon|evening|night)`, () => ({ unit: "day" })),
  repeatRow(`${each}年${once}`, () => ({ unit: "year" })),
  repeatRow(`${every}(day|week|month|year)s?`, unit => ({
    unit: unit.toLowerCase() as RepeatUnit,
  })),
]
