/*
 * Checks tag statistics, wall sections, list rows, the tidy report and the reading of stored
 * preferences against small sets of objects built in memory. The helpers turn short tables of tags
 * and notes into records, and statsOf sends these through tagUsage, tagHierarchy and
 * buildTagStats. The tests then compare titles and counts.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { tagListRows } from "./TagList.tsx"
import { buildTagStats, parseTagWallPref, tagWallSections } from "./tagStats.ts"
import { buildTagTidyReport } from "./tagTidyReport.ts"
import { tagHierarchy, tagUsage } from "./tagUsage.ts"

/**
 * Gives the id and record pair that the map is built from. With createdAt 0 and lastUpdated 5, a 5
 * in a result can only come from the update time.
 */
const object = (id: string, classId: string, title: string, properties: ObjectProperties = {}) => [
  id,
  { id, title, objectClassId: classId, properties, createdAt: 0, lastUpdated: 5 } as ObjectRecord,
]

/**
 * Tags are given as id and title, notes as lists of tag ids. A note gets its id from its position,
 * so the first is n0.
 */
const space = (tags: Record<string, string>, notes: readonly (readonly string[])[]) =>
  PersistentMap.from([
    ...Object.entries(tags).map(([id, title]) => object(id, classIds.tag, title)),
    ...notes.map((tagIds, i) => object(`n${i}`, classIds.page, `Note ${i}`, { tags: tagIds })),
  ] as [string, ObjectRecord][])

const statsOf = (objects: PersistentMap<ObjectRecord>, rows = [] as never[]) =>
  buildTagStats(objects, tagUsage(rows), tagHierarchy(objects))

test("a tag counts each note once, with those of the tags below it, also past a missing level", () => {
  // No tag has the title a/b, so a/b/c hangs directly below a. Note n0 has both tags but counts
  // once, which makes the total 2 and not 3.
  const objects = space({ a: "a", abc: "a/b/c" }, [["a", "abc"], ["abc"]])
  // The second row comes from the tag's own page. Its 9 blocks must stay out, so inlineBlocks is
  // 3.
  const rows = [
    { target_id: "a", object_id: "n0", n: 3 },
    { target_id: "a", object_id: "a", n: 9 },
  ]
  const { roots } = statsOf(objects, rows as never[])
  expect(roots).toHaveLength(1)
  expect(roots[0]).toMatchObject({
    own: { notes: 1, whole: 1, inlineNotes: 1, inlineBlocks: 3 },
    total: { notes: 2, lastUsed: 5 },
    children: [{ tag: { title: "a/b/c" } }],
  })
})

test("the wall tells groups, tags in use and hardly used ones apart; a search opens the list", () => {
  // The group has no notes of its own and is a card because of its child. Two notes make a tag
  // used, one makes it single.
  const stats = statsOf(
    space({ g: "group", gc: "group/child", u: "used", s: "single" }, [["u"], ["u"], ["s"]]),
  )
  const names = (entries: readonly { tag: ObjectRecord }[]) => entries.map(({ tag }) => tag.title)
  const { flat, cards, singles, recent } = tagWallSections(stats, "count", "", 10)
  expect([flat, cards, singles, recent].map(names)).toEqual([
    ["used"],
    ["group"],
    ["single"],
    ["used", "single"],
  ])
  expect(names(tagWallSections(stats, "count", "CHILD", 10).found!)).toEqual(["group/child"])
  // The parent doesn't match the search by itself but stays as the row above its match.
  const rows = tagListRows(stats.roots, "name", new Set(), "child")
  expect(rows.map(({ entry, depth }) => [entry.tag.title, depth])).toEqual([
    ["group", 0],
    ["group/child", 1],
  ])
})

test("untidy tags are found, and none of them twice", () => {
  const report = buildTagTidyReport(
    statsOf(
      space(
        {
          a: "Deep Work",
          b: "deep_work",
          c: "js-2",
          d: "js",
          v1: "v1",
          v2: "v2",
          x: "x",
          px: "p/x",
        },
        [["a"], ["a"], ["b"], ["v1"]],
      ),
    ).all,
  )
  const pairs = (list: typeof report.duplicates) =>
    list.map(({ keep, merge }) => `${merge.tag.title} > ${keep.tag.title}`)
  // The tag with more notes is kept: Deep Work has two, deep_work one.
  expect(pairs(report.duplicates)).toEqual(["deep_work > Deep Work", "js-2 > js"])
  expect(pairs(report.underParent)).toEqual(["x > p/x"])
  // The tag deep_work has one note as well, but is already listed as a duplicate.
  expect(report.usedOnce.map(({ tag }) => tag.title)).toEqual(["v1"])
  expect(report.unused.map(({ tag }) => tag.title)).toEqual(["js", "p/x", "v2"])
  expect(report.missingParents.map(({ title }) => title)).toEqual(["p"])
})

test("stored preferences of another shape read as the usual ones", () => {
  const ids = Array.from({ length: 400 }, String)
  expect(
    parseTagWallPref({ sort: "oldest", view: "grid", withChildren: 0, collapsed: ids }),
  ).toEqual({
    sort: "count",
    view: "wall",
    withChildren: true,
    collapsed: ids.slice(0, 300),
    expanded: [],
  })
})
