/*
 * Checks how two objects become one, from whether they may merge at all to the snapshot that comes
 * out. Small records and outlines are built in memory, and the merging cases pass them to
 * `executeMerge` under the fixed ids "source" and "target"; other cases question `canMerge`,
 * `mergeCandidates` and `sameBlockData` directly. Records start with the time 1 and merges run at
 * 9. The default choices decide nothing, so a conflict must throw until a case passes its answer.
 * Comparisons with `toBe` check that untouched records and blocks are carried over as the same
 * objects.
 */
import { expect, test } from "vitest"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import type { BlockSpec, BlockTree } from "../blocks/block.ts"
import { specsFromTree, treeFromSpecs } from "../blocks/blockSpecs.ts"
import { childrenOf } from "../blocks/treeReading.ts"
import { textToContent } from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { tableText } from "../kinds/table.ts"
import { classIds } from "../objects/builtinClasses.ts"
import {
  authorProperty,
  maturityProperty,
  taskRelatedProperty,
} from "../objects/builtinProperties.ts"
import type { ObjectRecord, StoreSnapshot } from "../objects/objectRecord.ts"
import { executeMerge } from "./executeMerge.ts"
import {
  canMerge,
  defaultMergeChoices,
  type MergeChoices,
  mergeCandidates,
  planMerge,
  sameBlockData,
} from "./mergePlan.ts"

/**
 * The id doubles as the title unless one is given, so the object "source" also brings the name
 * "source" into the merged aliases.
 */
const object = (
  id: string,
  objectClassId: string,
  properties: ObjectRecord["properties"] = {},
  title = id,
): ObjectRecord => ({ id, title, objectClassId, properties, createdAt: 1, lastUpdated: 1 })

/**
 * A key of `trees` is the object's id for its notes, and the id with the part's name behind it for
 * another part, as in "target#agency".
 */
const snapshotOf = (
  objects: ObjectRecord[],
  trees: Record<string, BlockSpec[]> = {},
): StoreSnapshot => ({
  objects: PersistentMap.from(objects.map(item => [item.id, item])),
  trees: new Map(Object.entries(trees).map(([key, specs]) => [key, treeFromSpecs(specs, 1)])),
  redirects: PersistentMap.empty(),
  favorites: [],
})

/**
 * The heading ids have to be non-empty, different from each other and absent from the trees of the
 * snapshot, or the merge throws "merge.changed".
 */
const material = {
  now: 9,
  branchTitle: "From the source",
  headingIds: { notes: "h-notes", agency: "h-agency", reference: "h-reference" },
  skeletons: new Map(),
}

/**
 * Choices replace the defaults one member at a time: a case that passes only `omitAliases` still
 * leaves properties undecided and embeds refused.
 */
const merge = (snapshot: StoreSnapshot, choices: Partial<MergeChoices> = {}) =>
  executeMerge(snapshot, "source", "target", { ...defaultMergeChoices, ...choices }, material)

const link = (id: string, label?: string): InlineContent => [
  { type: "wikiLink", attrs: label ? { id, label } : { id } },
]

const specsOf = (tree: BlockTree | undefined) =>
  tree && specsFromTree(tree, childrenOf(tree, null), true)

test("which objects merge with which", () => {
  const pairs: [string, string][] = [
    [classIds.concept, classIds.book],
    [classIds.task, classIds.task],
    [classIds.tag, classIds.tag],
    [classIds.task, classIds.page],
    [classIds.tag, classIds.page],
    [classIds.dailyNote, classIds.dailyNote],
    ["custom", "custom"],
  ]
  // Concept and book share the "writing" rule, so their classes may differ. Tasks and tags need a
  // partner of their own class, while daily notes and the class "custom" are refused even among
  // themselves.
  const allowed = pairs.map(([a, b]) => canMerge(object("a", a), object("b", b)))
  expect(allowed).toEqual([true, true, true, false, false, false, false])
  const page = object("a", classIds.page)
  expect(canMerge(page, page)).toBe(false)
  expect(canMerge(page, { ...object("b", classIds.page), deletedAt: 1 })).toBe(false)
})

test("likely partners: the same name before a longer one, whatever its punctuation", () => {
  const named = (title: string, lastUpdated: number) => ({
    ...object(title, classIds.page, {}, title),
    lastUpdated,
  })
  // Without punctuation and spaces, "deep-work" and "Deep Work!" both equal the wanted name and
  // score 2, so the later change (2 before 1) decides between them. "Deep work, notes" only
  // contains the name and scores 1, which puts it last despite its time of 9. "d" is too short to
  // count; otherwise it would match as a part of the name.
  const objects = [
    named("Deep work, notes", 9),
    named("deep-work", 1),
    named("Deep Work!", 2),
    named("Shallow", 3),
    named("d", 3),
  ]
  const found = mergeCandidates(objects, named("Deep work", 1))
  expect(found.map(({ id }) => id)).toEqual(["Deep Work!", "deep-work", "Deep work, notes"])
})

