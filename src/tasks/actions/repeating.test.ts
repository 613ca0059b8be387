/*
 * Plays each series of the table on one device, day by day: the clock is set, the deed is done,
 * and the task's new date is compared. The steps of a series build on each other, since they
 * change the same task.
 */
import { afterEach, expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty, taskRepeatProperty } from "#model/objects/builtinProperties.ts"
import type { RepeatRule } from "#model/tasks/repeatRules.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

afterEach(() => {
  vi.useRealTimers()
})

/** What the user does on a day, and the date that the task has then. */
type Step = [today: string, deed: "moves" | "ticks" | "unticks" | "skips", date: string]

/**
 * A date moved for once keeps the series, as in the two-week one: Monday 9 March is put off to the
 * 18th, and its tick still leads to the 23rd, 14 days after the 9th. Unticking returns to the
 * 18th, the day in the log. A rule without a fixed day can take a new one instead: with a first
 * date of 5 March, set to 1 April on that same day, it goes on to 1 May.
 */
const series: [name: string, rule: Partial<RepeatRule>, date: string, ...steps: Step[]][] = [
  [
    "rent of the 30th that is put off twice",
    { unit: "month", monthDay: 30 },
    "2026-03-30",
    ["2026-03-30", "moves", "2026-04-02"],
    ["2026-04-02", "moves", "2026-04-04"],
    ["2026-04-04", "ticks", "2026-04-30"],
  ],
  [
    "rent every third month",
    { unit: "month", every: 3, monthDay: 30 },
    "2026-03-30",
    ["2026-03-30", "moves", "2026-04-02"],
    ["2026-04-02", "ticks", "2026-06-30"],
  ],
  [
    "rent that is paid before its day",
    { unit: "month", monthDay: 30 },
    "2026-03-30",
    ["2026-03-30", "ticks", "2026-04-30"],
    ["2026-04-27", "moves", "2026-04-27"],
    ["2026-04-27", "ticks", "2026-05-30"],
    ["2026-04-27", "unticks", "2026-04-27"],
    ["2026-04-27", "ticks", "2026-05-30"],
    ["2026-05-30", "moves", "2026-06-02"],
    ["2026-06-02", "ticks", "2026-06-30"],
  ],
  [
    "every two weeks on Monday, put off to Wednesday of the next week",
    { unit: "week", every: 2, weekdays: [0] },
    "2026-03-09",
    ["2026-03-08", "moves", "2026-03-18"],
    ["2026-03-18", "ticks", "2026-03-23"],
    ["2026-03-18", "unticks", "2026-03-18"],
    ["2026-03-18", "ticks", "2026-03-23"],
    ["2026-03-23", "skips", "2026-04-06"],
  ],
  [
    "a weekday that was chosen before the first date",
    { unit: "week", every: 2, weekdays: [0] },
    "2026-03-05",
    ["2026-03-05", "moves", "2026-03-09"],
    ["2026-03-09", "ticks", "2026-03-23"],
  ],
  [
    "every month, typed on the 5th, then set to 1 April",
    { unit: "month" },
    "2026-03-05",
    ["2026-03-05", "moves", "2026-04-01"],
    ["2026-04-01", "ticks", "2026-05-01"],
    ["2026-04-20", "moves", "2026-05-03"],
    ["2026-05-03", "ticks", "2026-06-01"],
  ],
  [
    "every month, missed on the 5th",
    { unit: "month" },
    "2026-03-05",
    ["2026-03-09", "moves", "2026-03-10"],
    ["2026-03-10", "ticks", "2026-04-05"],
  ],
  [
    "every month from the 31st",
    { unit: "month" },
    "2026-01-31",
    ["2026-01-31", "ticks", "2026-02-28"],
    ["2026-02-28", "ticks", "2026-03-31"],
  ],
  [
    "a birthday in a leap year",
    { unit: "year" },
    "2024-02-29",
    ["2024-02-29", "ticks", "2025-02-28"],
    ["2025-02-27", "moves", "2025-03-02"],
    ["2025-03-02", "ticks", "2026-02-28"],
    ["2027-03-01", "ticks", "2028-02-29"],
  ],
  [
    "every three days",
    { unit: "day", every: 3 },
    "2026-03-09",
    ["2026-03-09", "moves", "2026-03-10"],
    ["2026-03-10", "ticks", "2026-03-13"],
  ],
]

test("a day that the rule names stays, and others once they count", async () => {
  const client = await openDevice()
  const { data } = client
  // Fakes just Date. Real timers go on, so work that waits for one is not stuck.
  vi.useFakeTimers({ toFake: ["Date"] })
  for (const [name, written, first, ...steps] of series) {
    // The task has to be created on the day of its first step, not on the last day of the series
    // before.
    vi.setSystemTime(`${steps[0]![0]}T12:00`)
    const rule = { every: 1, basis: "calendar", ...written }
    const { made } = await data.createTitled(name, classIds.task, {
      [taskDateProperty.id]: first,
      [taskRepeatProperty.id]: rule,
    })
    const task = () => data.outlineStore.getState().objects.get(made!.id)!
    // "ticks" and "unticks" both become the same press below, so the expected date is what tells
    // them apart.
    for (const [today, deed, date] of steps) {
      vi.setSystemTime(`${today}T12:00`)
      if (deed === "moves") await data.setTaskProperty(task(), taskDateProperty.id, date)
      else if (deed === "skips") await data.completeRepeatingTask(task(), true)
      else await data.toggleTasks([task()])
      expect(task().properties[taskDateProperty.id], `${name}, ${today} ${deed}`).toBe(date)
    }
    // completeRepeatingTask can store an anchored rule on the way, yet the rule is as written once
    // the steps are over.
    expect(task().properties[taskRepeatProperty.id]).toEqual(rule)
  }
})
