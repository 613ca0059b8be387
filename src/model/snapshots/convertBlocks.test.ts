/*
 * Tests how blocks of a note become objects or tasks of their own while a link stays behind in the
 * note. snapshotOf builds a store with the single note "note", toObject and tasks convert its
 * blocks with fixed times, and bodyOf reads a tree back as specs, so that whole bodies can be
 * compared. The last test lists the conversions that are refused and the code each one throws.
 */
import { expect, test } from "vitest"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import type { BlockSpec } from "../blocks/block.ts"
import { specsFromTree, treeFromSpecs } from "../blocks/blockSpecs.ts"
import { childrenOf } from "../blocks/treeReading.ts"
import { textToContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { classIds } from "../objects/builtinClasses.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskRelatedProperty,
  taskStatusProperty,
} from "../objects/builtinProperties.ts"
import type { ObjectRecord, StoreSnapshot } from "../objects/objectRecord.ts"
import { convertBlocksToTasks, convertBlockToObject, keepsFirstBlock } from "./convertBlocks.ts"

const link = (id: string, label?: string): InlineContent => [
  { type: "wikiLink", attrs: label ? { id, label } : { id } },
]

/**
 * `more` is spread last, so it can also replace the content.
 */
const line = (id: string, text: string, more: Partial<BlockSpec> = {}): BlockSpec => ({
  id,
  content: textToContent(text),
  ...more,
})

/**
 * Everything is written at time 1 and converted at 9, which tells touched records from untouched
 * ones. `source` replaces whole members: passing `properties` drops the default object.
 */
const snapshotOf = (specs: BlockSpec[], source: Partial<ObjectRecord> = {}): StoreSnapshot => ({
  objects: PersistentMap.from([
    [
      "note",
      {
        id: "note",
        title: "Note",
        objectClassId: classIds.page,
        properties: {},
        createdAt: 1,
        lastUpdated: 1,
        ...source,
      },
    ],
  ]),
  trees: new Map([["note", treeFromSpecs(specs, 1)]]),
})

/**
 * Pass false for `keepIds` where the conversion creates blocks, as their new ids are not known to
 * the test.
 */
const bodyOf = ({ trees }: StoreSnapshot, key: string, keepIds = true) =>
  specsFromTree(trees.get(key)!, childrenOf(trees.get(key)!, null), keepIds)

/**
 * The spaces around the title are deliberate: the tests expect "New" in both the link and the
 * record.
 */
const toObject = (snapshot: StoreSnapshot, blockId: string, template: BlockSpec[] = []) =>
  convertBlockToObject(
    snapshot,
    "note",
    blockId,
    { id: "new", title: " New ", classId: classIds.concept, template },
    9,
  )

// The children keep their ids and their nesting in the new object. They already fill its body, so
// the template is left out.
test("a block becomes a link to its object, which takes the children", () => {
  const children = [line("c", "c", { children: [line("d", "d")] }), line("e", "e")]
  const after = toObject(snapshotOf([line("a", "New", { children }), line("b", "b")]), "a", [
    line("template", "unused"),
  ])
  expect(bodyOf(after, "note")).toEqual([{ id: "a", content: link("new", "New") }, line("b", "b")])
  expect(bodyOf(after, "new")).toEqual(children)
  expect(after.objects.get("new")).toMatchObject({ title: "New", objectClassId: classIds.concept })
  expect(after.objects.get("note")!.lastUpdated).toBe(9)
})

// A title cannot hold the link inside the text, so the content is kept as the object's first
// block. The heading kind stays with the line in the note and is not copied.
test("rich text survives as the first block, above the template", () => {
  const content = [...textToContent("see "), ...link("x")]
  const after = toObject(snapshotOf([{ id: "a", kind: "h2", content }]), "a", [line("t", "Why")])
  expect(bodyOf(after, "note")).toEqual([{ id: "a", kind: "h2", content: link("new", "New") }])
  expect(bodyOf(after, "new", false)).toEqual([{ content }, { content: textToContent("Why") }])
  const linked = {
    type: "text",
    text: "x",
    marks: [{ type: "link", attrs: { href: "y" } }],
  } as const
  // A link mark or a line break would be lost in a title, so the first two need the block. Plain
  // "a" is fully said by the title.
  expect([[linked], textToContent("a\nb"), textToContent("a")].map(keepsFirstBlock)).toEqual([
    true,
    true,
    false,
  ])
})

