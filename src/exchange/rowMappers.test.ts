/*
 * These tests check how stored rows become objects and blocks in memory and go back to rows. The
 * round trips run SQL values through the `FromSql` reader, then the `fromRow` mapper and the
 * `toRow` mapper, so a value dropped at one stage shows in the final comparison. The other tests
 * cover times, JSON texts and block references.
 */
import { expect, test } from "vitest"
import {
  blockFromRow,
  blockRowFromSql,
  blockToRow,
  isoToMs,
  keepEqualJsonText,
  objectFromRow,
  objectRowFromSql,
  objectToRow,
  objectValues,
  referencedBlockIds,
} from "./rowMappers.ts"
import { type ColumnRule, syncedTables } from "./syncedTables.ts"

test("server times are read to the millisecond", () => {
  // `Date.UTC` counts months from 0, so 4 is May. The digits after the milliseconds are cut:
  // .123456 gives 123.
  const ms = Date.UTC(2024, 4, 1, 10, 0, 0, 123)
  expect(isoToMs("2024-05-01T10:00:00.123456+00:00")).toBe(ms)
  expect(isoToMs("2024-05-01T10:00:00.123Z")).toBe(ms)
  expect(isoToMs("")).toBe(null)
})

/** A row with a value in each column that devices write. */
const fullRow = (table: "objects" | "blocks") => {
  const time = "2026-01-01T00:00:00.000Z"
  const values = { text: "x", time, list: "[]", record: '{"a":1}', json: "1" }
  // The columns come from the sync rules, so a new writable column that a mapper forgets makes the
  // round trip fail.
  const rules = Object.entries<ColumnRule>(syncedTables[table].writable)
  return Object.fromEntries(rules.map(([name, { holds }]) => [name, values[holds]]))
}

test("a page that writes a row back loses none of its values", () => {
  const object = objectFromRow(objectRowFromSql(fullRow("objects")))
  expect({ space_id: "x", ...objectValues(objectToRow(object)) }).toEqual(fullRow("objects"))
  const block = blockFromRow(blockRowFromSql(fullRow("blocks")))
  // `toMatchObject` allows columns beyond the writable ones, while `toEqual` above doesn't.
  expect({ space_id: "x", ...blockToRow(block, "x", "x") }).toMatchObject(fullRow("blocks"))
})

test("a plain block has neither kind nor settings in memory", () => {
  const row = blockRowFromSql({ id: "b", object_id: "o", sort_key: "a0" })
  const block = blockFromRow(row)
  // The keys are checked because `toEqual` would treat a key holding undefined as absent.
  expect(Object.keys(block)).not.toContain("kind")
  expect(Object.keys(block)).not.toContain("props")
  expect(blockToRow(block, "o")).toEqual(row)
  expect(row).toMatchObject({ part: "notes", content: "[]", kind: "text", props: null })
})

test("an object drops a cover that must not be shown, and values of the wrong kind", () => {
  const properties = JSON.stringify({
    cover: { src: "javascript:alert(1)" },
    description: { type: "text" },
    tags: ["t"],
  })
  const row = objectRowFromSql({ id: "o", title: "T", class_id: "c", properties })
  const object = objectFromRow(row)
  expect(object.properties).toEqual({ tags: ["t"] })
  expect(Object.keys(object)).not.toContain("deletedAt")
})

test.each([
  ["another order of members", '{"a":1,"b":[{"c":2,"d":3}]}', '{"b":[{"d":3,"c":2}],"a":1}', true],
  ["another time of the last change", '{"lastUpdated":1}', '{"lastUpdated":2}', true],
  ["another order in a list", "[1,2]", "[2,1]", false],
  ["one member more", '{"a":null}', "{}", false],
  ["broken text", "{", "{}", false],
  ["nothing stored", null, "{}", false],
])("the stored text stays or goes: %s", (_, stored, next, stays) => {
  // When both count as equal, the stored text comes back unchanged, with its own member order and
  // `lastUpdated`.
  expect(keepEqualJsonText(stored, next)).toBe(stays ? stored : next)
})

test("finds embedded blocks once each", () => {
  const ref = (id: string) => JSON.stringify([{ type: "blockRef", attrs: { id } }])
  const rows = [ref("a"), "[]", ref("b"), ref("a")].map(content => ({ content }))
  // The second "a" adds nothing, and ids keep the order in which they first appear.
  expect(referencedBlockIds(rows)).toEqual(["a", "b"])
})
