/*
 * Tests how a note's layout is settled, first with pure functions on bare records, then on a test
 * device that stores defaults and notes and reads them back. The device test builds on its own
 * order: the class default is stored first, and the note's own layout then overrides it and is
 * removed again.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import {
  countLayoutChanges,
  effectiveLayout,
  parseNoteLayouts,
  withSystemLayout,
  withTypeLayout,
} from "./noteLayouts.ts"

const { openDevice } = testDevices()

const note = (objectClassId: string, layout?: string): ObjectRecord => ({
  id: "",
  title: "",
  objectClassId,
  properties: layout ? { layout } : {},
  createdAt: 0,
  lastUpdated: 0,
})

test("the nearest choice of a layout counts", () => {
  const defaults = withTypeLayout(withSystemLayout({}, "document"), "book", "outline")
  // "poster" is no layout, so that note falls through to its class, which has no entry, and then
  // to the system's "document".
  const cases = [note("book"), note("book", "document"), note("page"), note("page", "poster"), null]
  expect(cases.map(object => effectiveLayout(object, defaults))).toEqual([
    "outline",
    "document",
    "document",
    "document",
    "document",
  ])
  // The only class entry goes, and the empty types key with it.
  expect(withTypeLayout(defaults, "book", null)).toEqual({ system: "document" })
  const trashed = { ...note("page"), deletedAt: 1 }
  const objects = [note("book"), note("page"), note("page", "outline"), trashed]
  // Only the plain page counts, going from "outline" to "document": the book stays "outline", the
  // third note has its own layout, and the last is deleted.
  expect(countLayoutChanges(objects, {}, defaults)).toBe(1)
})

test.each([
  ["no JSON", {}],
  ['["document"]', {}],
  ['{"system":"poster","types":{"a":"document","b":1}}', { types: { a: "document" } }],
  ['{"system":"document","types":{"a":"poster"}}', { system: "document" }],
])("stored defaults are read as far as they make sense: %s", (text, expected) => {
  expect(parseNoteLayouts(text)).toEqual(expected)
})

test("layouts are stored, and choosing one leaves the time of a note alone", async () => {
  const { data } = await openDevice()
  const record = data.newObjectRecord("Essay", classIds.concept)
  await data.persistNewObject(record)
  await data.noteLayoutDefaults.load()
  await data.noteLayoutDefaults.set({ types: { [classIds.concept]: "document" } })
  // Emptied in memory, so that the layout read below has to come from the load.
  data.noteLayoutDefaults.store.setState({ value: {} })
  await data.noteLayoutDefaults.load()
  expect(data.noteLayoutOf(record.id)).toBe("document")

  // Kept from before the write, to compare with the record afterwards.
  const { lastUpdated } = data.outlineStore.getState().objects.get(record.id)!
  expect(await data.writeNoteLayout(record.id, "outline")).toMatchObject({ ids: [record.id] })
  expect(data.noteLayoutOf(record.id)).toBe("outline")
  const { objects } = await data.dataStore.listObjects()
  const stored = objects.find(({ id }) => id === record.id)!
  expect(JSON.parse(stored.properties!)).toMatchObject({ layout: "outline" })
  expect(data.outlineStore.getState().objects.get(record.id)).toMatchObject({ lastUpdated })
  // Without a layout of its own the note follows its class again.
  await data.writeNoteLayout(record.id, null)
  expect(data.noteLayoutOf(record.id)).toBe("document")
})
