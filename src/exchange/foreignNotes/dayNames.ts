/** Reads dates in the names of other applications' daily notes. */
import { isDayString } from "#model/dates/dayMath.ts"

/** Returns the day as "2024-01-05", or null if the name isn't a date. */
export type ReadDay = (name: string) => string | null

const dayOf = (year = "", month: string | number = "", day = ""): string | null => {
  const text = [year, String(month).padStart(2, "0"), day.padStart(2, "0")].join("-")
  return isDayString(text) ? text : null
}

const languages = "en de fr es it pt nl sv da nb pl cs ru uk tr zh zh-TW ja ko".split(" ")

const plainName = (name: string): string => name.replace(/\.$/, "").toLowerCase()

/** The numbers of the months by their names, such as "march", "mär" or "三月". */
let months: ReadonlyMap<string, number> | undefined

const readMonths = () => {
  const found = new Map<string, number>()
  for (const language of languages) {
    for (const month of ["long", "short"] as const) {
      // Beside a day some languages use another form of the name.
      for (const beside of [{}, { day: "numeric" }] as const) {
        const format = new Intl.DateTimeFormat(language, { ...beside, month, timeZone: "UTC" })
        for (let index = 0; index < 12; index++) {
          const parts = format.formatToParts(Date.UTC(2024, index))
          found.set(plainName(parts.find(({ type }) => type === "month")!.value), index + 1)
        }
      }
    }
  }
  return found
}

/** 0 if no month has this name. */
const monthOf = (name = ""): number => (months ??= readMonths()).get(plainName(name)) ?? 0

/** The numbers of the weekdays that have a name, such as "friday" or "周五", in one of the languages. */
let weekdays: ReadonlyMap<string, ReadonlySet<number>> | undefined

const readWeekdays = () => {
  const found = new Map<string, Set<number>>()
  for (const language of languages) {
    for (const weekday of ["long", "short"] as const) {
      const { format } = new Intl.DateTimeFormat(language, { weekday, timeZone: "UTC" })
      for (let day = 1; day <= 7; day++) {
        const date = new Date(Date.UTC(2024, 0, day))
        const name = plainName(format(date))
        found.set(name, (found.get(name) ?? new Set()).add(date.getUTCDay()))
      }
    }
  }
  return found
}

const isWeekdayOf = (day: string, name: string): boolean =>
  (weekdays ??= readWeekdays()).get(name.toLowerCase())?.has(new Date(day).getUTCDay()) ?? false

/** In any language, also as "Fr.". With a limit, since a repeated part could fit a long name in countless ways. */
const weekdayPattern = "(?<weekday>[^\\s\\d,./]{1,40})\\.?"

const dayWithWeekday = new RegExp(`^(\\d{4}-\\d{2}-\\d{2})(?:, |[ _-])${weekdayPattern}$`)

/**
 * Reads "2024-01-05", "2024_01_05", "2024-01-05 Friday" and "Jan 5th, 2024", and as most of Europe writes them
 * "05.01.2024" and "5. Januar 2024".
 */
export const readUsualDay: ReadDay = name => {
  const [, date, weekday] = dayWithWeekday.exec(name) ?? []
  if (date && weekday) return isDayString(date) && isWeekdayOf(date, weekday) ? date : null
  const numbers = /^(\d{4})[-_/.年](\d{1,2})[-_/.月](\d{1,2})日?$/.exec(name)
  if (numbers) return dayOf(numbers[1], numbers[2], numbers[3])
  const [, dayFirst, month, ofYear] = /^(\d{1,2})\.(\d{1,2})\.(\d{4})$/.exec(name) ?? []
  if (dayFirst) return dayOf(ofYear, month, dayFirst)
  const inWords = /^(\d{1,2})\.? (?:de )?([^\s\d,.]{3,20})\.? (?:de )?(\d{4})$/i.exec(name)
  if (inWords) return dayOf(inWords[3], monthOf(inWords[2]), inWords[1])
  const words = /^([a-z]{3,9}) (\d{1,2})(?:st|nd|rd|th)?, (\d{4})$/i.exec(name)
  return words && dayOf(words[3], monthOf(words[1]), words[2])
}

/** Some short names are numbers: "3月". */
const monthPattern = "(?<monthName>1?\\d[月월]|[^\\s\\d,./]{1,20})\\.?"

/** The pattern for each part of a date format. */
const patterns: Readonly<Record<string, string>> = {
  YYYY: "(?<year>\\d{4})",
  MMMM: monthPattern,
  MMM: monthPattern,
  MM: "(?<month>\\d{2})",
  M: "(?<month>\\d{1,2})",
  // "5th", "5.", "5º" or "5日"
  Do: "(?<day>\\d{1,2})[^\\s\\d/]{0,4}",
  DD: "(?<day>\\d{2})",
  D: "(?<day>\\d{1,2})",
  dddd: weekdayPattern,
  ddd: weekdayPattern,
  dd: weekdayPattern,
}

/** In characters, for names and formats. */
const longest = 200

const formatPart = /\[([^\]]*)\]|YYYY|M{1,4}|Do|DD?|d{2,4}|[\s\S]/g

const readByFormat = (format: string): ReadDay => {
  const seen = new Set<string>()
  const source = format.replace(formatPart, (part, literal?: string) => {
    const pattern = patterns[part]
    if (pattern === undefined) return (literal ?? part).replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")
    const name = /<(\w+)>/.exec(pattern)?.[1] ?? ""
    // Formats can repeat a part, such as the year in both the folder and the file name.
    if (seen.has(name)) return `\\k<${name}>`
    if (name) seen.add(name)
    return pattern
  })
  const written = new RegExp(`(?:^|/)${source}$`, "i")
  return name => {
    const { year, month, monthName, day } = written.exec(name)?.groups ?? {}
    return dayOf(year, month ?? monthOf(monthName), day)
  }
}

/** Links name a daily note without the folders that its format has: "YYYY/MM/YYYY-MM-DD dddd". */
const readWithoutFolders = (format: string): ReadDay => {
  const read = readByFormat(format.slice(format.lastIndexOf("/") + 1))
  return name => (name.includes("/") ? null : read(name))
}

/** Reads dates in the given formats, such as "DD.MM.YYYY" or "dddd, MMMM Do YYYY", and in the usual ones. */
export const dayReader = (formats: readonly string[]): ReadDay => {
  const usable = formats.filter(format => format.length <= longest)
  const readers = [...usable.map(readByFormat), ...usable.map(readWithoutFolders), readUsualDay]
  return name => {
    if (name.length > longest) return null
    for (const read of readers) {
      const day = read(name)
      if (day !== null) return day
    }
    return null
  }
}
