/*
 * Checks how a day becomes an address, how an address gives a day, and which notes count as the
 * note of a day or a period. The present day is passed in as `today`, so the results don't depend
 * on the clock. The builders make records and the two maps that `journalNotes` reads.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { journalDayHref, journalNotes, periodsWithNote, routeDay } from "./journalDays.ts"

const today = "2026-03-05"

const object = (id: string, title: string, classId: string, properties: ObjectProperties = {}) =>
  newObjectRecord(title, classId, properties, id)

const daily = (id: string, date: string) => object(id, date, classIds.dailyNote, { date })

const loaded = (objects: readonly ObjectRecord[], redirects: Record<string, string> = {}) => ({
  objects: PersistentMap.from(objects.map(record => [record.id, record])),
  redirects: PersistentMap.from(Object.entries(redirects)),
})

test.for([
  [today, null, "/journal"],
  [today, "a", "/journal"],
  ["2026-03-04", "a", "/o/a"],
  ["2026-03-04", null, "/journal/2026-03-04"],
] as const)("the address of %s with the note %s", ([day, noteId, href]) => {
  expect(journalDayHref(day, today, noteId)).toBe(href)
})

// An object's path takes the day of the shown note, while `/tasks` gives null even with a day at
// hand.
test.for([
  ["/journal", "2026-01-01", today],
  ["/journal/2026-02-01", null, "2026-02-01"],
  ["/o/a", "2026-01-01", "2026-01-01"],
  ["/o/a", null, null],
  ["/tasks", "2026-01-01", null],
] as const)("the day of %s while the note of %s is open", ([path, shown, day]) => {
  expect(routeDay(path, shown, today)).toBe(day)
})

test("of two notes of a day the one that leads to the other doesn't count", () => {
  // Both daily notes claim the same day, and the redirect is tried in both directions, so it alone
  // decides the winner. The page is left out because its class isn't that of daily notes.
  const notes = [daily("a", today), daily("b", today), object("c", "2026-03-04", classIds.page)]
  expect([...journalNotes(loaded(notes, { a: "b" }))]).toEqual([[today, "b"]])
  expect([...journalNotes(loaded(notes, { b: "a" }))]).toEqual([[today, "a"]])
  const trashed = notes.map(note => ({ ...note, deletedAt: 1 }))
  expect(journalNotes(loaded(trashed)).size).toBe(0)
})

test("a daily note of no real day has no place in the calendar", () => {
  expect(journalNotes(loaded([daily("a", "someday"), daily("b", "2026-02-30")])).size).toBe(0)
})

test("periods have their note by its key, or by the exact title of an ordinary one", () => {
  // The title ` w2553 ` counts once trimmed, but `W2554` doesn't, since the pattern wants a small
  // w.
  const objects = [
    object("a", "Our week", classIds.period, { period: "w2610" }),
    object("b", " w2553 ", classIds.page),
    object("c", "W2554", classIds.page),
    object("d", "2026", classIds.page),
  ]
  expect([...periodsWithNote(loaded(objects).objects).keys()].sort()).toEqual([
    "2026",
    "w2553",
    "w2610",
  ])
})
