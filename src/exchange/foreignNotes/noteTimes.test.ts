/*
 * Checks which fields of a note's head become UTC times and which are left over, with and without
 * a day.
 */
import { expect, test } from "vitest"
import { fieldsOf } from "./noteFields.ts"
import { noteTimes } from "./noteTimes.ts"

const read = (head: string, day: string | null = null) => {
  const { rest, ...times } = noteTimes(fieldsOf(head)!, day)
  return [times, rest.map(({ written }) => written)]
}

test("the times in a note's fields are its own, and what is no time stays readable", () => {
  // A bare day becomes noon UTC; 10:00 at +02:00 becomes 08:00.
  expect(read("created: 2019-03-04\nUpdated: 2020-01-02T10:00+02:00\nby: me")).toEqual([
    { createdAt: "2019-03-04T12:00:00.000Z", changedAt: "2020-01-02T08:00:00.000Z" },
    ["by: me"],
  ])
  // Without a day, `date` isn't a known name, so even a valid one stays.
  expect(read("created: in spring\ndate: 2020-01-02")).toEqual([
    {},
    ["created: in spring", "date: 2020-01-02"],
  ])
  // A day's note has the times of its day.
  const head = "date: 2024-01-05\ncreated: 2024-01-05 22:10\nupdated: 2024-02-01"
  expect(read(head, "2024-01-05")).toEqual([{}, ["updated: 2024-02-01"]])
})
