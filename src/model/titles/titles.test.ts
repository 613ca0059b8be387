/*
 * Runs the functions for names, conflicts, paths, the title tree and ranking on short lists of
 * records held in memory. `note` makes the records and `tag` builds on it, and both advance one
 * shared `clock`, so a record made later counts as updated later. That order decides which of
 * several notes owns a path, so moving an entry within a list can change what is expected. Only
 * the relative times matter, so the tests don't depend on each other although they share the
 * clock.
 */
import { expect, test } from "vitest"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectProperties, ObjectRecord } from "../objects/objectRecord.ts"
import { rankObjectsByTitle } from "./nameMatching.ts"
import { aliasEditConflicts, duplicateTitleGroups, titleConflicts } from "./titleConflicts.ts"
import { parseAliases, splitTitlePath, titleKey, uniqueTitle } from "./titleKeys.ts"
import {
  dimTitlePrefix,
  joinTitlePath,
  rankByParentPath,
  splitTitleParent,
  splitTitleSegments,
  titlePathSteps,
} from "./titlePaths.ts"
import { buildTitleTree, renamedDescendants, titleAncestors } from "./titleTree.ts"

/** The title serves as id; later objects are newer. */
let clock = 0
/**
 * Two notes with the same title get the same id, and conflict checks skip an object with the id of
 * the one checked. Cases that need both therefore override `id`.
 */
const note = (
  title: string,
  properties: ObjectProperties = {},
  objectClassId: string = classIds.page,
): ObjectRecord => {
  clock += 1
  return { id: title, title, objectClassId, properties, createdAt: clock, lastUpdated: clock }
}
const tag = (title: string) => ({ ...note(title, {}, classIds.tag), id: `#${title}` })

test("names that are the same have the same key", () => {
  // The wide blank in the first name is no half-width counterpart of a letter; it becomes a plain
  // one because `\s` matches it.
  const groups = [
    ["ＡＢ　Ｃ", "ab c", "  Ab \n C "],
    ["第 3 章", "第3章", "第３章"],
    ["Chapter 3", "chapter3"],
    ["笔记 note", "笔记note"],
    ["e\u0301tude", "étude"],
    ["한국 어", "한국어"],
  ]
  for (const names of groups) expect(new Set(names.map(titleKey)).size, names[0]).toBe(1)
  // A blank goes only beside CJK characters or between a letter and a digit. Otherwise "3 4" would
  // be the same name as "34".
  expect(titleKey("two words")).toBe("two words")
  expect(titleKey("3 4")).toBe("3 4")
})

test("typed aliases, tag paths and free titles", () => {
  expect(parseAliases("a，b、a, ")).toEqual(["a", "b"])
  expect(parseAliases(" ，")).toBeNull()
  // A slash at either end leaves one side empty, so the title stays whole.
  expect([splitTitlePath("a/b/c"), splitTitlePath("/a"), splitTitlePath("a/")]).toEqual([
    { parent: "a/b", leaf: "c" },
    { parent: "", leaf: "/a" },
    { parent: "", leaf: "a/" },
  ])
  expect(uniqueTitle("Plan", title => ["Plan", "Plan (2)"].includes(title))).toBe("Plan (3)")
})

test("conflicts are reported only for names that are new", () => {
  const kinds = (found: readonly { kind: string; name: string }[]) =>
    found.map(({ kind, name }) => `${kind} ${name}`)
  // Both aliases have the key "cha", so that key may occur twice before a repetition counts as
  // new.
  const before = note("Tea", { aliases: ["Cha", "CHA"] })
  const others = [before, note("Coffee", { aliases: ["Java"] }), tag("Green")]
  const after = (title: string, aliases: string[]) => ({
    ...before,
    title,
    properties: { aliases },
  })
  const check = (title: string, aliases: string[]) =>
    kinds(titleConflicts(before, after(title, aliases), others))
  expect(check("Chai", ["Cha", "CHA"])).toEqual([])
  expect(check("Tea", ["Cha", "CHA", "cha"])).toEqual(["duplicate cha"])
  // The new title is checked first, then the aliases in turn; "Cha" is passed over because the
  // note already had it.
  expect(check("java", ["Cha", "Coffee"])).toEqual(["alias java", "title Coffee"])
  // The tag "Green" doesn't stand in the way of a note, so only the note's own title conflicts.
  expect(check("Green", ["green"])).toEqual(["selfTitle green"])
  expect(kinds(titleConflicts(null, note("COFFEE"), others))).toEqual(["title COFFEE"])
  // Only the exact spelling "Cha" is set aside as replaced. "CHA" stays and already takes the key.
  expect(kinds(aliasEditConflicts(before, "Cha", "cha", others))).toEqual(["duplicate cha"])
  const single = after("Tea", ["Cha"])
  // "ＣＨＡ" only respells the replaced alias. "Java" and "java" both get past `parseAliases`, which
  // drops exact repetitions only, and meet by key.
  expect(kinds(aliasEditConflicts(single, "Cha", "ＣＨＡ, tea, Java, java", others))).toEqual([
    "selfTitle tea",
    "alias Java",
    "duplicate java",
  ])
})

test("duplicates are grouped apart for tags, and the trash does not count", () => {
  const objects = [note("A"), tag("a"), { ...note("a"), id: "2" }, { ...note("A"), deletedAt: 1 }]
  const groups = duplicateTitleGroups(objects, object => object.objectClassId === classIds.tag)
  expect(groups.map(group => group.map(object => object.id))).toEqual([["A", "2"]])
})

