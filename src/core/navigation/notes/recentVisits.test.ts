// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { recentIds, recentVisitsStore, recordVisit } from "./recentVisits.ts"

test("visits keep their order, and merged notes count for those they went into", () => {
  // The clock stands still at 1000, so later times come from adding one to the newest visit: a
  // gets 1000, b 1001, a again 1002 and c 1003. The second b in a row is skipped, and the tag t
  // only changes `last`.
  vi.useFakeTimers({ now: 1000 })
  const object = (id: string, objectClassId: string = classIds.page, lastUpdated = 1) => ({
    id,
    title: id,
    objectClassId,
    properties: {},
    createdAt: 1,
    lastUpdated,
  })
  setObjects([
    object("a"),
    object("b", undefined, 5000),
    object("c", undefined, 900),
    object("t", classIds.tag),
  ])
  for (const id of ["a", "b", "b", "a", "t", "c"]) recordVisit(id)
  const { visits, last } = recentVisitsStore.getState()
  expect([visits.map(({ id }) => id), last]).toEqual([["c", "a", "b"], "c"])
  expect(visits.map(({ at }) => at)).toEqual([1003, 1002, 1001])
  expect(JSON.parse(localStorage.getItem("plenk-os:recent-visits")!)).toEqual(visits)

  const { objects, redirects } = outlineStore.getState()
  // With c leading to b, b takes c's time of 1003, ahead of a with 1002. The record of c still
  // exists, so its change at 900 keeps it in the lists that go by changes.
  const merged = redirects.set("c", "b")
  const listed = (mode: "viewed" | "modified" | "combined") =>
    recentIds(mode, visits, objects, merged, 9)
  expect(listed("viewed")).toEqual(["b", "a"])
  expect(listed("modified")).toEqual(["b", "c", "a"])
  expect(listed("combined")).toEqual(["b", "a", "c"])
  vi.useRealTimers()
})
