/*
 * Checks that dayInSeries finds the planned day behind a moved one, so that a two-week rule keeps
 * its weeks.
 */
import { expect, test } from "vitest"
import { advanceRepeat, type RepeatRule } from "#model/tasks/repeatRules.ts"
import { dayInSeries } from "./dayInSeries.ts"

test("a task for every second week stays in its weeks when one occurrence is put off or comes earlier", () => {
  const sundays: RepeatRule = { unit: "week", every: 2, basis: "calendar", weekdays: [6] }
  // Planned for Sunday 2026-05-17.
  const cases: [moved: string, past: string[], next: string][] = [
    ["2026-05-18", [], "2026-05-31"],
    ["2026-05-18", ["2026-05-03"], "2026-05-31"],
    ["2026-05-26", ["2026-05-03"], "2026-05-31"],
    ["2026-05-15", ["2026-05-03"], "2026-05-31"],
    // The occurrence before was put off, too.
    ["2026-05-18", ["2026-04-19", "2026-05-04"], "2026-05-31"],
    // Moved to the other weeks for good.
    ["2026-05-24", ["2026-05-03"], "2026-06-07"],
  ]
  for (const [moved, past, next] of cases) {
    // Moved to Tuesday 26 May after 3 May: the next occurrence, 17 May, is the last one not after
    // the 26th, and advancing from it gives 31 May.
    const from = dayInSeries(sundays, moved, past)
    expect(advanceRepeat(sundays, from, moved, 0, true).next, `${moved} ${past}`).toBe(next)
  }
})
