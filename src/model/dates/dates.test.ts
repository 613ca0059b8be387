/*
 * Checks calendar arithmetic, week and period keys, stored date values, time zones and the labels
 * made from them. Calendar days are plain texts and need no zone, while instants become days only
 * through the zone in force. That zone outlives a single call, so the tests that set it or the
 * device's `TZ` rely on the reset after each test. Most expected values sit at an edge, such as a
 * leap day, a turn of the year or a change of the clocks.
 */
import { afterEach, expect, test, vi } from "vitest"
import { supportedLanguages } from "../i18n/languages.ts"
import { formatDateValue, moveDateValue, parseDateValue } from "./dateValue.ts"
import {
  dateFormatter,
  dayLabel,
  formatInTimeZone,
  monthLabel,
  relativeDateLabel,
  relativeDayLabel,
  weekdayLabel,
} from "./dayLabels.ts"
import {
  addMonths,
  dayNumber,
  dayOfNumber,
  isDayString,
  monthWeeks,
  nextMonday,
  parseDay,
  parsePeriodKey,
  periodKeysOf,
  weekDays,
  weekNumber,
} from "./dayMath.ts"
import {
  dayOfTime,
  msUntilNextDay,
  nowDateTimeValue,
  onTimeZoneChange,
  setTimeZone,
  timeZoneOption,
} from "./timeZone.ts"

afterEach(() => {
  // A zone left set would shift the days and hours that later tests read from instants.
  setTimeZone(null)
  vi.unstubAllEnvs()
})

test("a day is a real calendar day in its exact form", () => {
  // 2000 is a leap year because 400 divides it; 1900 is not, since 100 divides it and 400 doesn't.
  const days = ["2024-02-29", "2026-12-31", "2000-02-29", "0050-01-01"]
  const others = ["2026-02-29", "1900-02-29", "2026-4-01", "2026-13-01", "2026-04-31", "", null]
  expect(days.filter(isDayString)).toEqual(days)
  expect(others.filter(isDayString)).toEqual([])
})

test("day arithmetic", () => {
  expect(addMonths("2026-01-31", 1)).toBe("2026-02-28")
  expect(addMonths("2026-01-31", -1)).toBe("2025-12-31")
  // Thirteen months back crosses two turns of the year, from January 2026 over January 2025 to
  // December 2024.
  expect(addMonths("2026-01-31", -13)).toBe("2024-12-31")
  // A Monday gives the Monday a week later, never itself, while a Sunday has index 6 and moves by
  // 7 - 6 = 1 day.
  expect(nextMonday("2026-05-18")).toBe("2026-05-25")
  expect(nextMonday("2026-05-17")).toBe("2026-05-18")
  expect(parseDay("0050-03-04").getFullYear()).toBe(50)
})

test("week 1 needs five days of January", () => {
  // 2026 begins on a Thursday, which leaves four days of January in that week. Week 1 therefore
  // starts on 5 January, and 1 January still belongs to week 53 of 2025. 2025 begins on a
  // Wednesday, so its week 1 reaches back to 30 December 2024.
  const labels = {
    "2026-01-01": "w2553",
    "2025-01-01": "w2501",
    "2024-12-30": "w2501",
    "2026-12-31": "w2652",
    "2027-01-04": "w2701",
    "2021-01-03": "w2053",
    "2026-01-05": "w2601",
  }
  const found = Object.keys(labels).map(day => [day, weekNumber(day).label])
  expect(Object.fromEntries(found)).toEqual(labels)
})

test("week numbers run on from Monday to Monday", () => {
  // The Monday just before the loop's first one, so that the first step has something to follow.
  let before = weekNumber("1999-12-27")
  for (let n = dayNumber("2000-01-03"); n < dayNumber("2060-01-01"); n += 7) {
    const monday = weekNumber(dayOfNumber(n))
    const follows =
      monday.year === before.year
        ? monday.week === before.week + 1
        : monday.year === before.year + 1 && monday.week === 1 && before.week >= 52
    // The whole week must carry its Monday's label, even if a new year begins in between.
    const sunday = weekNumber(dayOfNumber(n + 6))
    if (!follows || sunday.label !== monday.label) expect.fail(dayOfNumber(n))
    before = monday
  }
})

test("periods of a day and weeks of a month", () => {
  expect(periodKeysOf("2024-05-17")).toEqual({
    week: "w2420",
    month: "M2405",
    quarter: "Q2402",
    year: "2024",
  })
  // The week key may name another year than the other three: this day is in w2553 but in M2601.
  expect(periodKeysOf("2026-01-01")).toEqual({
    week: "w2553",
    month: "M2601",
    quarter: "Q2601",
    year: "2026",
  })
  expect(weekDays("2026-05-17")[0]).toBe("2026-05-11")
  expect(monthWeeks("2026-06")[0]![0]).toBe("2026-06-01")
  // August 2026 begins on a Saturday, so 5 days before it and its own 31 make 36, which needs six
  // weeks. February 2027 begins on a Monday and fills exactly four.
  expect(monthWeeks("2026-08")).toHaveLength(6)
  expect(monthWeeks("2027-02")).toHaveLength(4)
  // The last week runs into the year 10000, whose days would sort before 9999 as text.
  expect(monthWeeks("9999-12")).toHaveLength(5)
})

test("typed period keys", () => {
  const read = (text: string, year = false) => parsePeriodKey(text, { year })?.key ?? null
  // Blanks around the key are dropped, and the letter takes its stored case: small for weeks,
  // capital for months and quarters.
  expect([" W2601 ", "m2612", "q2604"].map(text => read(text))).toEqual(["w2601", "M2612", "Q2604"])
  expect(["q2605", "w2654", "w2600", "M2613", "2026"].map(text => read(text))).toEqual(
    Array(5).fill(null),
  )
  expect([read("2026", true), read("2200", true)]).toEqual(["2026", null])
})

