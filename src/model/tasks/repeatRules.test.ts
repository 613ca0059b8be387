/*
 * Checks the repeat arithmetic from the stored rule to its wording. Most rules pass through
 * `normalizeRepeatRule` first, so the tests work on the same cleaned shape that stored rules get.
 * Fixed tables pin the edge cases, and two broader tests compare the quick date arithmetic with a
 * slower day-by-day or step-by-step walk. Days are plain strings in year-month-day form, so `<`
 * and `>` order them by date.
 */
import { expect, test } from "vitest"
import { addDays, dayParts, daysBetween, daysInMonth, weekdayIndex } from "../dates/dayMath.ts"
import {
  advanceRepeat,
  lastDayOver,
  nextOccurrence,
  normalizeRepeatRule,
  type RepeatRule,
  repeatPresets,
  repeatPreview,
} from "./repeatRules.ts"
import { occurrenceUpTo } from "./repeatSeries.ts"
import { describeRepeat } from "./repeatText.ts"

/**
 * Fills in `every` and drops whatever the normalizer refuses. The `!` holds as long as a case
 * names a known unit, as without one the result is null.
 */
const rule = (value: Partial<RepeatRule>) => normalizeRepeatRule({ every: 1, ...value })!

test("stored rules are cleaned, with their members in a fixed order", () => {
  // Bad members fall back or vanish one by one, and an unknown unit alone rejects the whole
  // record. February 30 is no day, so `count` survives in the third case; in the fourth a valid
  // `until` wins over `count`.
  const cases: [unknown, string][] = [
    [
      { weekdays: [4, 1, 1, 9], every: 0, unit: "week", extra: 1 },
      '{"unit":"week","every":1,"basis":"calendar","weekdays":[1,4]}',
    ],
    [
      { unit: "month", every: 999, monthDay: 32, weekdays: [1] },
      '{"unit":"month","every":999,"basis":"calendar"}',
    ],
    [
      { count: 3, until: "2026-02-30", monthDay: "last", basis: "completion", unit: "month" },
      '{"unit":"month","every":1,"basis":"completion","monthDay":"last","count":3}',
    ],
    [
      { unit: "day", every: 2.5, until: "2026-02-28", count: 3 },
      '{"unit":"day","every":1,"basis":"calendar","until":"2026-02-28"}',
    ],
    [{ unit: "hour" }, "null"],
    [[], "null"],
    ["day", "null"],
    [null, "null"],
  ]
  // Compared as text because `toEqual` would ignore the order of the members.
  for (const [value, text] of cases) expect(JSON.stringify(normalizeRepeatRule(value))).toBe(text)
})

test("next occurrences", () => {
  // 2026-02-05 is a Thursday, index 3, and neither 0 nor 3 comes later in that week, so the step
  // is 7 * 2 - 3 + 0 = 11 days, to Monday the 16th. From there Thursday is still ahead in the same
  // week, and the interval of two weeks isn't applied again. The 31st shrinks to February 28 and
  // returns to March 31, as the wanted day comes from the rule and not from the previous date.
  const cases: [Partial<RepeatRule>, string, string][] = [
    [{ unit: "week", every: 2, weekdays: [0, 3] }, "2026-02-05", "2026-02-16"],
    [{ unit: "week", every: 2, weekdays: [0, 3] }, "2026-02-16", "2026-02-19"],
    [{ unit: "week" }, "2026-02-05", "2026-02-12"],
    [{ unit: "month", monthDay: 31 }, "2026-01-31", "2026-02-28"],
    [{ unit: "month", monthDay: 31 }, "2026-02-28", "2026-03-31"],
    [{ unit: "month", monthDay: 20 }, "2026-01-10", "2026-01-20"],
    [{ unit: "month", every: 2, monthDay: 20 }, "2026-01-10", "2026-03-20"],
    [{ unit: "month", every: 11, monthDay: "last" }, "2026-03-31", "2027-02-28"],
    [{ unit: "year" }, "2024-02-29", "2025-02-28"],
  ]
  for (const [value, day, next] of cases) {
    expect(nextOccurrence(rule(value), day), JSON.stringify([value, day])).toBe(next)
  }
})

test("every next occurrence is later, fits the rule and leaves none out", () => {
  // A fixed seed gives the same 3000 rules on each run, so a failure can be repeated. The product
  // stays below 2^53 and is therefore exact.
  let seed = 11
  const random = (n: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % n
  }
  const units = ["day", "week", "month", "year"] as const
  for (let run = 0; run < 3000; run++) {
    // `random(1)` is 0, so about half the rules have an interval of 1, the ones that the search
    // for gaps below can check. Weekdays may come twice or not at all, and members that don't
    // belong to the unit are left for the normalizer to drop.
    const value = rule({
      unit: units[random(4)]!,
      every: 1 + random(random(2) ? 1 : 30),
      weekdays: Array.from({ length: random(4) }, () => random(7)),
      ...(random(2) && { monthDay: random(5) ? 1 + random(31) : "last" }),
    })
    const day = addDays("2020-01-01", random(5000))
    const next = nextOccurrence(value, day)
    const [year, month, dayOfMonth] = dayParts(next)
    const wanted = value.monthDay === "last" ? 31 : (value.monthDay ?? dayParts(day)[2])
    // States the rule a second time without the code under test. For weeks and months it looks at
    // the weekday or the day of the month alone, not at how many weeks or months lie between.
    const fits = (candidate: string): boolean => {
      if (value.unit === "day") return daysBetween(day, candidate) === value.every
      if (value.unit === "week") {
        return (value.weekdays ?? [weekdayIndex(day)]).includes(weekdayIndex(candidate))
      }
      const [y, m, d] = dayParts(candidate)
      return d === Math.min(wanted, daysInMonth(y, m))
    }
    const text = `${JSON.stringify(value)} ${day} ${next}`
    expect(next > day, text).toBe(true)
    if (value.unit !== "year") expect(fits(next), text).toBe(true)
    else expect([year, month]).toEqual([dayParts(day)[0] + value.every, dayParts(day)[1]])
    expect(dayOfMonth).toBeGreaterThan(0)
    // With a longer interval, days that `fits` accepts are rightly passed over, such as the
    // Mondays of the weeks between. For years it would accept a day in each month.
    if (value.every > 1 || value.unit === "year") continue
    for (let between = addDays(day, 1); between < next; between = addDays(between, 1)) {
      if (fits(between)) expect.fail(`${text} passes over ${between}`)
    }
  }
})

