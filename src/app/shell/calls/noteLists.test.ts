/*
 * Checks which notes listNotesForShell picks, in what order and with what total. The objects are
 * put into the store once, and the cases only read them.
 */
import { beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { setObjects } from "#model/store/outlineStore.ts"
import type { CallArguments } from "./callArguments.ts"
import { listNotesForShell } from "./noteLists.ts"

/**
 * The id is also the title unless more replaces it.
 */
const object = (id: string, lastUpdated: number, more: Partial<ObjectRecord> = {}) => ({
  id,
  title: id,
  objectClassId: classIds.page as string,
  properties: {},
  createdAt: 0,
  lastUpdated,
  ...more,
})

// By last update the plain notes run b, c, a. The tag "gone" has no object, and "trashed" must not
// turn up in any case.
beforeAll(() =>
  setObjects([
    object("a", 1, { properties: { tags: ["tag"] } }),
    object("b", 3, { objectClassId: classIds.concept, properties: { tags: ["tag", "gone"] } }),
    object("c", 2),
    object("tag", 4, { objectClassId: classIds.tag, title: "Tag" }),
    object("trashed", 5, { deletedAt: 1, properties: { tags: ["tag"] } }),
  ]),
)

// The third value is needed only where paging cuts rows off; otherwise the total equals the number
// of ids.
test.each<[CallArguments, string[], number?]>([
  [{}, ["b", "c", "a"]],
  [{ sort: "title" }, ["a", "b", "c"]],
  [{ kind: "concept" }, ["b"]],
  [{ classId: classIds.tag }, ["tag"]],
  [{ tagId: "tag", classId: classIds.tag }, ["b", "a"]],
  [{ tagId: "tag", kind: "page" }, ["a"]],
  [{ offset: 1, limit: 1 }, ["c"], 3],
  [{ limit: 0 }, [], 3],
  [{ offset: -1, limit: "many" }, ["b", "c", "a"]],
])("the notes for %j", (args, ids, total = ids.length) => {
  const found = listNotesForShell(args)
  expect(found.rows.map(({ id }) => id)).toEqual(ids)
  expect(found.total).toBe(total)
  for (const { tags } of found.rows) expect(tags).toEqual(tags.length ? ["Tag"] : [])
})
