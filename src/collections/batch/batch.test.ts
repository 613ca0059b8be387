/*
 * Pins down the calculations behind batch actions by comparing the values that they return,
 * without rendering anything. Most records come from one small factory, and each test overrides
 * just the fields that matter to it. The cases follow a change from a single stored value, through
 * the list of objects that it reaches, to the properties and target classes on offer for a
 * selection. The last test covers how trashed objects are grouped by time.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { importanceProperty, maturityProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { groupTrashBatches } from "../trash/TrashScreen.tsx"
import { conversionChangesFor, convertTargetsFor } from "./BatchConfirms.tsx"
import {
  applyBulkOp,
  type BulkOp,
  bulkChangesFor,
  bulkFieldOf,
  commonBulkFields,
} from "./bulkChanges.ts"

/**
 * The overrides are spread last, so they win over the defaults. Without deletedAt the record
 * counts as live.
 */
const note = (id: string, fields: Partial<ObjectRecord> = {}): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.concept,
  properties: {},
  createdAt: 0,
  lastUpdated: 0,
  ...fields,
})

test("one change fits each object in its own way", () => {
  const many = { kind: "object", multiple: true } as const
  const single = { kind: "label", multiple: false } as const
  // Each row holds the field, the operation, the stored value and the expected result, for an
  // object whose id is "self". Adding "a" and "self" to ["b"] gives ["b", "a"], as an object can't
  // link to itself; setting only "self" keeps ["b"]. Removing the last id gives undefined, not an
  // empty list, and a single field keeps just the newest id.
  const cases: readonly [
    Parameters<typeof applyBulkOp>[0],
    BulkOp,
    before: unknown,
    after: unknown,
  ][] = [
    [many, { op: "add", ids: ["a", "self"] }, ["b"], ["b", "a"]],
    [many, { op: "set", value: ["self"] }, ["b"], ["b"]],
    [many, { op: "remove", ids: ["b"] }, ["b"], undefined],
    [single, { op: "add", ids: ["a"] }, ["b"], ["a"]],
    [{ kind: "checkbox", multiple: false }, { op: "set", value: false }, undefined, false],
    [{ kind: "text", multiple: false }, { op: "set", value: " x " }, "y", "x"],
  ]
  for (const [field, op, before, after] of cases) {
    expect(applyBulkOp(field, op, before, "self")).toEqual(after)
  }
})

test("what changes nothing is left out", () => {
  const field = bulkFieldOf(maturityProperty)!
  const [level] = maturityProperty.options!
  const rated = note("rated", { properties: { [maturityProperty.id]: [level!.id] } })
  // One object without the level, one that has it already and one in the trash: only the first has
  // anything to change.
  const objects = [note("plain"), rated, note("gone", { deletedAt: 1 })]
  const changes = bulkChangesFor(objects, field, { op: "set", value: [level!.id] })
  expect(changes.map(({ id }) => id)).toEqual(["plain"])
  // Removing from an object without a value leaves undefined on both sides, which counts as no
  // change.
  expect(bulkChangesFor([note("a")], field, { op: "remove", ids: [level!.id] })).toEqual([])
})

test("several classes share the properties that all of them have", () => {
  const keys = (...ids: string[]) => commonBulkFields(ids).map(({ key }) => key)
  expect(keys(classIds.concept, classIds.book)).toEqual(
    expect.arrayContaining([maturityProperty.id, importanceProperty.id]),
  )
  // Properties with rules of their own are turned down by bulkFieldOf, even when just one class is
  // asked about.
  expect(keys(classIds.task)).not.toContain("taskStatus")
  expect(keys()).toEqual([])
})

test("notes turn into other kinds of notes, tasks don't", () => {
  expect(convertTargetsFor([classIds.concept])).not.toContain(classIds.concept)
  // With two kinds selected, each is a useful target for the other, so neither is left out.
  expect(convertTargetsFor([classIds.concept, classIds.idea])).toContain(classIds.concept)
  expect(convertTargetsFor([classIds.task])).toEqual([])
  const objects = [
    note("a"),
    note("b", { objectClassId: classIds.idea }),
    note("c", { objectClassId: classIds.task }),
  ]
  expect(conversionChangesFor(objects, classIds.idea)).toMatchObject({
    changes: [{ id: "a" }],
    unchanged: 1,
    skipped: 1,
  })
})

test("what went to the trash within a minute of each other belongs together", () => {
  const at = (id: string, seconds: number) => note(id, { deletedAt: seconds * 1000 })
  // Neighbours c, b and a lie 50 seconds apart and form one batch, although c and a are 100
  // seconds apart: the gap to the next one counts, not the whole span. Between d and c there are
  // 80 seconds, so d stands alone.
  const batches = groupTrashBatches([at("d", 180), at("c", 100), at("b", 50), at("a", 0)])
  expect(batches.map(batch => batch.map(({ id }) => id).join(""))).toEqual(["d", "cba"])
})