// Done on the 17th, a daily task of the 14th has passed over the 15th, 16th and 17th. Counted from
// completion it starts at the day it was done, so nothing is missed.
test("a task that is done or skipped moves on", () => {
  const daily = rule({ unit: "day" })
  expect(advanceRepeat(daily, "2026-05-14", "2026-05-17", 0, true)).toEqual({
    next: "2026-05-18",
    missed: ["2026-05-15", "2026-05-16", "2026-05-17"],
    finished: false,
  })
  expect(
    advanceRepeat({ ...daily, basis: "completion" }, "2026-05-14", "2026-05-17", 0, true),
  ).toEqual({ next: "2026-05-18", missed: [], finished: false })
  const three = { ...daily, count: 3 }
  const over = { next: null, missed: [], finished: true }
  // Two earlier completions and this one reach the count of 3. A skip leaves it at 2, and the
  // series goes on.
  expect(advanceRepeat(three, "2026-05-17", "2026-05-17", 2, true)).toEqual(over)
  expect(advanceRepeat(three, "2026-05-17", "2026-05-17", 2, false).next).toBe("2026-05-18")
  const until = { ...daily, until: "2026-05-17" }
  expect(advanceRepeat(until, "2026-05-17", "2026-05-17", 0, true)).toEqual(over)
  expect(repeatPreview(until, "2026-05-16")).toEqual(["2026-05-16", "2026-05-17"])
})

test("rules in words", () => {
  const words = repeatPresets("2026-05-17").map(preset => describeRepeat(preset.rule, "2026-05-17"))
  expect(words).toEqual(["每天", "每个工作日", "每周日", "每月 17 日", "每年 5月17日"])
  // The end is in another year, yet its label shows month and day alone.
  const ended = rule({ unit: "month", every: 2, monthDay: 31, until: "2031-01-02" })
  expect(describeRepeat(ended, "2026-05-17")).toBe("每 2 个月的 31 日 · 至 1月2日")
  expect(describeRepeat(ended, "2026-05-17", false)).toBe("每 2 个月的 31 日")
  // Twelve months read as one year, so this must give the same words as the yearly preset above.
  const yearly = rule({ unit: "month", every: 12, monthDay: 17 })
  expect(describeRepeat(yearly, "2026-05-17")).toBe("每年 5月17日")
})

test("what is ahead when last night's is ticked isn't missed", () => {
  const daily = rule({ unit: "day" })
  const next = (time: string | undefined, now: string) => {
    const over = lastDayOver(daily, time, now)
    return advanceRepeat(daily, "2026-03-04", over, 0, true).next
  }
  const [today, tomorrow] = ["2026-03-05", "2026-03-06"]
  // At 00:10 the 22:00 occurrence of the 5th is still ahead, so it comes next and isn't missed. At
  // 09:00 the one of 07:00 is over and the 6th follows. Without a time, the day counts as begun
  // from 04:00.
  expect([
    next("22:00", `${today}T00:10`),
    next("07:00", `${today}T09:00`),
    next(undefined, `${today}T00:10`),
    next(undefined, `${today}T09:00`),
  ]).toEqual([today, tomorrow, today, tomorrow])
})

test("the latest occurrence is found also when the series is old", () => {
  const starts = ["01", "06", "29", "30", "31"].map(day => `2000-01-${day}`)
  const rules: Partial<RepeatRule>[] = [
    { unit: "day", every: 3 },
    { unit: "week", weekdays: [0, 3] },
    { unit: "week", every: 2, weekdays: [1] },
    { unit: "week", every: 3 },
    { unit: "month" },
    { unit: "month", every: 2, monthDay: 30 },
    { unit: "month", monthDay: "last" },
    { unit: "year" },
    { unit: "year", every: 4 },
    { unit: "week", basis: "completion" },
  ]
  for (const start of [...starts, "2000-02-29"]) {
    for (const value of rules.map(rule)) {
      const own = { monthDay: dayParts(start)[2], ...value }
      // Steps through the whole series from its start, as the reference for the leap in
      // `occurrenceUpTo`. Every third day until the end of 2025 makes under 3200 dates, so the
      // limit of 5000 cuts nothing off.
      const days = repeatPreview({ ...own, until: "2025-12-31" }, start, 5000)
      for (const [index, day] of days.entries()) {
        const series = { rule: value, date: { day: start }, start }
        // The day before the next occurrence is the last limit that must still find this one. The
        // final date has no successor, and its eve is the day itself.
        const eve = addDays(days[index + 1] ?? addDays(day, 1), -1)
        for (const limit of [day, eve]) {
          expect(occurrenceUpTo(series, limit).day, JSON.stringify([value, start, limit])).toBe(day)
        }
      }
    }
  }
})
