/*
 * Checks how a view turns objects into groups, from single filters through search, sorting and
 * grouping to shortened previews, and also the list of views, presets for new objects and column
 * widths. `note` builds the objects, and `run` sends them through `sortedObjects` and then
 * `queryCollection`, so that most results can be compared as pairs of a group key and the ids in
 * it. Filters with finer cases call `matchesFilter` directly. Relative days count from the
 * constant `today`, not from the clock, except where a test sets the clock itself.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { setLanguage } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  authorProperty,
  importanceProperty,
  maturityProperty,
  publishYearProperty,
  taskDateProperty,
  taskRepeatProperty,
} from "#model/objects/builtinProperties.ts"
import { labelSet } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { ViewFilter, ViewSort } from "#model/views/viewDefinitions.ts"
import { presetForNewItem } from "../database/viewCommands.ts"
import { matchesFilter } from "./matchesFilter.ts"
import {
  capPreviewGroups,
  cutPreviewGroups,
  type QueryOptions,
  queryCollection,
  sortedObjects,
} from "./queryCollection.ts"
import { allNotesScope, type CollectionScope, scopeProperties } from "./scopeFields.ts"
import { defaultColumnWidth } from "./viewColumns.ts"
import { boardGroupOf, type ViewGroup } from "./viewGroups.ts"
import { duplicateView, moveView, removeView, scopeViews } from "./viewLists.ts"

/**
 * Expected results for relative days depend on this value: yesterday is 2026-03-04 in all tests.
 */
const today = "2026-03-05"

/**
 * The id doubles as the title. `fields` is spread last and replaces whole entries, so a given
 * `properties` object is not merged with the default. Equal times for all notes keep them from
 * deciding an order unless a test sets them.
 */
const note = (id: string, fields: Partial<ObjectRecord> = {}): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.concept,
  properties: {},
  createdAt: Date.parse("2026-03-01T12:00:00Z"),
  lastUpdated: Date.parse("2026-03-01T12:00:00Z"),
  ...fields,
})

/**
 * Gives one pair per group: its key and the ids of its objects in order, joined by spaces.
 */
const run = (
  objects: readonly ObjectRecord[],
  options: Partial<QueryOptions> = {},
  scope: CollectionScope = allNotesScope,
): [string, string][] => {
  // "none" switches grouping off, which gives a single group with the key "all". Without it, the
  // scope's usual groups would apply.
  const query = { filters: [], sorts: [], group: "none", ...options }
  const context = { linking: new Map() }
  const surroundings = {
    today,
    titleOf: (id: string) => id,
    // The id "trashed" plays a tag that is no longer live; every other id counts as a live tag.
    liveTag: (id: string) => id !== "trashed",
    labels: labelSet("en"),
    context,
  }
  // The filters act only in this step. `queryCollection` expects objects already selected and
  // sorted, and uses the filters just to find the properties.
  const sorted = sortedObjects(objects, scope, query, surroundings)
  const groups = queryCollection(sorted, scope, query, surroundings)
  return groups.map(group => [group.key, group.objects.map(({ id }) => id).join(" ")])
}

/**
 * Taken in the order in which the property lists its options, which is also their sort order:
 * `level1` comes before `level2`.
 */
const [level1, level2] = maturityProperty.options!.map(({ id }) => id)

test("each filter keeps what it names", () => {
  const properties = scopeProperties(allNotesScope)
  // Says that object "a" links to "t", which is what a `links` filter looks up.
  const linking = new Map([["t", new Set(["a"])]])
  const object = note("a", {
    title: "Alpha",
    properties: {
      aliases: ["Beta"],
      tags: ["x"],
      iteration: ["2026-01-02", "2026-03-04", "2026-04-01"],
      [maturityProperty.id]: [level2],
    },
    lastUpdated: Date.parse("2026-03-04T20:00:00Z"),
  })
  const cases: readonly [ViewFilter, boolean][] = [
    [{ field: "title", op: "contains", values: ["BET"] }, true],
    [{ field: "title", op: "contains", values: [] }, true],
    [{ field: "tag", op: "is", values: ["y"] }, false],
    [{ field: "tag", op: "notEmpty", values: [] }, true],
    [{ field: `p:${maturityProperty.id}`, op: "not", values: [level1!] }, true],
    [{ field: "links", op: "is", values: ["t"] }, true],
    [{ field: "links", op: "is", values: ["@this"] }, false],
    [{ field: "links", op: "not", values: ["@this"] }, true],
    [{ field: "links", op: "contains", values: ["z"] }, true],
    // In Shanghai it is already the fifth.
    [{ field: "updated", op: "within", days: 0 }, true],
    [{ field: "updated", op: "on", day: "yesterday" }, false],
    [{ field: "updated", op: "on", day: "this" }, true],
    [{ field: "updated", op: "upTo" }, true],
    [{ field: "iterated", op: "within", days: 3 }, false],
    [{ field: "iterated", op: "on", day: "yesterday" }, true],
    [{ field: "journal", op: "upTo" }, false],
  ]
  for (const [filter, expected] of cases) {
    // The operator is the message of a failure, since all cases share one line.
    expect(matchesFilter(object, filter, properties, today, { linking }), filter.op).toBe(expected)
  }
})

