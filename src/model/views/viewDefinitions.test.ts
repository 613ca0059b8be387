/*
 * Feeds malformed and partly valid raw values to the parsers and compares what is left of them. A
 * bad entry costs only itself, while a missing id or a lack of listed classes costs the whole view
 * or database.
 */
import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import {
  defaultDatabaseViews,
  parseDatabaseDefinition,
  parseFilter,
  parseStoredViews,
  parseView,
} from "./viewDefinitions.ts"

// The op picks the branch: `is` belongs to the value ops, so it is refused for the date field
// `updated`, just as `within` is refused for `title`. Keys that the op has no use for, such as
// `days` beside `on`, are left out of the result.
test("a filter fits its field or is dropped", () => {
  const cases: readonly [raw: unknown, kept: unknown][] = [
    [{ field: "updated", op: "is", values: ["a"] }, null],
    [{ field: "title", op: "within", days: 3 }, null],
    [{ field: "updated", op: "within", days: -1 }, null],
    [{ field: "updated", op: "on", day: "tomorrow" }, null],
    [
      { field: "journal", op: "on", day: "this", days: 3 },
      { field: "journal", op: "on", day: "this" },
    ],
    [
      { field: "p:x", op: "is", values: [1, "a"] },
      { field: "p:x", op: "is", values: ["a"] },
    ],
    [
      { field: "links", op: "empty" },
      { field: "links", op: "empty", values: [] },
    ],
    [["updated"], null],
  ]
  for (const [raw, kept] of cases) expect(parseFilter(raw)).toEqual(kept)
})

test("a view keeps what is valid of it", () => {
  // Widths must lie between 40 and 1200, so 30 is dropped and 250.6 is rounded to 251.
  const widths = { updated: 30, "p:a": 250.6 }
  expect(parseView({ id: "one", name: " ", layout: "kanban", sorts: "x", widths })).toEqual({
    id: "one",
    layout: "table",
    filters: [],
    sorts: [],
    group: null,
    widths: { "p:a": 251 },
  })
  expect(parseView({ id: "" })).toBeNull()
  // The first view with an id wins, so the nameless second `a` is lost. `tag` has no views left
  // and gets no key.
  const stored = JSON.stringify({ notes: [{ id: "a", name: "first" }, { id: "a" }], tag: [] })
  expect([...parseStoredViews(stored)]).toMatchObject([["notes", [{ id: "a", name: "first" }]]])
  for (const text of [null, "[]", "{"]) expect(parseStoredViews(text).size).toBe(0)
})

test("a database shows listed classes only", () => {
  expect(parseDatabaseDefinition({ classIds: [classIds.tag, "gone"] })).toBeNull()
  // The repeated book counts once, at its first place. The view `{}` has no id, so the default
  // views step in.
  const shown = [classIds.book, classIds.tag, classIds.concept, classIds.book]
  expect(parseDatabaseDefinition({ classIds: shown, views: [{}] })).toEqual({
    classIds: [classIds.book, classIds.concept],
    filters: [],
    views: defaultDatabaseViews,
  })
})
