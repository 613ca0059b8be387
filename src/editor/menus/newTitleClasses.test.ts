/*
 * Pins down which types a new title can have. A title that names a day or a period fixes one type,
 * while others get a short direct choice and a longer menu. Many cases are near misses, such as a
 * day that doesn't exist.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  classifyNewTitle,
  createMenuClasses,
  createsInstantly,
  newObjectCandidate,
} from "./newTitleClasses.ts"

const { concept, idea, dailyNote, period, page, book, movie, person, okr } = classIds

test.each([
  [" Spaced repetition ", "Spaced repetition", [concept, idea], true],
  ["2024-05-01", "2024-05-01", [dailyNote], false],
  ["2024-02-30", "2024-02-30", [concept, idea], true],
  ["W2415", "w2415", [period], false],
  ["q2405", "q2405", [concept, idea], true],
  ["2024", "2024", [concept, idea], true],
])("%s", (typed, title, direct, more) => {
  expect(classifyNewTitle(typed)).toEqual({ title, direct, more })
})

test("the choice of classes", () => {
  const plain = [page, book, movie, person, okr]
  expect(createMenuClasses("Ada", ["mine"])).toEqual([...plain, "mine"])
  // The title goes untrimmed to parsePeriodKey, which still has to find the year between the
  // blanks.
  expect(createMenuClasses(" 2024 ", ["mine"])).toEqual([...plain, period, "mine"])
})

test("a title that is taken or missing makes nothing new", () => {
  const exists = (title: string) => title === "w2415"
  // Only “w2415” is taken here, so “W2415” is refused because the title is normalised before it is
  // looked up.
  expect(newObjectCandidate("W2415", exists)).toBeNull()
  expect(newObjectCandidate("  ", exists)).toBeNull()
  expect(newObjectCandidate("W2416", exists)?.title).toBe("w2416")
})

test("only the notes of days and periods are there at once", () => {
  expect(createsInstantly("2024-05-01", page)).toBe(true)
  expect(createsInstantly("m2405", page)).toBe(true)
  expect(createsInstantly("2024", period)).toBe(true)
  // Four digits alone name a period only when the chosen class is the period class.
  expect(createsInstantly("2024", page)).toBe(false)
})
