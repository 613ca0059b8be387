/*
 * Each row gives a reader one format and one name, with the day expected or null. A name that
 * doesn't fit the format can still be read in one of the usual forms, as "5.1.2024" is under
 * "YYYY-MM-DD".
 */
import { expect, test } from "vitest"
import { dayReader } from "./dayNames.ts"

// A part that a format repeats must match the same text again, so a folder 2023 with a note of
// 2024 gives null. Names of 200 characters still reach the patterns, while the one of 200,000 is
// refused by its length.
test.each([
  ["DD.MM.YYYY", "05.01.2024", "2024-01-05"],
  ["DD.MM.YYYY", "Jan 5th, 2024", "2024-01-05"],
  ["YYYY-MM-DD", "5.1.2024", "2024-01-05"],
  ["YYYY-MM-DD", "5 de enero de 2024", "2024-01-05"],
  ["YYYY-MM-DD", "5. Stock 2024", null],
  ["DD.MM.YYYY", "2024-01-05 Friday", "2024-01-05"],
  ["DD.MM.YYYY", "2024-01-05-周五", "2024-01-05"],
  ["DD.MM.YYYY", "2024-01-05 週五", "2024-01-05"],
  ["DD.MM.YYYY", "2024-01-05 Fr.", "2024-01-05"],
  ["DD.MM.YYYY", "2024-01-05 Monday", null],
  ["DD.MM.YYYY", "2024-01-05 Lunch", null],
  ["dddd, MMMM Do YYYY", "Friday, January 5th 2024", "2024-01-05"],
  ["YYYY/MM/YYYY-MM-DD", "daily/2024/01/2024-01-05", "2024-01-05"],
  ["YYYY/MM/YYYY-MM-DD", "daily/2023/01/2024-01-05", null],
  ["YYYY/MM/YYYY-MM-DD dddd", "2024-01-05 Friday", "2024-01-05"],
  ["ddd DD.MM.YYYY", "ven. 05.01.2024", "2024-01-05"],
  ["D. MMMM YYYY", "5. März 2024", "2024-03-05"],
  ["YYYY/MM/Do MMM YYYY", "Diário/2024/08/5º ago. 2024", "2024-08-05"],
  ["D MMMM YYYY", "5 августа 2024", "2024-08-05"],
  ["YYYY年MMMDo", "2024年12月5日", "2024-12-05"],
  ["D. MMMM YYYY", "5. Woche 2024", null],
  ["YYYY/MM/DD", "05", null],
  ["[day] D-M-YYYY", "day 5-1-2024", "2024-01-05"],
  ["MM/DD/YYYY", "31/12/2024", null],
  ["(((", "(((", null],
  ["d".repeat(200), "a".repeat(200), null],
  ["dddd/dddd!", "a".repeat(200), null],
  ["dddd/dddd!", "a/".repeat(100_000), null],
])("in the format %s the note %s is the journal of %s", (format, name, day) => {
  expect(dayReader([format])(name)).toBe(day)
})
