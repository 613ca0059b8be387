/*
 * Runs one hand-written server answer with several flawed blocks through the snapshot reader, then
 * checks the outline, the copied lines and the comparison with the present that are made from it.
 * The tests share the parsed blocks, so changing one block shifts the expectations of more than
 * one test.
 */
import { expect, test } from "vitest"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import {
  buildPartTrees,
  changedBlockIds,
  copyPastBlocks,
  type PastNode,
  readHistorySnapshot,
} from "./historySnapshot.ts"

const content = (text: string) => [{ type: "text" as const, text }]

/**
 * The keys "a10", "a2" and "a3" must come out in this order, as text and not as numbers. The
 * string at the end is no record and is dropped.
 */
const { blocks } = readHistorySnapshot({
  object: { title: "Note" },
  blocks: [
    { id: "b", parentId: null, part: "notes", sortKey: "a2", content: content("b") },
    { id: "a", parentId: null, part: "notes", sortKey: "a10", content: content("a"), kind: "todo" },
    { id: "lost", parentId: "gone", part: "notes", sortKey: "a3", content: [{ type: "text" }] },
    { id: "under", parentId: "b", part: "notes", sortKey: "a1", content: "no list" },
    { id: "ref", parentId: null, part: "reference", sortKey: "a1" },
    "broken",
  ],
})

test("an earlier version is drawn as an outline, whatever state its blocks are in", () => {
  // A leaf becomes its bare id, a block with children a pair of its id and their list.
  const idsOf = (nodes: readonly PastNode[]): unknown[] =>
    nodes.map(({ block, children }) => (children.length ? [block.id, idsOf(children)] : block.id))
  const parts = Array.from(buildPartTrees(blocks), ([part, nodes]) => [part, idsOf(nodes)])
  expect(parts).toEqual([
    ["notes", ["a", ["b", ["under"]], "lost"]],
    ["reference", ["ref"]],
  ])
})

test("copied lines keep their kinds and levels", () => {
  const nodes = buildPartTrees(blocks).get("notes")!
  const a = { content: content("a"), kind: "todo" }
  const under = { content: content("no list") }
  expect(copyPastBlocks(nodes, new Set(["a", "b", "under"]))).toEqual([
    a,
    { content: content("b"), children: [under] },
  ])
  // Without "b", its child "under" moves up a level instead of getting lost.
  expect(copyPastBlocks(nodes, new Set(["a", "under"]))).toEqual([a, under])
})

test("marked is what is gone, says something else or is of another kind now", () => {
  const present = new Map([
    ["b", { content: content("b"), kind: "text" as BlockKind }],
    ["a", { content: content("a") }],
    ["under", { content: content("other") }],
    ["ref", { content: [] }],
    ["new", { content: content("new") }],
  ])
  // "b" is the same, as a missing kind equals "text". "new" isn't reported, as the snapshot
  // doesn't have it.
  expect([...changedBlockIds(blocks, present)]).toEqual(["a", "lost", "under"])
})