/**
 * Each target id comes from its block id, so "a" becomes "task-a". The last argument is the local
 * time that a done task gets as its completion.
 */
const tasks = (snapshot: StoreSnapshot, ...items: [blockId: string, title: string][]) =>
  convertBlocksToTasks(
    snapshot,
    "note",
    items.map(([blockId, title]) => ({ blockId, title, targetId: `task-${blockId}` })),
    9,
    "2026-05-17T09:30",
  )

test("a done line of a journal day becomes a done task of that day", () => {
  const content = [...textToContent("call "), ...link("x")]
  const journal = { objectClassId: classIds.dailyNote, properties: { date: "2026-05-17" } }
  const before = snapshotOf([{ id: "a", kind: "done", content }, line("b", "plain")], journal)
  // The title comes back as "call x": trimmed, with the double space reduced to one.
  const after = tasks(before, ["a", " call  x "], ["b", "plain"])
  expect(bodyOf(after, "note")).toEqual([
    { id: "a", kind: "task", content: link("task-a") },
    { id: "b", kind: "task", content: link("task-b") },
  ])
  expect(bodyOf(after, "task-a", false)).toEqual([{ content }])
  // The title already says all of a plain line, so its task starts with one empty block.
  expect(bodyOf(after, "task-b", false)).toEqual([{ content: [] }])
  const { title, properties, createdAt } = after.objects.get("task-a")!
  expect(title).toBe("call x")
  // Both tasks are made in one call at time 9, yet their creation times must differ to keep the
  // order of the lines.
  expect(createdAt).toBeLessThan(after.objects.get("task-b")!.createdAt)
  // toEqual also rules out extra entries: a task from a journal day gets the date and no relation
  // to the day's note.
  expect(properties).toEqual({
    [taskDateProperty.id]: "2026-05-17",
    [taskStatusProperty.id]: ["done"],
    [taskCompletedProperty.id]: "2026-05-17T09:30",
  })
})

test("a task from a note belongs to the note, one from a task to nothing", () => {
  const propertiesFrom = (objectClassId: string) =>
    tasks(snapshotOf([line("a", "a")], { objectClassId }), ["a", "a"]).objects.get("task-a")!
      .properties
  expect(propertiesFrom(classIds.page)).toEqual({ [taskRelatedProperty.id]: ["note"] })
  expect(propertiesFrom(classIds.task)).toEqual({})
})

/**
 * A function rather than a constant, so each case converts a snapshot of its own.
 */
const outline = () =>
  snapshotOf([
    line("h1", "h1", { kind: "h1" }),
    line("a", "a", { children: [line("b", "b")] }),
    line("c", "c"),
    line("code", "x", { kind: "code" }),
  ])

// The conversions are wrapped in functions so that they throw inside expect and not while the
// table is built. Block "b" lies under "a", so converting both would turn a child into a task
// while its parent's children move away. " X" conflicts with "x" because titles are compared
// without outer spaces or case.
test.each<[string, () => unknown, string]>([
  ["a heading of the first level", () => tasks(outline(), ["h1", "h1"]), "convert.invalid"],
  ["a block with one below it", () => tasks(outline(), ["a", "a"], ["b", "b"]), "convert.invalid"],
  ["the same block twice", () => tasks(outline(), ["a", "a"], ["a", "b"]), "convert.invalid"],
  ["two equal titles", () => tasks(outline(), ["a", "x"], ["c", " X"]), "convert.conflict"],
  ["no block", () => tasks(outline()), "convert.invalid"],
  ["no title", () => tasks(outline(), ["a", " "]), "errors.emptyTitle"],
  ["code as an object", () => toObject(outline(), "code"), "convert.invalid"],
  ["a block that is gone", () => toObject(outline(), "gone"), "convert.invalid"],
])("refused: %s", (_, convert, code) => {
  expect(convert).toThrow(code)
})
