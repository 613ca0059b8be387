/*
 * Tests custom classes from stored JSON to edited definition, along with the registry and the
 * built-in capability tables. Most tests start from the shared `base` class and build on it with
 * edits that return new definitions, so one test cannot alter it for the next. Refused edits are
 * recognised by getting the same object back. The registry is the one state that outlives a test
 * and is emptied after each. The last test turns to the values in objects, which have to follow
 * when a definition changes.
 */
import { afterEach, expect, test } from "vitest"
import { classesInCreateMenu, classesOrderedBy, classIds, graphModeOf } from "./builtinClasses.ts"
import {
  articleCategoryProperty,
  importanceProperty,
  maturityProperty,
  ratingLevelOf,
} from "./builtinProperties.ts"
import {
  builtinClasses,
  type ClassDefinition,
  newCustomClass,
  parseClassDefinition,
} from "./classDefinitions.ts"
import {
  addBuiltinProperty,
  addOption,
  addProperty,
  changePropertyKind,
  deleteClassProperty,
  deleteLabelOption,
  duplicateProperty,
  movePropertyBeside,
  movePropertyTo,
  propertyNameIssue,
  removeBuiltinProperty,
  renameProperty,
  setDefaultOption,
  setPropertyMultiple,
  uniquePropertyName,
  updateOption,
} from "./classEditing.ts"
import {
  anyClassTargets,
  className,
  customClassIds,
  defaultPropertyValues,
  hasNotes,
  installCustomClasses,
  objectClassToken,
  otherNoteClasses,
} from "./classRegistry.ts"
import { applyPropertyMigration, type PropertyMigration } from "./propertyValues.ts"

/**
 * The name is trimmed to "Recipe", and 5 is the creation time. A new class already holds the five
 * system properties, so the first added one sits at index 5.
 */
const base = newCustomClass("c1", " Recipe ", 5)
const idsOf = (definition: ClassDefinition) => definition.properties.map(({ id }) => id)
const systemIds = ["description", "tags", "aliases", "createdAt", "lastUpdated"]

afterEach(() => installCustomClasses(new Map()))

test("what the capability table says where it is easily missed", () => {
  // An id that the table does not know is treated as a custom class.
  expect(graphModeOf("some custom class")).toBe("always")
  expect(classesOrderedBy("listed").slice(0, 4)).toEqual([
    classIds.concept,
    classIds.idea,
    classIds.dailyNote,
    classIds.period,
  ])
  expect(classesOrderedBy("sidebar").slice(-2)).toEqual([classIds.database, classIds.tag])
  expect(classesInCreateMenu("more").at(-1)).toBe(classIds.okr)
  // Levels count from 1, so the option at index 3 has level 4.
  expect(ratingLevelOf(importanceProperty.options[3]!.id)).toEqual({
    scale: "importance",
    level: 4,
  })
  // A label that is no rating scale has no levels, even though its options are ordered too.
  expect(ratingLevelOf(articleCategoryProperty.options[0]!.id)).toBeNull()
})

test("the registry lists custom classes by age and knows no others", () => {
  // Two classes share a creation time, so their ids decide, and "b" is put first to show the
  // sorting. A missing time counts as 0, which makes "old" the first.
  const classes = [
    { ...base, id: "b", createdAt: 2 },
    { ...base, id: "a", createdAt: 2 },
    { ...base, id: "old", createdAt: undefined },
  ]
  installCustomClasses(new Map(classes.map(definition => [definition.id, definition])))
  expect(customClassIds()).toEqual(["old", "a", "b"])
  // An unknown id serves as its own name. "constructor" would find an inherited member if the
  // classes were kept in a plain object.
  expect([className("a"), className("constructor")]).toEqual(["Recipe", "constructor"])
  expect([hasNotes("a"), hasNotes("gone"), hasNotes(classIds.tag)]).toEqual([true, false, false])
  // Two of the eight are the other custom classes; the rest are the built-in writing classes.
  expect(otherNoteClasses("a")).toHaveLength(8)
  expect(otherNoteClasses(classIds.task)).toEqual([])
  // The database class has no token of its own and goes by its colour. An unknown class gives
  // "page", since "missing" is kept for objects that are absent or deleted.
  const tokens = [classIds.database, "a", "gone"].map(id => objectClassToken({ objectClassId: id }))
  expect(tokens).toEqual(["c-teal", "c-blue", "page"])
  expect(anyClassTargets().slice(-4)).toEqual([classIds.dailyNote, "old", "a", "b"])
  expect(defaultPropertyValues(classIds.idea)).toEqual({
    [maturityProperty.id]: [maturityProperty.options[0]!.id],
  })
})