test("names, properties, links and favourites of both notes end up in one", () => {
  const before = snapshotOf([
    object("source", classIds.book, {
      aliases: ["S2", "t2"],
      tags: ["tag1", "tag2"],
      iteration: ["2026-01-02"],
      description: "about",
      mergeCandidate: "target",
      [maturityProperty.id]: ["p2"],
      [authorProperty.id]: ["target"],
    }),
    object("target", classIds.book, {
      aliases: ["T2"],
      tags: ["tag2"],
      iteration: ["2026-01-03", "2026-01-02"],
      mergeCandidate: "source",
      [maturityProperty.id]: ["p1"],
    }),
    object("task", classIds.task, { [taskRelatedProperty.id]: ["source", "target"] }),
    object("bystander", classIds.page),
  ])
  const plan = planMerge(before, "source", "target")!
  expect(plan.conflicts).toEqual([{ key: maturityProperty.id, source: ["p2"], target: ["p1"] }])
  // Both maturity values are filled and differ, so the merge must not pick one by itself.
  expect(() => merge(before)).toThrow("merge.resolve")

  const after = merge(
    { ...before, favorites: ["source", "bystander", "target"] },
    { properties: { [maturityProperty.id]: "source" }, omitAliases: ["s2"] },
  )
  // The aliases start as T2, S2 and the source's title, since "t2" repeats T2; the choice "s2"
  // then removes S2. Tags list the target's own first, and the days come out sorted without the
  // double. `mergeCandidate` goes because it named the other partner. The author came from the
  // source and pointed at the target, so that link to itself is removed and an empty list stays.
  expect(after.objects.get("target")!.properties).toEqual({
    aliases: ["T2", "source"],
    tags: ["tag2", "tag1"],
    iteration: ["2026-01-02", "2026-01-03"],
    description: "about",
    [maturityProperty.id]: ["p2"],
    [authorProperty.id]: [],
  })
  // The two links collapse into one, and `lastUpdated` stays 1 because nobody edited the task.
  expect(after.objects.get("task")).toEqual({
    ...before.objects.get("task"),
    properties: { [taskRelatedProperty.id]: ["target"] },
  })
  expect(after.objects.get("bystander")).toBe(before.objects.get("bystander"))
  expect(after.objects.has("source")).toBe(false)
  // The source's entry becomes the target in the first place, and the target's later entry falls
  // away as a double.
  expect(after.favorites).toEqual(["target", "bystander"])
  expect([...after.redirects!]).toEqual([["source", "target"]])
})

test("an alias that another note has must be given up", () => {
  const before = snapshotOf([
    object("source", classIds.page),
    object("target", classIds.page),
    object("other", classIds.page, { aliases: ["Source"] }),
  ])
  // The source's title would become an alias of the target, but "other" already answers to it.
  expect(() => merge(before)).toThrow("merge.resolve")
  const after = merge(before, { omitAliases: ["SOURCE"] })
  expect(after.objects.get("target")!.properties.aliases ?? []).toEqual([])
})

test("the source's blocks go under one new block, and links lead to the target", () => {
  // A table holds its text twice, in `content` and in `props.cells`, so links have to be replaced
  // in both.
  const cells = [[link("source", "label"), textToContent("cell")]]
  const before = snapshotOf([object("source", classIds.page), object("target", classIds.page)], {
    source: [
      { id: "s1", content: textToContent("one"), children: [{ id: "s2", content: [] }] },
      { id: "s3", kind: "embed", content: link("target"), props: { previewRows: 3 } },
    ],
    target: [
      { id: "t1", content: link("source", "label") },
      { id: "t2", kind: "table", content: tableText(cells), props: { cells } },
      { id: "t3", kind: "code", content: link("source") },
      { id: "t4", content: link("elsewhere") },
    ],
  })
  // Block "s3" of the source embeds the target, and converting embeds was not allowed.
  expect(() => merge(before)).toThrow("merge.resolve")
  const after = merge(before, { convertEmbeds: true })
  const linked = [[link("target", "label"), textToContent("cell")]]
  expect([...after.trees.keys()]).toEqual(["target"])
  // The label of a link survives its new id, a link within code stays as written, and the former
  // embed loses its kind and props but keeps its link.
  expect(specsOf(after.trees.get("target"))).toEqual([
    { id: "t1", content: link("target", "label") },
    { id: "t2", kind: "table", content: tableText(linked), props: { cells: linked } },
    { id: "t3", kind: "code", content: link("source") },
    { id: "t4", content: link("elsewhere") },
    {
      id: "h-notes",
      content: textToContent("From the source"),
      children: [
        { id: "s1", content: textToContent("one"), children: [{ id: "s2", content: [] }] },
        { id: "s3", content: link("target") },
      ],
    },
  ])
  const { blocks } = after.trees.get("target")!
  // Only blocks with a new link, parent or kind are copied. "s2" moved along below "s1", yet its
  // own parent is the same, so its block is too.
  expect(blocks.get("t4")).toBe(before.trees.get("target")!.blocks.get("t4"))
  expect(blocks.get("s2")).toBe(before.trees.get("source")!.blocks.get("s2"))

  // The heading "h-notes" is already in these trees, so using its id a second time must fail.
  expect(() => merge({ ...before, trees: after.trees }, { convertEmbeds: true })).toThrow(
    "merge.changed",
  )
})

