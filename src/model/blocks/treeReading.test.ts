/*
 * Checks the tree readers and selection helpers against one small fixture tree, where each id is a
 * single letter so that an order of blocks reads as a word. The main test takes the list from
 * `visibleBlockIds` as the measure and holds the single-block check, the steps up and down and the
 * selected ranges against it in every scope. Tree keys, heading levels, the outline summary and
 * code fence names are tested on data of their own.
 */
import { expect, test } from "vitest"
import { type BlockSpec, parseTreeKey, treeKey } from "./block.ts"
import { demoteHeadings, treeFromSpecs } from "./blockSpecs.ts"
import { resolveCodeLanguage } from "./codeLanguages.ts"
import {
  documentOrder,
  isVisible,
  nextVisibleBlock,
  previousVisibleBlock,
  summarizeOutline,
  topLevelBlocks,
  visibleBlockIds,
} from "./treeReading.ts"
import { selectionRange, widenSelectAll } from "./treeSelection.ts"

const line = (
  id: string,
  children: BlockSpec[] = [],
  more: Partial<BlockSpec> = {},
): BlockSpec => ({
  id,
  content: [{ type: "text", text: id }],
  children,
  ...more,
})

const closed = { collapsed: true }

/**
 * Besides b, j is closed, and its kind alone would hide k. From f to i each block has one child,
 * so climbing that chain adds one block at a time.
 */
const tree = treeFromSpecs(
  [
    line("a", [line("b", [line("c"), line("d")], closed), line("e")]),
    line("f", [line("g", [line("h", [line("i")])])]),
    line("j", [line("k", [line("l"), line("m")], { kind: "tab" })], { ...closed, kind: "tabs" }),
    line("n"),
  ],
  0,
)

test("what a pane shows is the same whether listed, stepped through or asked one by one", () => {
  expect(visibleBlockIds(tree, null).join("")).toBe("abefghijn")
  expect(visibleBlockIds(tree, "b").join("")).toBe("bcd")
  expect(visibleBlockIds(tree, "k").join("")).toBe("lm")
  for (const scope of [null, ...documentOrder(tree)]) {
    const visible = visibleBlockIds(tree, scope)
    expect(documentOrder(tree).filter(id => isVisible(tree, scope, id))).toEqual(visible)
    for (const [index, id] of visible.entries()) {
      if (index) expect(previousVisibleBlock(tree, id)).toBe(visible[index - 1])
      const next = visible[index + 1]
      // The last block is left out because its next one may lie outside the scope: zoomed into b,
      // the step from d leads on to e.
      if (next) expect(nextVisibleBlock(tree, id, scope)).toBe(next)
      for (const [end, head] of visible.entries()) {
        const range = visible.slice(Math.min(index, end), Math.max(index, end) + 1)
        expect(selectionRange(tree, { anchor: id, head }, scope)).toEqual(range)
      }
    }
  }
})

test("edits act on the topmost selected blocks, in document order", () => {
  // "gone" isn't in the tree, n is listed twice, i falls away under g and d under b.
  expect(topLevelBlocks(tree, ["n", "i", "d", "g", "b", "gone", "n"])).toEqual(["b", "g", "n"])
})

test("selecting all widens step by step", () => {
  const steps: string[] = []
  let ids = ["i"]
  for (;;) {
    const wider = widenSelectAll(tree, ids, null)
    // Each step from i takes the nearest block around the selection: h, g, then f. As f has no
    // parent, the whole pane comes next, and after that null ends the loop.
    if (!wider) break
    ids = selectionRange(tree, wider, null)
    steps.push(ids.join(""))
  }
  expect(steps).toEqual(["hi", "ghi", "fghi", "abefghijn"])
})

test("only the three part names make a part of a tree key", () => {
  expect(treeKey("x#agency", "reference")).toBe("x#agency#reference")
  expect(parseTreeKey("x#agency#reference")).toEqual({ objectId: "x#agency", part: "reference" })
  expect(parseTreeKey("x#other")).toEqual({ objectId: "x#other", part: "notes" })
})

test("an outline with a top heading steps down a level, any other stays", () => {
  const specs = [line("a", [line("b", [], { kind: "h1" })], { kind: "h3" }), line("c")]
  const kinds = demoteHeadings(specs).map(({ kind, children }) => [kind, children?.[0]?.kind])
  expect(kinds).toEqual([
    ["h4", "h2"],
    [undefined, undefined],
  ])
  expect(demoteHeadings(specs.slice(1))).toEqual(specs.slice(1))
})

test("a summary names the headings and passes over what says nothing", () => {
  const outline = treeFromSpecs(
    [
      line("Idea: sub", [line(" "), line("x  y")], { kind: "h2" }),
      line("Empty", [], { kind: "h1" }),
      line("", [line("deep")], { kind: "divider" }),
      line("plain"),
      line("more"),
    ],
    0,
  )
  const textOf = ({ content }: { content: readonly unknown[] }) =>
    content.map(node => (node as { text: string }).text).join("")
  // "Empty" has nothing under it and gives no entry, the divider is passed through to "deep", and
  // "more" is cut off by the default limit of three.
  expect(summarizeOutline(outline, textOf)).toEqual([
    { label: "Idea", text: "x y" },
    { label: "", text: "deep" },
    { label: "", text: "plain" },
  ])
})

test.each([
  ["JS", "javascript"],
  ["ts title=x", "typescript"],
  ["mermaid-js", "mermaid"],
  ["latex", "math"],
  ["constructor", "text"],
  [undefined, "text"],
])("the code fence %s means %s", (text, id) => {
  expect(resolveCodeLanguage(text)).toBe(id)
})
