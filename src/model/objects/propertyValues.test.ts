/*
 * Checks how stored property values are read, linked and matched to templates, with values that
 * are partly malformed on purpose. Most link checks share one small set of records, in which some
 * ids point to trashed or absent objects, or back to their own holder. Those records are only
 * read: replacing a reference gives back new properties, so the later expectations still see the
 * first links.
 */
import { expect, test } from "vitest"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { blankSpecs } from "../blocks/blockSpecs.ts"
import { classIds } from "./builtinClasses.ts"
import {
  maturityProperty,
  okrParentProperty,
  periodGranularityProperty,
  taskRelatedProperty,
  taskRepeatProperty,
} from "./builtinProperties.ts"
import { systemProperty } from "./classDefinitions.ts"
import type { ObjectProperties, ObjectRecord } from "./objectRecord.ts"
import type { PropertyKind } from "./propertyKinds.ts"
import {
  linkedObjectStates,
  objectsLinkingTo,
  propertyBacklinks,
  propertyEdges,
  replaceObjectReference,
  unlinkObject,
} from "./propertyLinks.ts"
import { isPropertyEmpty, iterationDays, linkedIdsOf, toggleOption } from "./propertyValues.ts"
import {
  classOfTemplateKey,
  granularityOfTemplateKey,
  isUntouchedPart,
  partTemplates,
  templateKeyOf,
  templateKeysOf,
} from "./templateKeys.ts"

test("which values count as none", () => {
  const plain = (kind: PropertyKind) => ({
    id: "p",
    kind,
    name: "P",
    visibility: "always" as const,
  })
  const isEmpty = (value: unknown, property: Parameters<typeof isPropertyEmpty>[1]) =>
    isPropertyEmpty({ properties: { [property.id]: value } }, property)
  // False, 0 and an empty repeat record are real values, so emptiness goes by type and not by
  // truthiness. A field of the object itself, such as createdAt, counts as set even without a
  // stored value.
  const set = [
    isEmpty(false, plain("checkbox")),
    isEmpty(0, plain("number")),
    isEmpty({}, taskRepeatProperty),
    isEmpty(undefined, systemProperty("createdAt")),
    isEmpty([maturityProperty.options[1]!.id], maturityProperty),
    isEmpty(["a"], systemProperty("tags")),
  ]
  // These hold something, but nothing of the form that their kind needs: a number stored as text,
  // an option that is not in the definition, a day that is no date.
  const empty = [
    isEmpty("3", plain("number")),
    isEmpty(" ", plain("text")),
    isEmpty("daily", taskRepeatProperty),
    isEmpty([], taskRepeatProperty),
    isEmpty(["deleted option"], maturityProperty),
    isEmpty(["", 4], taskRelatedProperty),
    isEmpty(["yesterday"], systemProperty("iteration")),
  ]
  // Each set shrinks to one member only if its cases agree, so a single wrong answer adds a third
  // element and fails the test.
  expect([...new Set(set), ...new Set(empty)]).toEqual([false, true])
})

test("lists of ids and days", () => {
  // The empty string and the 4 are dropped, and the second "b" is merged into the first; the
  // stored order stays, while days are sorted.
  expect(linkedIdsOf({ p: ["b", "", "a", "b", 4] }, { id: "p" })).toEqual(["b", "a"])
  expect(
    iterationDays({ iteration: ["2026-05-02", "x", "2026-05-01", "2026-05-02"] as string[] }),
  ).toEqual(["2026-05-01", "2026-05-02"])
  // Choosing the same option again keeps it in a single choice, but removes it from a multiple
  // one.
  expect([
    toggleOption(["a"], { multiple: false }, "a"),
    toggleOption(["a", "b"], { multiple: true }, "a"),
    toggleOption(["a"], { multiple: true }, null),
  ]).toEqual([["a"], ["b"], []])
})

const related = taskRelatedProperty.id
const objectOf = (id: string, objectClassId: string, properties: ObjectProperties = {}) => ({
  id,
  title: id.toUpperCase(),
  objectClassId,
  properties,
  createdAt: 1,
  lastUpdated: 1,
})