test("slashes separate only between two names", () => {
  const cases: [string, string[]][] = [
    ["a / b", ["a", "b"]],
    ["a//b/c", ["a//b", "c"]],
    ["/a/b/", ["/a", "b/"]],
    ["a/ /b", ["a/ /b"]],
    ["see/https://x.org/y/z", ["see", "https://x.org/y/z"]],
    ["https://x.org/y /z", ["https://x.org/y", "z"]],
    ["", [""]],
  ]
  expect(cases.map(([title]) => [title, splitTitleSegments(title).segments])).toEqual(cases)
  // Without the blank, "/z" would become part of the address and splitting would give one segment.
  expect(joinTitlePath(["https://x.org/y", "z"])).toBe("https://x.org/y /z")
  expect(splitTitleParent("a/b / c")).toEqual({ parent: "a/b /", leaf: "c" })
  expect(titlePathSteps("A 1/b").map(step => step.key)).toEqual(["a1", "a1/b"])
  // The parent "ab/" has three characters: one uses up the first run, two cut the second into "b/"
  // and "c".
  expect(dimTitlePrefix("ab/cd", [{ text: "a" }, { text: "b/c" }, { text: "d" }])).toEqual([
    { text: "a", dim: true },
    { text: "b/", dim: true },
    { text: "c", dim: false },
    { text: "d", dim: false },
  ])
})

test("the tree of titles", () => {
  const objects = [
    note("a/y/z"),
    note("A/x"),
    { ...note("a"), id: "older" },
    { ...note("A"), id: "newer" },
    tag("A/tag"),
    { ...note("A/trashed"), deletedAt: 1 },
    note("alone"),
  ]
  const { nodes } = buildTitleTree(objects)
  expect([...nodes.keys()].sort()).toEqual(["a", "a/x", "a/y", "a/y/z"])
  // `toEqual` ignores the undefined `parent`. "a/x" adds one for its note; "a/y" has no note
  // itself but passes on the one below, which makes 2.
  expect(nodes.get("a")).toEqual({
    key: "a",
    label: "A",
    path: "A",
    children: ["a/x", "a/y"],
    count: 2,
    objectId: "newer",
  })
  expect(titleAncestors({ nodes }, "a/y/z").map(({ objectId }) => objectId)).toEqual([
    "newer",
    undefined,
  ])
})

test("a renamed parent takes its descendants along", () => {
  // "AB/x" must stay behind: levels are compared by whole keys, not by how the title begins.
  const objects = [note("A"), note("A/x"), note("a / y/z"), note("AB/x"), tag("A/tag")]
  const renamed = (title: string) =>
    renamedDescendants(objects, objects[0]!, title).map(({ title: next }) => next)
  expect(renamed(" B ")).toEqual(["B/x", "B/y/z"])
  expect(renamed("https://b.org/")).toEqual(["https://b.org/ /x", "https://b.org/ /y/z"])
  // "a" has the same key as "A", so the notes below still belong to it and need no new titles.
  expect([renamed("a"), renamed(" ")]).toEqual([[], []])
  const owner = { ...note("A"), id: "newer" }
  // The newer "A" owns the path, so renaming the older one moves nothing.
  expect(renamedDescendants([...objects, owner], objects[0]!, "B")).toEqual([])
})

test("typed text ranks titles", () => {
  expect([
    rankByParentPath("travel/ja")("Travel/Japan"),
    rankByParentPath("Travel/ ")("Travel/Japan"),
    rankByParentPath("Travel/ja")("Food/Japan"),
    rankByParentPath("Travel/ja")("Japan"),
    rankByParentPath("ja")("Food/Japan"),
  ]).toEqual([0, 0, 1, 1, 0])
  const objects = [
    note("template", {}, classIds.template),
    note("My big tea pot"),
    note("Pot of tea", { aliases: ["Tea pot"] }),
    note("Tea pot"),
    note("Tea pots"),
    note("Old tea pot"),
    note("Coffee", { aliases: [7, "Green tea pot"] as unknown as string[] }),
  ]
  // Shows the alias through which an object was found, if there is one, so "Pot of tea" appears as
  // "Tea pot".
  const found = (query: string, limit?: number) =>
    rankObjectsByTitle(objects, query, limit).map(({ object, alias }) => alias ?? object.title)
  expect(found("tea pot")).toEqual([
    "Tea pot",
    "Tea pot",
    "Tea pots",
    "Old tea pot",
    "My big tea pot",
    "Green tea pot",
  ])
  // These are the two notes made last, the latest first.
  expect(found("", 2)).toEqual(["Coffee", "Old tea pot"])
  objects.push(note("Ann’s mug"))
  expect([found("ann's"), found("ann’s m")]).toEqual([["Ann’s mug"], ["Ann’s mug"]])
})

test("names are found without their accents, behind equal ones that have the letters as typed", () => {
  const titles = ["Müller", "Old muller", "Núñez", "Straße", "Łódź", "Søren", "Артём", "اَحمد", "が"]
  const objects = [...titles.map(title => note(title)), note("Lab", { aliases: ["Curie é"] })]
  const found = (query: string) =>
    rankObjectsByTitle(objects, query).map(({ object }) => object.title)
  expect(found("muller")).toEqual(["Müller", "Old muller"])
  expect(found("müller")).toEqual(["Müller", "Old muller"])
  // `map` also passes an index, which this `found` ignores; with a `limit` parameter, as in the
  // test above, it would cut the results. "ß", "ł" and "ø" don't decompose into a letter and a
  // mark, so removing marks alone wouldn't find them.
  expect(["nunez", "strasse", "lodz", "soren", "артем", "احمد", "curie e"].map(found)).toEqual([
    ["Núñez"],
    ["Straße"],
    ["Łódź"],
    ["Søren"],
    ["Артём"],
    ["اَحمد"],
    ["Lab"],
  ])
  // "が" decomposes into "か" and a mark too, but here the mark makes another letter and has to
  // count.
  expect(found("か")).toEqual([])
})
