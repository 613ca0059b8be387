/*
 * Builds small outlines and checks which line receives the caret, first by the kinds of the blocks
 * and then by what stands below a heading.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "../blocks/block.ts"
import type { BlockKind } from "../blocks/blockKinds.ts"
import { headingSpec, treeFromSpecs } from "../blocks/blockSpecs.ts"
import { textToContent } from "../content/contentText.ts"
import { firstLineOf } from "./blockContent.ts"

test.each([
  [["table", "divider", undefined, "h2"], 2],
  [["h2", undefined], 0],
  [["table"], 0],
  [["image", "tabs", undefined], 2],
  [["tabs", "image"], 1],
])("one begins to write on the first line that takes a caret: %j", (kinds, index) => {
  // Each line's text is its own index, so the result can be told by content. No line is empty,
  // hence "h2" keeps the caret although a text follows.
  const specs = kinds.map((kind, at) => ({
    content: textToContent(String(at)),
    ...(kind && { kind: kind as BlockKind }),
  }))
  const tree = treeFromSpecs(specs, 0)
  expect(tree.blocks.get(firstLineOf(tree)!)!.content).toEqual(specs[index]!.content)
})

test("under the heading of a template there is an empty line to write on", () => {
  const [heading, written] = [headingSpec("h2", "Why"), { content: textToContent("because") }]
  const lineOf = (...specs: BlockSpec[]) => {
    const tree = treeFromSpecs(specs, 0)
    return tree.blocks.get(firstLineOf(tree)!)
  }
  expect(lineOf(heading)?.kind).toBe(undefined)
  // The caret stays in the heading when the line below has text, or when the heading is collapsed
  // and hides that line.
  expect(lineOf({ ...heading, children: [written] })?.kind).toBe("h2")
  expect(lineOf({ ...heading, collapsed: true })?.kind).toBe("h2")
  // Enter has taken it out from under the heading.
  expect(lineOf({ ...heading, children: [] }, { content: [] })?.kind).toBe(undefined)
})
