/*
 * Checks the habit statistics against small calendars built around one fixed Wednesday. `countsOn`
 * turns a list of days into a map where each listed day meets both targets and the other days are
 * missing. Tests hand that map to the functions together with a fixed day, so no result depends on
 * the clock. Folding a list is checked last and needs no dates.
 */
import { expect, test } from "vitest"
import {
  type DayCount,
  foldList,
  reviewGrid,
  reviewLevel,
  reviewLevels,
  reviewMonthMet,
  reviewStreak,
  reviewWeekTotals,
} from "./reviewStats.ts"

const today = "2026-03-04" // a Wednesday

const full: DayCount = { iterated: 5, created: 10 }

const countsOn = (...days: readonly string[]) => new Map(days.map(day => [day, full]))

test.each([
  [0, 0, 0],
  [0, 1, 1],
  [4, 10, 2],
  [5, 0, 2],
  [5, 10, 3],
])("%i revisited and %i new notes are level %i", (iterated, created, level) => {
  expect(reviewLevel({ iterated, created })).toBe(level)
})

test("a streak outlives the day that is not met yet", () => {
  expect(reviewStreak(countsOn("2026-03-02", "2026-03-03"), today)).toBe(2)
  expect(reviewStreak(countsOn("2026-03-02", "2026-03-03", today), today)).toBe(3)
  // Today isn't met, so counting starts at 3 March. That day isn't met either, so the streak is 0
  // although 2 March was met.
  expect(reviewStreak(countsOn("2026-03-02"), today)).toBe(0)
})

test("week and month count up to today", () => {
  const counts = countsOn("2026-02-28", "2026-03-01", "2026-03-02", today, "2026-03-05")
  // 28 February belongs to another month and 5 March is still to come, which leaves 1, 2 and 4
  // March.
  expect(reviewMonthMet(counts, today)).toBe(3)
  // The week starts on Monday, 2 March. Two full days up to today give 2 × 5 and 2 × 10; 1 March
  // is the Sunday before.
  expect(reviewWeekTotals(counts, today)).toEqual({ iterated: 10, created: 20 })
})

test("the heat map ends with this week, and its days to come are empty", () => {
  const { columns, months } = reviewGrid(countsOn(today, "2026-03-05"), today, 4)
  expect(columns.map(([monday]) => monday!.day)).toEqual([
    "2026-02-09",
    "2026-02-16",
    "2026-02-23",
    "2026-03-02",
  ])
  // Monday and Tuesday have no entry, Wednesday is full. Thursday has counts but stays a dash,
  // since it is after today.
  expect(
    columns
      .at(-1)!
      .map(({ level, future }) => (future ? "-" : level))
      .join(""),
  ).toBe("003----")
  expect(months).toEqual(["2026-02", null, null, "2026-03"])
  // With three weeks the second column starts in February and the third in March, so the first
  // column gets no label.
  expect(reviewGrid(new Map(), today, 3).months).toEqual([null, null, "2026-03"])
})

test("a widget gets a digit for each day", () => {
  const { start, levels } = reviewLevels(countsOn("2026-03-02"), "2026-03-02")
  // 53 weeks are 371 days. Today is a Monday here, so the six days after it drop out and 365
  // remain.
  expect([start, levels.length, levels.at(-1)]).toEqual(["2025-03-03", 365, "3"])
})

test("only a long list folds", () => {
  const list = [1, 2, 3, 4, 5, 6, 7, 8]
  expect(foldList(list, true)).toEqual({ shown: [1, 2, 3, 4, 5, 6], rest: 2, foldable: true })
  expect(foldList(list, false)).toEqual({ shown: list, rest: 0, foldable: true })
  expect(foldList([1], true)).toEqual({ shown: [1], rest: 0, foldable: false })
})
