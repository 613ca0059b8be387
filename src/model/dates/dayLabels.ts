import { defaultLanguage, intlLocale, type Language } from "../i18n/languages.ts"
import { currentLanguage, translatorFor } from "../i18n/translate.ts"
import { addDays, dayParts, parseDay, weekdayIndex } from "./dayMath.ts"
import { dayOfTime, timeZoneOption, todayString } from "./timeZone.ts"

type FormatOptions = Intl.DateTimeFormatOptions

const formatters = new Map<string, Intl.DateTimeFormat>()

/**
 * Building a formatter takes far longer than using it, so each is kept. A formatter without a time
 * zone keeps the zone that the device had when it was built, so the key has the present offset.
 */
export const dateFormatter = (
  options: FormatOptions,
  language: Language = defaultLanguage,
): Intl.DateTimeFormat => {
  const key = `${language} ${new Date().getTimezoneOffset()} ${JSON.stringify(options)}`
  let formatter = formatters.get(key)
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(intlLocale(language), options)
    formatters.set(key, formatter)
  }
  return formatter
}

/** Shows an instant as it stands on the user's clock, with 24 hours in each language. */
export const formatInTimeZone = (
  date: Date | number,
  options: FormatOptions,
  language: Language = defaultLanguage,
): string =>
  dateFormatter({ ...options, hourCycle: "h23", ...timeZoneOption() }, language).format(date)

/** Noon of a day. A change of the clocks can't move it to another day. */
const noonOf = (day: string): Date => {
  const date = parseDay(day)
  date.setHours(12)
  return date
}

// Written out, since every day's page shows them: the first `DateTimeFormat` of a page takes
// an old phone half a second.

const englishMonths =
  "January February March April May June July August September October November December".split(" ")

/** Monday first. */
const weekdays: Readonly<Record<Language, readonly string[]>> = {
  "zh-CN": [..."一二三四五六日"].map(day => `周${day}`),
  "zh-TW": [..."一二三四五六日"].map(day => `週${day}`),
  en: ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"],
}

export const weekdayLabel = (
  day: string,
  length: "narrow" | "short",
  language: Language = defaultLanguage,
): string => {
  const name = weekdays[language][weekdayIndex(day)]!
  if (length === "short") return name
  return language === "en" ? name[0]! : name[1]!
}

/** The month has the form YYYY-MM. */
export const monthLabel = (month: string, language: Language = defaultLanguage): string => {
  const [year, number] = dayParts(`${month}-01`)
  return language === "en" ? `${englishMonths[number - 1]} ${year}` : `${year}年${number}月`
}

const yearUnlessSame = (day: string, reference: string): FormatOptions =>
  day.slice(0, 4) === reference.slice(0, 4) ? {} : { year: "numeric" }

export const dayLabel = (
  day: string,
  reference = todayString(),
  language: Language = defaultLanguage,
): { label: string; weekday: string } => {
  const date = noonOf(day)
  const month = language === "en" ? "short" : "long"
  const options: FormatOptions = { ...yearUnlessSame(day, reference), month, day: "numeric" }
  return {
    label: dateFormatter(options, language).format(date),
    weekday: weekdayLabel(day, "short", language),
  }
}

const nearDayLabel = (day: string, today: string, language: Language): string | null => {
  if (day === today) return translatorFor(language)("dates.today")
  return day === addDays(today, -1) ? translatorFor(language)("dates.yesterday") : null
}

export const relativeDayLabel = (
  day: string,
  today: string,
  language: Language = defaultLanguage,
): string =>
  nearDayLabel(day, today, language) ??
  dateFormatter(
    { ...yearUnlessSame(day, today), month: "long", day: "numeric", weekday: "short" },
    language,
  ).format(noonOf(day))

export const relativeDateLabel = (
  time: number,
  now: number = Date.now(),
  language: Language = defaultLanguage,
): string => {
  const day = dayOfTime(time)
  const today = dayOfTime(now)
  return nearDayLabel(day, today, language) ?? dayLabel(day, today, language).label
}

/** The time for a moment of today, or else its date and time. */
export const timeStampLabel = (time: number): string => {
  const isToday = dayOfTime(time) === todayString()
  const date: FormatOptions = isToday ? {} : { month: "short", day: "numeric" }
  return formatInTimeZone(time, { ...date, hour: "2-digit", minute: "2-digit" }, currentLanguage())
}
