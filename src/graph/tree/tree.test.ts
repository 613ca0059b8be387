/*
 * Checks how a note's blocks become a tree of headings and links, how that tree is folded and
 * written as Markdown, and how key steps move through it. Small helpers turn short specs into
 * blocks, and treeOf builds each tree against the same two objects, so a link to another id such
 * as "gone" counts as missing. The sample serves all three tests, so a change to it touches their
 * expectations together.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  buildNoteTree,
  defaultTreeLevel,
  foldToLevel,
  type TreeNode,
  treeNodes,
  treeToMarkdown,
} from "./noteTree.ts"
import { moveTreeSelection, stepTreeIn, stepTreeOut, stepTreePage } from "./treeSteps.ts"

const object = (id: string, title: string, objectClassId: string = classIds.concept) =>
  [id, { id, title, objectClassId, properties: {}, createdAt: 0, lastUpdated: 0 }] as [
    string,
    ObjectRecord,
  ]

const objects = new Map([object("a", "Alpha"), object("t", "tag", classIds.tag)])

const link = (id: string, label?: string): InlineContent => [
  { type: "wikiLink", attrs: { id, ...(label && { label }) } },
]

const line = (content: string | InlineContent, ...children: BlockSpec[]): BlockSpec => ({
  content: typeof content === "string" ? textToContent(content) : content,
  ...(children.length > 0 && { children }),
})

const heading = (kind: BlockKind, text: string): BlockSpec => ({ ...line(text), kind })

const treeOf = (specs: readonly BlockSpec[]) =>
  buildNoteTree({ id: "note", title: "Note" }, treeFromSpecs(specs, 1), objects)

/**
 * Reduces a node to its label, or to an array of its label and its children's outlines, so toEqual
 * can compare the nesting without ids.
 */
const outline = (node: TreeNode): unknown =>
  node.children.length ? [node.label, ...node.children.map(outline)] : node.label

/**
 * Plain text without a link gets no node, so the tag inside it moves up to "One", and the link in
 * the code block yields none either.
 */
const sample = treeOf([
  heading("h1", "One"),
  line("plain", line(link("t"))),
  heading("h2", "Two"),
  line(link("a", "the first"), line(link("gone"))),
  { ...line(link("a")), kind: "code" },
  heading("h1", "Three"),
])

test("headings nest by rank, and links stand under their heading or the link above them", () => {
  expect(outline(sample)).toEqual([
    "Note",
    ["One", "tag", ["Two", ["the first", expect.any(String)]]],
    "Three",
  ])
  // Nodes come parent first, in reading order, so the last is "Three" and the one before it is the
  // link to "gone".
  expect(treeNodes(sample).at(-2)).toMatchObject({ missing: true })
})

test("the text of the tree says what is shown", () => {
  const lookups = {
    titleOf: (id: string) => objects.get(id)?.title,
    isTag: (id: string) => id === "t",
  }
  expect(treeToMarkdown(foldToLevel(sample, 0), lookups).split("\n").slice(0, 5)).toEqual([
    "# Note",
    "- One",
    "  - #tag",
    "  - Two",
    "    - [[Alpha|the first]]",
  ])
  expect(treeToMarkdown(foldToLevel(sample, 2), lookups)).toBe("# Note\n- One\n  - Two\n- Three\n")
})

test("a long note opens at its headings, and keys walk through it", () => {
  const long = treeOf(
    ["A", "B"].flatMap(name => [
      heading("h2", name),
      ...Array.from({ length: 20 }, () => line(link("a"))),
    ]),
  )
  // The long tree has 42 nodes below its root, more than the 40 of readableNodes, so it opens at
  // level 2; the small sample opens in full.
  expect([defaultTreeLevel(long), defaultTreeLevel(sample)]).toEqual([2, 0])
  const shown = foldToLevel(long, 2)
  const [a, b] = shown.root.children.map(({ id }) => id)
  expect(moveTreeSelection(shown, a!, 1, "outline").selected).toBe(b)
  expect(moveTreeSelection(shown, b!, 1, "outline").selected).toBe(b)
  const opened = stepTreeIn(shown, a!)
  expect(opened).toEqual({ selected: a, folded: new Set([b]) })
  expect(stepTreePage(shown, a!, 1).selected).toBe(long.children[0]!.children[0]!.id)
  const closed = stepTreeOut({ ...shown, folded: opened.folded }, a!)
  expect(closed.folded).toEqual(shown.folded)
  expect(stepTreeOut(shown, a!).selected).toBe("note")
})
