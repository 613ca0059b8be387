/*
 * Runs the edit functions of the date picker on dates written as text and compares the results as
 * text again. Each row is parsed, changed by one edit and formatted, so parseDateValue and
 * formatDateValue take part in every result. The rows share no state and can stand in any order.
 */
import { expect, test } from "vitest"
import { type DateValue, formatDateValue, parseDateValue } from "#model/dates/dateValue.ts"
import { endingAt, endingOn, onDay, startingAt, startingOn } from "./dateEdits.ts"

test("each part of the picker changes its part of the date", () => {
  // Each row holds the date before, the edit and the expected text. For 09:00/10:30 moved to start
  // at 11:00, the old end is over, so it shifts by the same two hours to 12:30. A night shift
  // moved to March 8 first gets that day as its end, then March 9, because 07:45 comes before
  // 20:45.
  const cases: [string, (value: DateValue) => DateValue, string][] = [
    ["2026-03-05T09:00/17:00", value => onDay(value, "2026-03-06"), "2026-03-06T09:00"],
    ["2026-03-05/2026-03-07", value => startingOn(value, "2026-03-06"), "2026-03-06/2026-03-07"],
    ["2026-03-05/2026-03-07", value => startingOn(value, "2026-03-09"), "2026-03-09"],
    ["2026-03-05", value => endingOn(value, "2026-03-07"), "2026-03-05/2026-03-07"],
    ["2026-03-05", value => endingOn(value, "2026-03-01"), "2026-03-05"],
    // Either both ends have a time, or none has.
    ["2026-03-05T09:00", value => endingOn(value, "2026-03-07"), "2026-03-05T09:00"],
    ["2026-03-05T09:00", value => endingAt(value, "10:30"), "2026-03-05T09:00/10:30"],
    [
      "2026-03-05T09:00/10:30",
      value => endingOn(value, "2026-03-07"),
      "2026-03-05T09:00/2026-03-07T10:30",
    ],
    ["2026-03-05T09:00/10:30", value => startingAt(value, ""), "2026-03-05"],
    ["2026-03-05T09:00/10:30", value => endingAt(value, ""), "2026-03-05T09:00"],
    ["2026-03-05T09:00/10:30", value => startingAt(value, "10:00"), "2026-03-05T10:00/10:30"],
    ["2026-03-05T09:00/10:30", value => startingAt(value, "11:00"), "2026-03-05T11:00/12:30"],
    // Night shifts end on the next day.
    ["2026-03-05T20:45", value => endingAt(value, "07:45"), "2026-03-05T20:45/2026-03-06T07:45"],
    [
      "2026-03-05T20:45/2026-03-06T07:45",
      value => endingOn(value, "2026-03-05"),
      "2026-03-05T20:45/2026-03-06T07:45",
    ],
    [
      "2026-03-05T20:45/2026-03-06T07:45",
      value => startingOn(value, "2026-03-08"),
      "2026-03-08T20:45/2026-03-09T07:45",
    ],
    [
      "2026-03-05T20:45/2026-03-06T07:45",
      value => endingAt(value, "23:00"),
      "2026-03-05T20:45/23:00",
    ],
    [
      "2026-03-05T09:00/2026-03-07T17:00",
      value => endingAt(value, "08:00"),
      "2026-03-05T09:00/2026-03-07T08:00",
    ],
  ]
  for (const [before, edit, after] of cases) {
    // The message names the row. A failing row ends the loop, so later ones stay unchecked until
    // it passes.
    expect(formatDateValue(edit(parseDateValue(before)!)), `${before} to ${after}`).toBe(after)
  }
})
