/*
 * Checks how notes, closed tasks and log entries are assigned to days, months and years. The
 * helpers build records in March 2026 with only the fields that matter, and the tests compare ids
 * and group sizes. Note times are given in UTC, so the first test can set a time zone and see
 * entries cross midnight.
 */
import { afterEach, expect, test } from "vitest"
import { setTimeZone } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TaskLogEntry } from "#model/tasks/taskModel.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { doneOnDay, notesOfDay, periodTaskGroups, pickDayGroup } from "./daySummary.ts"

// The time zone is shared by the whole module, so one that is left set would shift the days of
// later tests.
afterEach(() => setTimeZone(null))

/**
 * Takes the day and the time, so "09T17:00" is 17:00 UTC on 9 March.
 */
const at = (time: string) => Date.parse(`2026-03-${time}:00Z`)

const object = (
  id: string,
  created: string,
  updated: string,
  more: Partial<ObjectRecord> = {},
): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.concept,
  properties: {},
  createdAt: at(created),
  lastUpdated: at(updated),
  ...more,
})

const task = (id: string, completed?: string): ObjectRecord => {
  const properties: ObjectProperties = completed
    ? { [taskStatusProperty.id]: ["done"], [taskCompletedProperty.id]: completed }
    : {}
  return object(id, "01T08:00", "10T08:00", { objectClassId: classIds.task, properties })
}

/**
 * The day of the occurrence is the same for all entries while the time of ticking varies, so the
 * tests show that the latter decides where an entry is listed.
 */
const entry = (id: string, taskId: string, when: string, action: "done" | "skip" = "done") =>
  ({ id, taskId, day: "2026-03-09", action, at: when }) satisfies TaskLogEntry

const idsOf = (list: readonly { readonly id: string }[]) => list.map(({ id }) => id)

test("a day has its notes by the user's clock, each new one only among the new", () => {
  setTimeZone("Asia/Shanghai")
  const iteration = { iteration: ["2026-03-10"] } as ObjectProperties
  // Shanghai is 8 hours ahead of UTC: 17:00 on the 9th is 01:00 on the 10th there, and 16:30 on
  // the 10th is already 00:30 on the 11th. The deleted note and the daily note fall on the right
  // day but must not show up.
  const objects = [
    object("late evening in London", "09T17:00", "10T01:00"),
    object("already tomorrow", "10T16:30", "10T16:30"),
    object("edited", "01T08:00", "10T02:00"),
    object("iterated", "01T08:00", "10T03:00", { properties: iteration }),
    object("deleted", "10T02:00", "10T02:00", { deletedAt: at("10T03:00") }),
    object("daily", "10T02:00", "10T02:00", { objectClassId: classIds.dailyNote }),
  ]
  const notes = notesOfDay(PersistentMap.from(objects.map(note => [note.id, note])), "2026-03-10")
  const summary = { done: [], ...notes }
  expect(idsOf(summary.created)).toEqual(["late evening in London"])
  // The latest change comes first. The note from London was changed on this day too, but is left
  // out because it is among the new ones.
  expect(idsOf(summary.updated)).toEqual(["iterated", "edited"])
  expect(idsOf(summary.iterated)).toEqual(["iterated"])
  // Nothing was done on this day, so the wish for that group gives way to one with entries.
  expect(pickDayGroup(summary, "done")).toBe("updated")
})

test("closed tasks and logged occurrences stand in the order in which they were done", () => {
  const tasks = [task("closed", "2026-03-10T12:00"), task("repeats"), task("undated", undefined)]
  const log = [
    entry("evening", "repeats", "2026-03-10T18:00"),
    entry("skipped", "repeats", "2026-03-10T08:00", "skip"),
    entry("other day", "repeats", "2026-03-11T08:00"),
    entry("of a deleted task", "gone", "2026-03-10T08:00"),
  ]
  const done = doneOnDay(tasks, "2026-03-10", log)
  // The times are 08:00, 12:00 and 18:00. A skipped occurrence is listed as well, whereas the
  // entry whose task isn't in the list is dropped.
  expect(done.map(item => item.entry?.id ?? item.task.id)).toEqual(["skipped", "closed", "evening"])

  const groupsOf = (unit: "month" | "year", key: string) =>
    periodTaskGroups(tasks, { unit, key }, log).map(group => [group.key, group.items.length])
  expect(groupsOf("month", "M2603")).toEqual([
    ["2026-03-10", 3],
    ["2026-03-11", 1],
  ])
  // The 3 items of the 10th and the 1 of the 11th come together under their month.
  expect(groupsOf("year", "2026")).toEqual([["2026-03", 4]])
  expect(groupsOf("month", "M2604")).toEqual([])
})

test("the last occurrence of a series closes its task, and is one completion", () => {
  const errand = task("errand", "2026-03-10T18:00")
  const repeat = { [taskRepeatProperty.id]: { unit: "day" } }
  const tasks = [{ ...errand, id: "series", properties: { ...errand.properties, ...repeat } }]
  // The entry has the same time as the completion of the repeating task, and both describe one
  // event, so counting each would give 2.
  const log = [entry("last", "series", "2026-03-10T18:00")]
  expect(doneOnDay(tasks, "2026-03-10", log)).toHaveLength(1)
  // An errand that was done again is two.
  const twice = [entry("first", "errand", "2026-03-10T09:00")]
  // This task has no repeat rule, and its entry is from 09:00 while it was completed at 18:00, so
  // both count.
  expect(doneOnDay([errand], "2026-03-10", twice)).toHaveLength(2)
  const [month] = periodTaskGroups(tasks, { unit: "month", key: "M2603" }, log)
  expect(month?.items).toHaveLength(1)
})
