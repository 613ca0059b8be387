/*
 * Checks how selected blocks turn into a template draft, on small trees built from specs. It
 * covers nested, unknown and tab blocks, the cut of a long name, the fallback name, and a name
 * taken from a link.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { draftBlockTemplate } from "./blockTemplateDraft.ts"

/**
 * A line with children starts out collapsed, so the expected draft shows that folding is removed.
 */
const line = (text: string, ...children: BlockSpec[]): BlockSpec => ({
  content: textToContent(text),
  ...(children.length > 0 && { children, collapsed: true }),
})

test("selected lines become a template: each once, unfolded, named after the first", () => {
  const long = "🙂".repeat(40)
  const tree = treeFromSpecs([line(long, line("inside")), { content: [], kind: "tab" }], 1)
  const [first = "", tab = ""] = childrenOf(tree, null)
  const [inside = ""] = childrenOf(tree, first)
  // "inside" is already part of "first", the tab is dropped and "gone" isn't in the tree, so one
  // block remains.
  const draft = draftBlockTemplate(tree, [inside, first, tab, "gone"], "New")
  expect(draft).toEqual({
    name: "🙂".repeat(30),
    specs: [{ content: textToContent(long), children: [line("inside")] }],
  })
  expect(draftBlockTemplate(tree, [tab], "New")).toEqual({ name: "New", specs: [] })

  const link = { type: "wikiLink", attrs: { id: "tom", label: "Call Tom" } } as const
  const linked = treeFromSpecs([{ content: [link] }], 1)
  expect(draftBlockTemplate(linked, childrenOf(linked, null), "New").name).toBe("Call Tom")
})
