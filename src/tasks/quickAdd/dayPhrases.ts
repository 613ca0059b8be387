/**
 * Reads days as people write them in Chinese and English. Words that can also be part of a name aren't
 * read as a day ("2.5 kg", "sun cream", "15号楼").
 */
import { addDays, dayFromParts, dayParts, isDayString, weekdayIndex } from "#model/dates/dayMath.ts"
import { matchAt, type Phrase, readNumeral } from "./readPhrases.ts"

const chineseWeekdays = "一二三四五六日"

export const chineseWeekday = (name: string): number =>
  chineseWeekdays.indexOf(name === "天" ? "日" : name)

export const englishWeekday = (name: string): number =>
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

/** The day in this year, or in the next year if it is past. */
const comingMonthDay = (today: string, month: number, day: number): string | null => {
  const year = Number(today.slice(0, 4))
  const [now, next] = [year, year + 1].map(each => dayFromParts(each, month, day))
  if (isDayString(now) && now >= today) return now
  return isDayString(next) ? next : null
}

/**
 * The day in the next month that has it and in which it isn't past. With
 * `isNextMonth`, only in the next month.
 */
const comingDayOfMonth = (today: string, day: number, isNextMonth: boolean): string | null => {
  const [year, month] = dayParts(today)
  const dayIn = (later: number) => {
    const index = month - 1 + later
    return dayFromParts(year + Math.floor(index / 12), (index % 12) + 1, day)
  }
  const days = isNextMonth ? [dayIn(1)] : [0, 1, 2].map(dayIn)
  return days.find(each => isDayString(each) && each >= today) ?? null
}

const monthNames = "jan feb mar apr may jun jul aug sep oct nov dec".split(" ")

export const englishMonth =
  "(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)"

const readNamedMonthDay = (
  today: string,
  month: string | undefined,
  day: string | undefined,
  year: string | undefined,
): string | null => {
  const number = monthNames.indexOf(month!.slice(0, 3).toLowerCase()) + 1
  if (!year) return comingMonthDay(today, number, Number(day))
  const written = dayFromParts(Number(year), number, Number(day))
  return isDayString(written) ? written : null
}

/** The words around a phrase. */
export interface PhrasePlace {
  /** The words of the title before the phrase. */
  readonly before: string
  /** A word such as "on" that belongs to the phrase. */
  readonly prefix: string
  /** Whether the phrase ends the text, or is followed only by other phrases or a new part of the sentence. */
  readonly isLast: boolean
}

interface DayPattern {
  readonly pattern: RegExp
  readonly read: (match: RegExpExecArray, today: string) => string | null
  /** Whether the words mean a day at this place. Absent if they always do. */
  readonly counts?: (place: PhrasePlace) => boolean
}

const clockAhead = String.raw`(?=[早晚]\s*(?!12|十二)(?:\d{1,2}|[一二两三四五六七八九十]{1,3})[点:])`

const readMonthDay = ([, month, day]: RegExpExecArray, today: string): string | null =>
  comingMonthDay(today, Number(month), Number(day))

/**
 * A unit that makes numbers an amount: "2-3天内", "1.5小时", "5-10 minutes", "1/2片", "3-4床". Some do so
 * only with a decimal, such as "1.5版本" and "8.5折".
 */
export const amountUnit = String.raw`(?:[片粒颗床瓶袋]|(?<=\.\d{1,2})(?:[版折倍万亿寸]|星(?!期)|\s?(?:release|version|beta)\b)|针(?!灸)|\s?(?:[个天人次年岁页杯斤克米升元块]|周(?![一二三四五六日天末])|小时|分钟|公[里斤]|(?:kg|g|mg|km|m|ml|l|h|hours?|min|minutes?|days?|weeks?|people|cups?)\b))`

/**
 * A month and a day, but no part of a longer number ("1.2.3") or of a range
 * ("3/10-3/12", "8-10号") or price ("€5.12"). "7-11" is a shop.
 */
const monthDayPattern = (sign: string): RegExp =>
  new RegExp(
    String.raw`(?<!\d[-/.:]|[#$€£¥￥]\s?)(?!7-11)(\d{1,2})${sign}(\d{1,2})(?![\d:点]|[-/.]\d|\s?[ap]m\b|${amountUnit})(?:(?<=[./]\d+)(?:号(?!码)|日(?=\s|$|[上下]午|[早晚前]))|(?!号|(?<=-\d+)日))`,
    "iy",
  )

/**
 * Whether the day stands apart from the title. In "March 12 presentation" and "3/10
 * report" it may be part of a name.
 */
const standsApart = ({ before, prefix, isLast }: PhrasePlace): boolean =>
  !before || prefix !== "" || isLast