test("damaged definitions are read for what they still say", () => {
  // `multiple` is 1 rather than true and is read as false. The default names option "2", which is
  // dropped for its blank name, so the default goes too.
  const label = { id: "l", kind: "label", name: " Kind ", multiple: 1, defaultOption: "2" }
  // Only the first option survives, with gray in place of the invalid colour: the others have a
  // blank name, a repeated id or no content.
  const options = [
    { id: "1", name: " Soup ", color: 7 },
    { id: "2", name: " " },
    { id: "1", name: "Twin" },
    null,
  ]
  // Id, `custom` and the unusable name and creation time are overruled by `base`, while the valid
  // colour is kept.
  const stored = {
    id: "other",
    custom: false,
    name: " ",
    icon: "",
    color: "red",
    createdAt: "2026",
    properties: [
      { id: "iteration", kind: "number", name: "x", visibility: "hidden" },
      { id: "mine", kind: "iteration", name: "Days" },
      { ...maturityProperty, name: "Renamed", options: [], visibility: "never" },
      { ...label, options },
      { ...label, name: "Again" },
      { id: "o", kind: "object", name: "Cook", targetClassId: "", anyClass: true, locked: true },
      { id: "odd", kind: "toString", name: "Odd" },
      { id: "nameless", kind: "text", name: "  " },
      { id: "aliases", visibility: "hideEmpty" },
      "text",
      null,
      {},
    ],
  }
  const read = parseClassDefinition(JSON.parse(JSON.stringify(stored)), base)
  expect(read).toMatchObject({ id: "c1", custom: true, name: "Recipe", icon: "file", color: "red" })
  expect(read.createdAt).toBe(5)
  // Valid entries keep their stored order. Built-in ones keep their own kind and name, and the
  // changes to the maturity property are ignored. Entries with a repeated id, an unknown kind or a
  // blank name fall out, as does "mine", which claims a built-in kind under an id of its own.
  expect(read.properties.slice(0, 5)).toEqual([
    { id: "iteration", kind: "iteration", name: "", visibility: "hidden" },
    maturityProperty,
    {
      id: "l",
      kind: "label",
      name: "Kind",
      visibility: "always",
      multiple: false,
      options: [{ id: "1", name: "Soup", color: "gray" }],
    },
    {
      id: "o",
      kind: "object",
      name: "Cook",
      visibility: "always",
      multiple: false,
      targetClassId: "RootPage",
    },
    { id: "aliases", kind: "aliases", name: "", visibility: "hideEmpty" },
  ])
  // "aliases" was stored and keeps its place; the four missing system properties are added at the
  // end.
  expect(idsOf(read).slice(5)).toEqual(["description", "tags", "createdAt", "lastUpdated"])
})

test("any stored JSON gives a sound definition that reads back as itself", () => {
  // A fixed seed gives the same inputs on every run, so a failure can be repeated.
  let seed = 7
  const random = (n: number) => {
    // The product stays far below 2 to the power of 53, so the arithmetic is exact. The first call
    // turns 7 into 337897, and `random(9)` then gives 1.
    seed = (seed * 48271) % 2147483647
    return seed % n
  }
  // The short list makes repeated ids likely; "__proto__" and the blank id test keys that a plain
  // object or a truth check would mishandle.
  const ids = [...systemIds, "iteration", maturityProperty.id, "x", "y", "", "__proto__"]
  const kinds = ["label", "object", "text", "number", "aliases", "iteration", "constructor", 4]
  const junk = [null, "", " ", "a", 0, 1.5, true, [], {}, [null], [{ id: "q", name: "Q" }]]
  const pick = (list: readonly unknown[]) => list[random(list.length)]
  // Each field has about a one in four chance of becoming junk, and about one entry in nine is
  // replaced as a whole.
  const damaged = () => {
    const entry: Record<string, unknown> = { id: pick(ids), kind: pick(kinds), name: "n" }
    const fields = ["id", "kind", "name", "visibility", "options", "multiple", "targetClassId"]
    for (const field of fields) if (random(4) === 0) entry[field] = pick(junk)
    return random(9) === 0 ? pick(junk) : entry
  }
  for (let run = 0; run < 2000; run++) {
    const properties = random(9) === 0 ? pick(junk) : Array.from({ length: random(9) }, damaged)
    const stored = random(20) === 0 ? pick(junk) : { name: pick(junk), properties }
    const read = parseClassDefinition(stored, base)
    const found = idsOf(read)
    // Passed as the message of each expectation, so that a failure shows the input that caused it.
    const text = JSON.stringify(stored)
    expect(new Set(found).size, text).toBe(found.length)
    expect(found, text).toEqual(expect.arrayContaining(systemIds))
    expect(read.name.trim(), text).not.toBe("")
    // Reading must settle in one pass: a definition that was read, stored and read again may not
    // change any further.
    expect(parseClassDefinition(JSON.parse(JSON.stringify(read)), base), text).toEqual(read)
  }
})