test("a note without a word leaves no trace in the target's text", () => {
  // A space and an empty line say nothing, so not even the heading is added.
  const before = snapshotOf([object("source", classIds.page), object("target", classIds.page)], {
    source: [{ id: "s1", content: textToContent(" "), children: [{ id: "s2", content: [] }] }],
    target: [{ id: "t1", content: textToContent("one") }],
  })
  expect(specsOf(merge(before).trees.get("target"))).toEqual([
    { id: "t1", content: textToContent("one") },
  ])
})

test("a part that was never written in is dropped; others move or join", () => {
  const written = (id: string): BlockSpec[] => [{ id, content: textToContent(id) }]
  // The skeleton has no id, so the source's part must be recognised by its content alone.
  const skeleton: BlockSpec[] = [{ content: textToContent("Inbox"), kind: "h2" }]
  const objects = [object("source", classIds.page), object("target", classIds.page)]
  const merged = (trees: Record<string, BlockSpec[]>) => {
    const before = snapshotOf(objects, trees)
    const skeletons = new Map([["agency" as const, skeleton]])
    const { trees: after } = executeMerge(before, "source", "target", defaultMergeChoices, {
      ...material,
      skeletons,
    })
    return specsOf(after.get("target#agency"))?.map(({ id }) => id)
  }
  // The source's part equals the skeleton and is dropped, so the target gets no heading.
  expect(merged({ "source#agency": skeleton, "target#agency": written("t") })).toEqual(["t"])
  // The target lacks this part, so the source's tree moves over whole, without a heading.
  expect(merged({ "source#agency": written("s") })).toEqual(["s"])
  // Both parts have text of their own: the source's goes below a heading at the end of the
  // target's.
  expect(merged({ "source#agency": written("s"), "target#agency": written("t") })).toEqual([
    "t",
    "h-agency",
  ])
})

// In the second row "A/x" keeps its title because "b/X" already has the name "B/x", whatever the
// case. In the third the target lies below the source itself, so "A/b/c" is in the right place
// already.
test.each([
  ["B", ["A/x", "A/y/z"], ["B/x", "B/y/z"]],
  ["B", ["A/x", "A/y", "b/X"], ["A/x", "B/y", "b/X"]],
  ["A/b", ["A/x", "A/b/c"], ["A/b/x", "A/b/c"]],
])(
  "tags below a merged tag follow it to %s where the name is free",
  (targetTitle, titles, expected) => {
    // Each tag's id is its original title, which lets the expectation look it up after the
    // renaming.
    const tags = titles.map(title => object(title, classIds.tag))
    const after = merge(
      snapshotOf([
        object("source", classIds.tag, {}, "A"),
        object("target", classIds.tag, {}, targetTitle),
        object("note", classIds.page, { tags: ["source", "target"] }),
        ...tags,
      ]),
    )
    expect(titles.map(id => after.objects.get(id)!.title)).toEqual(expected)
    expect(after.objects.get("note")!.properties.tags).toEqual(["target"])
  },
)

test("data are the same whatever the order of members and the time of writing", () => {
  const tree = (now: number) => treeFromSpecs([{ id: "a", content: [], props: { x: 1 } }], now)
  const noted = (now: number) => ({ ...object("a", classIds.page), lastUpdated: now })
  expect(sameBlockData(noted(1), noted(2))).toBe(true)
  expect(sameBlockData({ a: [1, { b: 2, c: 3 }] }, { a: [1, { c: 3, b: 2 }] })).toBe(true)
  // A member that is null differs from a missing one.
  expect(sameBlockData({ a: 1 }, { a: 1, b: null })).toBe(false)
  expect(sameBlockData(tree(1).children, tree(2).children)).toBe(true)
  expect(sameBlockData(tree(1).blocks, new Map())).toBe(false)
})