/** Words after a number that make it something else than a day: "15号楼", "5号电池", "15日内". */
const numbered =
  "线(?![上下])|楼|门(?!诊)|房(?![租贷东产])|口(?![试语腔红])|[出入]口|登机口|检票口|航站楼|台(?![风球])|店(?!庆)|场|人物|桌(?!游)|展?厅|馆|院|铺|仓|位|码|令|座(?!谈)|床|柜|井|站|桥|字|窗口|机(?![场票])|车[厢位间]|会议室|教室|病房|电池|文件|选手|公[路车交]|诊|鞋|裤|裙|球衣|内|均|游(?!泳)"

/** The patterns for days, in the order in which they are tried. */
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
    pattern:
      /(?<!\d年|[今明后去前]年)(?:([今明后])年)?([一二三四五六七八九十\d]{1,3})月([一二三四五六七八九十\d]{1,3})(?:[日号]|(?<=月\d+)(?=\s|$|[上下]午|[早晚前]|到期))/y,
    read: ([, year, ...parts], today) => {
      const [month, day] = parts.map(part => readNumeral(part!) ?? 0)
      if (!year) return comingMonthDay(today, month!, day!)
      const written = dayFromParts(dayParts(today)[0] + "今明后".indexOf(year), month!, day!)
      return isDayString(written) ? written : null
    },
  },
  {
    pattern: monthDayPattern("/"),
    read: readMonthDay,
    counts: standsApart,
  },
  {
    pattern: new RegExp(
      String.raw`(?<!\bthe )\b${englishMonth}\.?\s(\d{1,2})(?:st|nd|rd|th)?(?![\d:]|[-–/.]\d|\s?[ap]m\b|${amountUnit})\b(?:,?\s(\d{4})\b)?`,
      "iy",
    ),
    read: ([, month, day, year], today) => readNamedMonthDay(today, month, day, year),
    counts: standsApart,
  },
  {
    pattern: new RegExp(
      String.raw`(?<![-–/.:]|\bthe )\b(?:the )?(\d{1,2})(?:st|nd|rd|th)?\s(?:of )?${englishMonth}\b(?:,?\s(\d{4})\b)?`,
      "iy",
    ),
    read: ([, day, month, year], today) => readNamedMonthDay(today, month, day, year),
    counts: standsApart,
  },
  {
    // Excludes "on the 4th floor".
    pattern: /\bthe (\d{1,2})(?:st|nd|rd|th)\b/iy,
    read: ([, day], today) => comingDayOfMonth(today, Number(day), false),
    counts: ({ prefix, isLast }) => prefix !== "" && isLast,
  },
  {
    // Excludes addresses ("中山路15号") and several days ("15、16号").
    pattern: new RegExp(
      String.raw`(?<![\d年月日号第路街道巷弄段]|\d[日号]?\s?[-、,，和]\s?)(?:(下个?月)|[本这]个?月)?(\d{1,2}|[一二三四五六七八九十]{1,3})(?:号|(?<=\d)日)(?!${numbered})`,
      "y",
    ),
    read: ([, next, day], today) => comingDayOfMonth(today, readNumeral(day!) ?? 0, Boolean(next)),
  },
  {
    // Excludes "read p. 10-12", "upgrade to 2.5" and "升级鸿蒙 4.2".
    pattern: monthDayPattern("[-.]"),
    read: readMonthDay,
    counts: ({ before, prefix, isLast }) =>
      !before ||
      prefix !== "" ||
      (isLast && !/(?:[a-z]\.?|升级\S*|版本|练习|[习例]题)$/i.test(before)),
  },
  { pattern: /大后天/y, read: (_, today) => addDays(today, 3) },
  { pattern: /(?<!明)后天/y, read: (_, today) => addDays(today, 2) },
  {
    // Excludes "吃三天后停药", which says how long.
    pattern:
      /(?<![吃喝用放住泡第])(\d{1,3}|[一二两三四五六七八九十]{1,3})(天|周|个?(?:星期|礼拜))后/y,
    read: ([, count, span], today) => {
      const spans = readNumeral(count!)
      return spans === null ? null : addDays(today, spans * (span === "天" ? 1 : 7))
    },
  },
  {
    // Excludes names such as "今日头条".
    pattern: /[今明]日/y,
    read: ([written], today) => addDays(today, written.startsWith("明") ? 1 : 0),
    counts: ({ before, isLast }) => !before || isLast,
  },
  // In "今晚8点", the evening belongs to the time.
  {
    pattern: new RegExp(`明(?:天|儿个?|${clockAhead}|[早晚])`, "y"),
    read: (_, today) => addDays(today, 1),
  },
  { pattern: new RegExp(`今(?:天|儿个?|${clockAhead}|[早晚])`, "y"), read: (_, today) => today },
  {
    pattern:
      /(?<!上|上个|第.个?|最后一?个)(?:(下下|下|本|这)个?)?(?:周|星期|礼拜)([一二三四五六日天])/y,
    read: ([, week, weekday], today) =>
      weekdayFrom(today, chineseWeekday(weekday!), week ? weekChoices[week]! : "coming"),
  },
  {
    pattern: /\b(?:to(?:day|night)|this (?:morning|afternoon|evening))\b/iy,
    read: (_, today) => today,
  },
  { pattern: /\b(?:the )?day after tomorrow\b/iy, read: (_, today) => addDays(today, 2) },
  { pattern: /\b(?:tom+or+ow|tmrw?)\b/iy, read: (_, today) => addDays(today, 1) },
  {
    pattern:
      /(?<!\b(?:last|the|week|\d(?:st|nd|rd|th)|first|second|third|fourth|fifth|quarter(?: on)?) )\b(?:(next)|this )?\s?(mon(?:day)?|tue(?:s(?:day)?)?|wed(?:s|nesday)?|thu(?:r(?:s(?:day)?)?)?|fri(?:day)?|saturday|sunday)\b/iy,
    read: readEnglishWeekday,
    // Excludes "prepare Sunday roast".
    counts: standsApart,
  },
  {
    // Excludes "buy sun cream".
    pattern:
      /(?<!\b(?:last|the|week|\d(?:st|nd|rd|th)|first|second|third|fourth|fifth|[dm]rs?\.?|ms\.?) )\b(?:(next)|this )?\s?(sat|sun)\b/iy,
    read: readEnglishWeekday,
    counts: ({ prefix, isLast }) => isLast || (prefix !== "" && !/^on/i.test(prefix)),
  },
]