test("date values are read and written canonically", () => {
  // Text that can't be read stays null; the rest is parsed and written again, which shortens a
  // range within one day.
  const canonical = (text: unknown) => {
    const value = parseDateValue(text)
    return value && formatDateValue(value)
  }
  const cases: [unknown, string | null][] = [
    ["2026-05-17", "2026-05-17"],
    ["2026-05-17T09:00/10:30", "2026-05-17T09:00/10:30"],
    ["2026-05-17T09:00/2026-05-17T10:30", "2026-05-17T09:00/10:30"],
    ["2026-05-17T23:00/2026-05-18T01:00", "2026-05-17T23:00/2026-05-18T01:00"],
    ["2026-05-17/2026-05-17", "2026-05-17"],
    ["2026-05-17T09:00/2026-05-18", null],
    ["2026-05-17/10:30", null],
    ["2026-05-17/2026-05-16", null],
    ["2026-05-17T24:00", null],
    ["2026-05-17T09:00T10:00", null],
    ["2026-05-17/2026-05-18/2026-05-19", null],
    ["2026-05-17/", null],
    ["", null],
    [20260517, null],
  ]
  expect(cases.map(([text]) => [text, canonical(text)])).toEqual(cases)
  const trip = parseDateValue("2026-02-27T22:00/2026-03-01T08:00")!
  // The end keeps its distance of two days, which in 2024 includes 29 February.
  expect(moveDateValue(trip, "2024-02-28")).toBe("2024-02-28T22:00/2024-03-01T08:00")
})

test("days belong to the zone in force", () => {
  const heard = vi.fn()
  const stop = onTimeZoneChange(heard)
  // 16:30 in UTC is already 00:30 of the next day in Shanghai, eight hours ahead.
  const evening = Date.parse("2026-05-17T16:30:00Z")
  setTimeZone("UTC")
  expect(dayOfTime(evening)).toBe("2026-05-17")
  setTimeZone("Asia/Shanghai")
  setTimeZone("Asia/Shanghai")
  expect(dayOfTime(evening)).toBe("2026-05-18")
  expect(nowDateTimeValue(new Date(evening))).toBe("2026-05-18T00:30")
  // Setting Shanghai a second time changes nothing, so three calls are heard twice.
  expect(heard).toHaveBeenCalledTimes(2)
  setTimeZone("Mars/Olympus")
  // An unknown zone yields no `timeZone` option, since `Intl.DateTimeFormat` would throw a
  // RangeError on it.
  expect(timeZoneOption()).toEqual({})
  stop()
})

test("the next day begins at the real midnight, also where clocks change", () => {
  setTimeZone("Europe/Berlin")
  const hoursLeft = (time: string) => msUntilNextDay(Date.parse(time)) / 3_600_000
  expect(hoursLeft("2026-05-17T20:00:00Z")).toBe(2)
  // Noon before, and early on the day of, the change to summer time; then the change back.
  expect(hoursLeft("2026-03-28T11:00:00Z")).toBe(12)
  // Both instants are 00:30 in Berlin, on a day of 23 hours and then on one of 25.
  expect(hoursLeft("2026-03-28T23:30:00Z")).toBe(22.5)
  expect(hoursLeft("2026-10-24T22:30:00Z")).toBe(24.5)
})

test("labels of days", () => {
  expect(dayLabel("2026-05-17", "2026-01-01")).toEqual({ label: "5月17日", weekday: "周日" })
  expect(dayLabel("2025-05-17", "2026-01-01", "en").label).toBe("May 17, 2025")
  expect(relativeDayLabel("2026-05-16", "2026-05-17", "en")).toBe("Yesterday")
  expect(relativeDayLabel("2026-05-15", "2026-05-17", "en")).toBe("Fri, May 15")
  const now = Date.parse("2026-05-17T12:00:00Z")
  expect(relativeDateLabel(now, now)).toBe("今天")
})

test("months and weekdays have the names that the browser gives them", () => {
  for (const { code } of supportedLanguages) {
    for (let month = 1; month <= 12; month++) {
      // Days 11 to 22 always have two digits, as the text form needs.
      const day = `2026-${String(month).padStart(2, "0")}-${month + 10}`
      const named = (options: Intl.DateTimeFormatOptions) =>
        dateFormatter({ ...options, timeZone: "UTC" }, code).format(Date.parse(day))
      // `Date.parse` reads a bare day as midnight in UTC, so the formatter must use UTC too, or a
      // device further west would name the day before.
      expect(monthLabel(day.slice(0, 7), code)).toBe(named({ year: "numeric", month: "long" }))
      expect(weekdayLabel(day, "short", code)).toBe(named({ weekday: "short" }))
      expect(weekdayLabel(day, "narrow", code)).toBe(named({ weekday: "narrow" }))
    }
  }
})

test("labels follow a device that travels", () => {
  const time = Date.parse("2026-05-17T18:00:00Z")
  // No zone is set here, so the device's own applies. Both calls use equal options, and only the
  // offset in the formatter's cache key keeps Tokyo from getting the formatter built for Los
  // Angeles.
  const labels = (zone: string) => {
    vi.stubEnv("TZ", zone)
    return [dayLabel("2026-05-17").weekday, formatInTimeZone(time, { hour: "numeric" }, "en")]
  }
  expect(labels("America/Los_Angeles")).toEqual(["周日", "11"])
  expect(labels("Asia/Tokyo")).toEqual(["周日", "03"])
})