test("edits of the user's own properties, and refusals for all others", () => {
  let definition = addProperty(base, "p", "number", " Time ")
  definition = addProperty(definition, "l", "label", "Kind")
  definition = addBuiltinProperty(definition, "iteration")
  expect(propertyNameIssue(definition, "TIME ")).toBe("duplicate")
  expect(propertyNameIssue(definition, "TIME ", "p")).toBeNull()
  // "TIME" collides with "Time" and "TIME 2" with "time 2", so the first free name is "TIME 3".
  const taken = addProperty(definition, "p2", "text", "time 2")
  expect(uniquePropertyName(taken, "TIME")).toBe("TIME 3")
  expect(idsOf(movePropertyTo(definition, "p", 99)).at(-1)).toBe("p")
  // Four system properties remain in front once "description" has moved, so the slice starts at
  // "p".
  expect(idsOf(movePropertyBeside(definition, "description", "l", true)).slice(4)).toEqual([
    "p",
    "l",
    "description",
    "iteration",
  ])
  expect(changePropertyKind(definition, "p", "text").properties[5]!.kind).toBe("text")
  expect(idsOf(removeBuiltinProperty(definition, "iteration"))).not.toContain("iteration")
  const page = builtinClasses.get(classIds.page)!
  // Covers system and built-in properties, a kind change that isn't offered, a move beside itself
  // and an unknown id.
  const refused = [
    renameProperty(definition, "aliases", "x"),
    renameProperty(definition, "iteration", "x"),
    deleteClassProperty(definition, "iteration"),
    changePropertyKind(definition, "p", "url"),
    movePropertyBeside(definition, "p", "p", true),
    movePropertyTo(definition, "gone", 0),
    duplicateProperty(definition, "tags", "new", "", () => "o"),
  ]
  // Compares by reference, because an equal copy would look like a change to the caller.
  expect(refused.every(result => result === definition)).toBe(true)
  // A built-in property stays protected after it is added to a custom class: neither its default
  // nor `multiple` can be changed.
  const rated = addBuiltinProperty(base, maturityProperty.id)
  expect(setDefaultOption(rated, maturityProperty.id, null)).toBe(rated)
  expect(setPropertyMultiple(rated, maturityProperty.id, true)).toBe(rated)
  expect(removeBuiltinProperty(page, maturityProperty.id)).toBe(page)
  expect(deleteClassProperty(page, maturityProperty.id)).toBe(page)
})

test("label options keep their default in step", () => {
  let definition = addProperty(base, "l", "label", "Kind")
  definition = addOption(definition, "l", { id: "1", name: " Soup ", color: "red" })
  definition = addOption(definition, "l", { id: "2", name: "Cake", color: "blue" })
  definition = setDefaultOption(definition, "l", "2")
  // The blank name is ignored while the colour from the same patch is applied.
  definition = updateOption(definition, "l", "1", { name: " ", color: "lime" })
  const label = (of: ClassDefinition, id = "l") => of.properties.find(found => found.id === id)
  expect(label(definition)).toMatchObject({
    options: [{ id: "1", name: "Soup", color: "lime" }, { id: "2" }],
    defaultOption: "2",
  })
  expect(label(deleteLabelOption(definition, "l", "1"))!.defaultOption).toBe("2")
  expect(label(deleteLabelOption(definition, "l", "2"))).not.toHaveProperty("defaultOption")
  // An unknown option id clears the present default instead of keeping it.
  expect(label(setDefaultOption(definition, "l", "9"))).not.toHaveProperty("defaultOption")
  let n = 0
  // The blank name falls back to "Kind", which the original holds, hence "Kind 2". The counter
  // shows that options get their ids in order and that the default follows its position to "new2".
  const copied = duplicateProperty(definition, "l", "l2", " ", () => `new${++n}`)
  expect(idsOf(copied).slice(5)).toEqual(["l", "l2"])
  expect(label(copied, "l2")).toMatchObject({
    name: "Kind 2",
    options: [{ id: "new1" }, { id: "new2" }],
    defaultOption: "new2",
  })
})

test("stored values follow a changed definition", () => {
  const propertyId = "p"
  const order = ["a", "b"]
  // Each case holds the stored value, the migration and the expected value, where null means that
  // there is nothing to change. `order` decides which value survives: "b", "a" is cut down to "a",
  // although "b" was stored first.
  const cases: [unknown, PropertyMigration, unknown][] = [
    [["b", "a"], { type: "single", propertyId, order }, ["a"]],
    [["a"], { type: "single", propertyId, order }, null],
    [["x", "y"], { type: "singleObject", propertyId }, ["x"]],
    [["a", "b"], { type: "removeOption", propertyId, optionId: "a" }, ["b"]],
    [["b"], { type: "removeOption", propertyId, optionId: "a" }, null],
    [3, { type: "toText", propertyId }, "3"],
    ["3", { type: "toText", propertyId }, null],
    ["a", { type: "single", propertyId, order }, null],
    [undefined, { type: "removeProperty", propertyId }, null],
  ]
  for (const [value, migration, expected] of cases) {
    // The unrelated `q` shows that other values are carried over.
    const result = applyPropertyMigration({ p: value, q: 1 }, migration)
    expect(result, JSON.stringify([value, migration])).toEqual(
      expected === null ? null : { p: expected, q: 1 },
    )
  }
  // A stored 0 counts as a value, so its key is removed, unlike the undefined one in the table.
  expect(applyPropertyMigration({ p: 0, q: 1 }, { type: "removeProperty", propertyId })).toEqual({
    q: 1,
  })
})
