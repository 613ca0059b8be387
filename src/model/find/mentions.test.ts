/*
 * Checks where the first mention of a name starts, passing over mere parts of dates: in the third
 * row, 6 is skipped and 23 counts.
 */
import { expect, test } from "vitest"
import { mentionFinder } from "./mentions.ts"

test.each<[text: string, name: string, at: number | null]>([
  ["Paid on 31.12.2017", "2017", null],
  ["From 2017-12-31 on", "2017-12", null],
  ["12/31/2017, and all of 2017", "2017", 23],
  ["From 2016-2017 on", "2017", 10],
  ["On 2017-12-31", "2017-12-31", 3],
])("%s mentions %s at %s", (text, name, at) => {
  expect(mentionFinder([])(text, name)?.[0] ?? null).toBe(at)
})