test("only listed notes show, tasks when they are asked for", () => {
  const objects = [
    note("a"),
    note("gone", { deletedAt: 1 }),
    note("task", { objectClassId: classIds.task }),
    note("tag", { objectClassId: classIds.tag }),
  ]
  expect(run(objects)).toEqual([["all", "a"]])
  // The class filter does two things: it admits tasks to the list, and it removes the concept "a".
  const filters: ViewFilter[] = [{ field: "class", op: "is", values: [classIds.task] }]
  expect(run(objects, { filters })).toEqual([["all", "task"]])
})

test("a repeating task that was missed is found on the day on which lists show it", () => {
  // The days of a field are computed from the object alone, without `today`, so the clock has to
  // stand on the same day.
  vi.useFakeTimers({ now: Date.parse("2026-03-05T12:00:00Z") })
  // Registered before the assertion, so the real clock returns even if the test fails.
  onTestFinished(() => void vi.useRealTimers())
  const properties = {
    [taskDateProperty.id]: "2026-02-01",
    [taskRepeatProperty.id]: { unit: "day" },
  }
  const water = note("water", { objectClassId: classIds.task, properties })
  const isToday = { field: "taskDate", op: "on", day: "today" } as const
  // The task began on 2026-02-01 and repeats daily, yet it has to match today. Date filters don't
  // read the properties, so an empty list is enough.
  expect(matchesFilter(water, isToday, [], today, { linking: new Map() })).toBe(true)
})

// No class has this property, so the filter is dropped before matching. Evaluated as it stands,
// "is" would find no value and hide the note.
test("a filter by a property that was deleted goes with it", () => {
  const filters: ViewFilter[] = [{ field: "p:deleted", op: "is", values: ["x"] }]
  expect(run([note("a")], { filters })).toEqual([["all", "a"]])
})

test("a search finds what the cells of a row say", () => {
  // Search takes the language from the global setting, not from the labels that `run` passes.
  // "seed" can only be found by the English name of the option.
  setLanguage("en")
  const [level] = maturityProperty.options!
  const properties = { tags: ["Advent"], [maturityProperty.id]: [level!.id] }
  const read = { [authorProperty.id]: ["Bruckner"], [publishYearProperty.id]: 1884 }
  const notes = [
    note("a", { properties }),
    note("b", { objectClassId: classIds.book, properties: read }),
  ]
  // The four searches reach a tag, an option, an author and a number, in that order. Case is
  // ignored and a part of a word is enough.
  const found = ["advent", "seed", "bruck", "1884"].map(search => run(notes, { search })[0]![1])
  expect(found).toEqual(["a", "a", "b", "b"])
})

// Compared character by character, 第10章 would come before 第2章, because 1 sorts before 2.
test("numbered titles stand in the order of their numbers", () => {
  const objects = ["第10章", "长城", "第2章", "安徽"].map(title => note(title))
  const sorts: ViewSort[] = [{ field: "title", desc: false }]
  expect(run(objects, { sorts })).toEqual([["all", "安徽 第2章 第10章 长城"]])
})

test("objects without a value come last in both directions, equal ones by their last change", () => {
  const rated = (id: string, level: string | undefined, lastUpdated: number) =>
    note(id, { properties: level ? { [maturityProperty.id]: [level] } : {}, lastUpdated })
  // "none" has the latest change and must still come last, so a missing value outweighs the time.
  const objects = [
    rated("none", undefined, 9),
    rated("low", level1, 1),
    rated("high", level2, 1),
    rated("high2", level2, 2),
  ]
  const by = (desc: boolean): ViewSort[] => [{ field: `p:${maturityProperty.id}`, desc }]
  expect(run(objects, { sorts: by(false) })).toEqual([["all", "low high2 high none"]])
  // Reversing the direction swaps the levels only: "high2", changed later, stays ahead of "high"
  // both times.
  expect(run(objects, { sorts: by(true) })).toEqual([["all", "high2 high low none"]])
})

