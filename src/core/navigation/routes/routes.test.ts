/*
 * Checks the functions that turn addresses into tab keys, journal visits and search parameters,
 * and that move or refuse paths. They work on plain strings and callbacks, so no page or router is
 * set up.
 */
import { expect, test } from "vitest"
import { classIds, legacyPeriodClassIds } from "#model/objects/builtinClasses.ts"
import {
  isRestorableRoute,
  legacyObjectsSearch,
  mapObjectPath,
  parseNotesSearch,
  readSearch,
  routeKey,
  routeUsageEvent,
  searchQuery,
} from "./routes.ts"

test.each([
  ["/o/a/b/x", "object:a"],
  ["/o/a/z/x", "object:a"],
  ["/notes?type=T&tag=x", "objects:tag:x"],
  ["/objects?type=T&q=1", "objects:T"],
  ["/notes", "objects:"],
  ["/tasks?s=today", "tasks"],
  // A path that could be taken for a number is in quotes.
  ["/path?p=%222026%22", "path:2026"],
  ["/path?p=a%2Fb", "path:a/b"],
  ["/search?q=x", "/search"],
  ["/journal/2024-01-01", "/journal/2024-01-01"],
])("%s is the tab %s", (href, key) => {
  // A tag wins over a type, and other parameters such as `q` don't make a new tab.
  expect(routeKey(href).key).toBe(key)
})

test("tabs come back only for places that there are", () => {
  const open = ["/notes?x", "/search", "/path?p=1", "/journal/2024-01-01", "/o/a", "/o/a/z/b"]
  const refused = [
    "/journal?x",
    "/graph?x",
    "/calendar",
    "/journal/today",
    "/o/a?x",
    "/o/a/c/b",
    "/o/",
    "//evil.example",
    "javascript:alert(1)",
  ]
  // A query is accepted only on the paths in `queryRoutes`, so `/notes?x` passes while
  // `/journal?x` is refused.
  expect(open.filter(href => !isRestorableRoute(href))).toEqual([])
  expect(refused.filter(isRestorableRoute)).toEqual([])
})

test("the paths of an object follow it", () => {
  const move = (path: string) => mapObjectPath(path, (id, block) => (id === "a" ? `${block}2` : id))
  // For `/o/a/b/x` the callback gets `a` and `x` and returns `x2`. The block part `/b/x` is kept.
  expect(["/o/a/b/x", "/o/c/z/x", "/notes"].map(move)).toEqual(["/o/x2/b/x", "/o/c/z/x", "/notes"])
})

test("visits of the journal are told by their day, also through its note", () => {
  const event = (path: string) =>
    routeUsageEvent(path, "2026-05-17", id => (id === "day 1" ? "2026-05-01" : null))?.payload
  expect(event("/journal")).toEqual({ date: "2026-05-17" })
  expect(event("/journal/2026-01-02")).toEqual({ date: "2026-01-02" })
  // The id is decoded before the lookup, so `day%201` is found as `day 1`.
  expect(event("/o/day%201")).toEqual({ date: "2026-05-01" })
  expect(event("/graph")).toEqual({ scope: "page" })
  // `%E0%A4%A` is a broken escape. Decoding it throws, so the raw id is looked up and gives no
  // date.
  for (const path of ["/o/other", "/o/%E0%A4%A", "/notes"]) expect(event(path)).toBeUndefined()
})

test("search parameters are kept as far as they make sense", () => {
  expect(parseNotesSearch({ tag: "a", type: "b", q: "", v: "", tidy: "true", z: "z" })).toEqual({
    tag: "a",
    tidy: true,
  })
  const legacy = { type: legacyPeriodClassIds.week, q: "x", tag: "a", tidy: "true" }
  // Only `type` and `q` are passed on, so here the tag can't push out the type.
  expect(legacyObjectsSearch(legacy)).toEqual({ type: classIds.period, q: "x" })
  // Only a text that begins with a quote is written as JSON; `2026` goes in bare and still comes
  // back as text.
  for (const q of ["2026", "true", '"quoted"', "名 & 1"]) {
    expect(readSearch(searchQuery({ q, type: undefined }))).toEqual({ q })
  }
  expect(readSearch("?q=%222026%22&x")).toEqual({ q: "2026", x: "" })
})