test("links between objects in their properties", () => {
  const records: ObjectRecord[] = [
    objectOf("page", classIds.page, { tags: ["tag"], [related]: ["task"] }),
    objectOf("task", classIds.task, { [related]: ["page", "gone", "task"] }),
    { ...objectOf("trashed", classIds.task, { [related]: ["page"] }), deletedAt: 2 },
    objectOf("okr", classIds.okr, { [okrParentProperty.id]: ["okr2"] }),
    objectOf("okr2", classIds.okr),
  ]
  const objects = PersistentMap.from(records.map(object => [object.id, object]))
  expect(propertyBacklinks(objects, "page").map(({ source }) => source.id)).toEqual(["task"])
  expect(propertyBacklinks(objects, "trashed")).toEqual([])
  // Tags count as links here. "okr" links to "okr2" but is itself among the ids asked for, so only
  // "page" is left.
  expect(objectsLinkingTo(objects, ["tag", "okr2", "okr"])).toEqual(["page"])
  // "page" and "task" hold each other's id, yet one edge is expected. Links to the object itself,
  // to absent ids and from trashed objects give none.
  expect(propertyEdges(new Map(records.map(object => [object.id, object])))).toEqual([
    { source: "task", target: "page" },
    { source: "okr", target: "okr2" },
  ])
  const task = objects.get("task")!
  // Replacing "gone" gives page, page, task; the duplicate and the task's link to itself fall
  // away, which leaves "page".
  expect(replaceObjectReference(task, "gone", "page")).toEqual({ [related]: ["page"] })
  expect(replaceObjectReference(task, "page", "task")).toEqual({ [related]: ["gone"] })
  expect(replaceObjectReference(task, "unknown", "page")).toBeNull()
  // The id "toString" must not find the member that plain objects inherit, so its title is empty.
  const states = linkedObjectStates(["page", "trashed", "lost", "toString"], objects, { lost: "L" })
  expect(states.map(({ kind, title }) => [kind, title])).toEqual([
    ["object", "PAGE"],
    ["gone", "TRASHED"],
    ["missing", "L"],
    ["gone", ""],
  ])
  const properties = { [related]: ["a", "b"], missingLinks: { a: "A" } }
  // The strict comparison tells a member set to undefined from an absent one: an emptied list
  // stays as a key with undefined.
  expect(unlinkObject(properties, taskRelatedProperty, "a")).toStrictEqual({
    [related]: ["b"],
    missingLinks: undefined,
  })
  expect(unlinkObject({ [related]: ["b"] }, taskRelatedProperty, "b")).toStrictEqual({
    [related]: undefined,
  })
})

test("template keys and untouched parts", () => {
  const month = { [periodGranularityProperty.id]: ["month"] }
  const key = templateKeyOf(classIds.period, month)
  expect(key).toBe(`${classIds.period}:month`)
  expect([classOfTemplateKey(key), granularityOfTemplateKey(key)]).toEqual([
    classIds.period,
    "month",
  ])
  expect(templateKeyOf(classIds.period, {})).toBe(classIds.period)
  // The granularity counts only for period notes; other classes keep their bare id as key.
  expect(templateKeyOf(classIds.page, month)).toBe(classIds.page)
  expect(templateKeysOf(classIds.period)).toHaveLength(4)
  const skeletons = new Map([["agency", blankSpecs]])
  const [first, ...rest] = partTemplates.agency
  // The heading itself is unchanged, so only the added child makes the part differ.
  const typed = [{ ...first!, children: [{ content: [{ type: "text" as const, text: "x" }] }] }]
  expect(isUntouchedPart(skeletons, "agency", partTemplates.agency)).toBe(true)
  expect(isUntouchedPart(skeletons, "agency", blankSpecs)).toBe(true)
  expect(isUntouchedPart(skeletons, "agency", [...typed, ...rest])).toBe(false)
  expect(isUntouchedPart(skeletons, "notes", blankSpecs)).toBe(false)
})