test("groups follow tags, options and days", () => {
  const objects = [
    note("a", { properties: { tags: ["x", "trashed", "y"], [maturityProperty.id]: [level2] } }),
    note("b", { properties: { tags: ["trashed"] } }),
  ]
  // An object stands in a group for each of its live tags, so "a" appears twice. "b" has only the
  // trashed tag and falls into "none".
  expect(run(objects, { group: "tag" })).toEqual([
    ["x", "a"],
    ["y", "a"],
    ["none", "b"],
  ])
  expect(run(objects, { group: maturityProperty.id })).toEqual([
    [level2, "a"],
    ["none", "b"],
  ])
  // With `keepEmpty` each option gets a group, even without objects. "a" has a level, so no "none"
  // group is added to the count.
  const board = run(objects.slice(0, 1), { group: maturityProperty.id, keepEmpty: true })
  expect(board).toHaveLength(maturityProperty.options!.length)
  // Moves the last change away from the day of creation, so that the two groupings below can
  // differ.
  const edited = objects.map(object => ({ ...object, lastUpdated: Date.parse("2026-03-04") }))
  // Grouping by day takes its date from the field by which the view is sorted.
  const daysBy = (field: "created" | "updated") =>
    run(edited, { group: "day", sorts: [{ field, desc: true }] })
  expect(daysBy("created")).toEqual([["2026-03-01", "a b"]])
  expect(daysBy("updated")).toEqual([["2026-03-04", "a b"]])
  // A board can't use tags as columns here and falls back to maturity.
  expect(boardGroupOf("tag", allNotesScope, scopeProperties(allNotesScope))).toBe(
    maturityProperty.id,
  )
})

/**
 * The label matters, because `cutPreviewGroups` only folds groups that have one. Ids carry the
 * key, so objects of different groups count separately.
 */
const groupOf = (key: string, count: number): ViewGroup => ({
  key,
  label: key,
  objects: Array.from({ length: count }, (_, index) => note(`${key}${index}`)),
})

test("previews share their limit, boards give it to each column", () => {
  const counts = (groups: readonly ViewGroup[]) => groups.map(({ objects }) => objects.length)
  // No limit is given, so the default of the layout applies, five per column. The columns of 8, 0
  // and 2 become 5, 0 and 2: 7 shown of 10, and the empty column stays.
  const board = capPreviewGroups([groupOf("a", 8), groupOf("b", 0), groupOf("c", 2)], "board")
  expect([counts(board.groups), board.shown, board.total]).toEqual([[5, 0, 2], 7, 10])
  const list = [groupOf("a", 8), groupOf("b", 8)]
  // The first group uses 8 of the 10, which leaves 2 for the second.
  expect(counts(capPreviewGroups(list, "list", 10).groups)).toEqual([8, 2])
  // The folded "a" passes whole and uses nothing, so "b" still has the full limit of 5.
  expect(counts(cutPreviewGroups(list, 5, ["a"]))).toEqual([8, 5])
})

test("a new object gets what its view and group ask for", () => {
  const filters: ViewFilter[] = [
    { field: "tag", op: "is", values: ["t"] },
    { field: `p:${importanceProperty.id}`, op: "is", values: ["i"] },
  ]
  const scope = { classId: null, tag: "s" }
  const properties = scopeProperties(allNotesScope)
  // Tags add up instead of replacing each other: first those already present, then those of the
  // group, the scope and the filter.
  expect(presetForNewItem({ tags: ["old"] }, { tag: "u" }, scope, filters, properties)).toEqual({
    tags: ["old", "u", "s", "t"],
    [importanceProperty.id]: ["i"],
  })
})

test("a list of views keeps one, and a copy stands behind its model", () => {
  // An empty stored list yields the built-in views.
  const views = scopeViews(new Map([["notes", []]]), "notes")
  expect(views.map(({ id }) => id)).toEqual(["all", "recent"])
  expect(duplicateView(views, "all", "new", "Copy").map(({ id }) => id)).toEqual([
    "all",
    "new",
    "recent",
  ])
  expect(moveView(views, "all", "recent", true).map(({ id }) => id)).toEqual(["recent", "all"])
  // An unknown target returns the very same array, which `toBe` checks by identity.
  expect(moveView(views, "all", "gone", true)).toBe(views)
  expect(removeView(views.slice(0, 1), "all")).toHaveLength(1)
})

test("columns of labels begin as wide as their longest option", () => {
  const option = (name: string) => ({ id: name, name, color: "red" })
  const width = (name: string) =>
    defaultColumnWidth("p:x", [
      { id: "x", kind: "label", name: "x", visibility: "always", options: [option(name)] },
    ])
  // 96 is the lower bound, wide enough for "Backlogs" as well as "a". Ten Chinese characters need
  // more and give 174.
  expect([width("Backlogs"), width("一二三四五六七八九十"), width("a")]).toEqual([96, 174, 96])
})