const readOneDay = (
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

const weekdayWord = /周|星期|礼拜|[a-z]day|\b(?:mon|tue|wed|thu|fri|sat|sun)|^[一二三四五六日]$/i

/** The weekday in "1/15(五)". */
const readBracketedWeekday = (text: string, at: number, today: string): Phrase<string> | null => {
  const match = matchAt(/(?<=[(（])[一二三四五六日](?=[)）])/y, text, at)
  return match && { value: weekdayFrom(today, chineseWeekday(match[0]), "coming"), end: at + 1 }
}

/** Reads a day that is named twice, as in "3月10日（周二）" and "Friday, March 13". */
const readDayTwice = (text: string, at: number, today: string): Phrase<string> | null => {
  const first = readOneDay(text, at, today)
  const link = first && matchAt(/,?\s?([(（])?/y, text, first.end)
  const secondAt = link ? first.end + link[0].length : at
  const second =
    link && (readOneDay(text, secondAt, today) ?? readBracketedWeekday(text, secondAt, today))
  if (!second || weekdayIndex(second.value) !== weekdayIndex(first.value)) return null
  if (
    !weekdayWord.test(text.slice(at, first.end)) &&
    !weekdayWord.test(text.slice(secondAt, second.end))
  )
    return null
  // In "Friday 9-10 standup" and "Saturday 10-16" these are hours.
  if (/^(?:1?\d|2[0-4])-(?:1?\d|2[0-4])$/.test(text.slice(secondAt, second.end))) return null
  const end = second.end + (link[1] && /[)）]/.test(text.charAt(second.end)) ? 1 : 0)
  return { value: [first.value, second.value].sort()[1]!, end }
}

/** Reads a day. Null also where the same words can mean something else. */
export const readDay = (
  text: string,
  at: number,
  today: string,
  place?: (end: number) => PhrasePlace,
): Phrase<string> | null => readDayTwice(text, at, today) ?? readOneDay(text, at, today, place)

/** Further weekdays, as in "周一三五" and "周六日", but not in "周五日程". */
const moreWeekdays =
  /(?:[、/]?[一二三四五六日天]){2,}|[一二三四五六日天](?=[\s，,]|$)|[、/][一二三四五六日天]|(?<=六)日(?![程报報记記常志本语語期出落光])/y

/**
 * Where a list or range of days ends, such as "周一到周五", "Monday to Friday" and "tomorrow or Friday". A
 * task has only one day, so all of it stays in the title.
 */
export const readSeveralDays = (text: string, at: number, today: string): number | null => {
  const start = readDay(text, at, today)
  if (!start) return null
  const more =
    /周|星期|礼拜/.test(text.slice(at, start.end)) && matchAt(moreWeekdays, text, start.end)
  if (more) return start.end + more[0].length
  const link = matchAt(
    /\s*(?:[-–~到至、和或,，/&]|\b(?:to|and|or)\b)\s*|\s?(?=(?:周|星期|礼拜)[一二三四五六日天])|\s(?=(?:mon|tue|wed|thu|fri|sat|sun)(?:[a-z]*day|r?s)?\b)/iy,
    text,
    start.end,
  )
  if (!link) return null
  const from = start.end + link[0].length
  const day = matchAt(/\d{1,2}(?:[日号]|(?:st|nd|rd|th)\b)/iy, text, from)
  if (day) return from + day[0].length
  return readSeveralDays(text, from, today) ?? readDay(text, from, today)?.end ?? null
}
