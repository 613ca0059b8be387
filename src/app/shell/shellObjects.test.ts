/*
 * Checks the order, the window of days and the limits of offlinePreloadIds on small maps of
 * made-up records.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { offlinePreloadIds } from "./shellObjects.ts"

const today = "2026-03-10"

const object = (id: string, lastUpdated = 0, more: Partial<ObjectRecord> = {}): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.page,
  properties: {},
  createdAt: 0,
  lastUpdated,
  ...more,
})

const day = (date: string): ObjectRecord =>
  object(date, 0, { objectClassId: classIds.dailyNote, properties: { date } })

const idsOf = (objects: readonly ObjectRecord[], favorites: string[], visited: string[]) =>
  offlinePreloadIds(new Map(objects.map(each => [each.id, each])), favorites, visited, today)

test("a phone keeps favourites, the last days, visited notes and the newest ones", () => {
  const objects = [
    object("old", 1),
    object("new", 2),
    object("seen"),
    object("tag", 9, { objectClassId: classIds.tag }),
    object("trashed", 9, { deletedAt: 1 }),
    day("2026-02-23"),
    day("2026-02-24"),
  ]
  // The id "gone" isn't in the map and "trashed" is deleted, so both drop out. The day 2026-02-24
  // lies exactly 14 days back and is the first one kept.
  const ids = idsOf(objects, ["tag", "gone"], ["seen", "trashed", "tag"])
  expect(ids).toEqual(["tag", "2026-02-24", "seen", "new", "old"])
})

test("and not all of what was ever written", () => {
  const many = Array.from({ length: 300 }, (_, index) => object(`n${index}`, index))
  const ids = many.map(({ id }) => id)
  // The visits give n0 to n39, then the newest notes follow from n299 down to n260.
  expect(idsOf(many, [], ids)).toEqual([...ids.slice(0, 40), ...ids.slice(-40).reverse()])
  // Favourites have no limit of their own, so only the total cuts these 300.
  expect(idsOf(many, ids, [])).toHaveLength(120)
})
