/*
 * Runs the operations on tabs, callouts and code blocks against small block lists and checks the
 * resulting blocks and, where it matters, the hint. `run` passes a list and an operation to
 * `editTestTree`, whose `blocks` are null when the operation changed nothing.
 */
import { expect, test } from "vitest"
import { editTestTree } from "../../../harness/editTestTree.ts"
import type { BlockSpec } from "../blocks/block.ts"
import { textToContent } from "../content/contentText.ts"
import { tabCalloutCodeOps } from "./tabCalloutCodeEdits.ts"
import type { OpContext, TreeOpOf } from "./treeOp.ts"

type Op = TreeOpOf<keyof typeof tabCalloutCodeOps>

/**
 * Operations come in as plain objects and are cast here, so the compiler doesn't check their
 * fields.
 */
const run = (specs: readonly BlockSpec[], op: object, context?: Partial<OpContext>) =>
  editTestTree(tabCalloutCodeOps, specs, op as Op, context)

const tab = (id: string): BlockSpec => ({ id, kind: "tab", content: textToContent(id) })
const tabs = (...ids: string[]): BlockSpec[] => [
  { id: "tabs", kind: "tabs", content: [], collapsed: true, children: ids.map(tab) },
]

test("a new tab gets a clean name, a place behind another and a block to write in", () => {
  const op = { type: "addTab", tabsId: "tabs", name: "  two   words ", after: "a" }
  const children = run(tabs("a", "b"), op).blocks?.[0]?.children
  expect(children?.map(({ content }) => content)).toEqual(
    ["a", "two words", "b"].map(textToContent),
  )
  expect(children?.[1]).toMatchObject({ kind: "tab", children: [{ content: [] }] })
  // A name of nothing but white space is refused, and no tab is added.
  expect(run(tabs("a"), { ...op, name: " \n " }).blocks).toBeNull()
})

test.each<[object, string[] | undefined]>([
  [{ type: "moveTab", id: "a", delta: 1 }, ["b", "a", "c"]],
  [{ type: "moveTab", id: "c", delta: 1 }, undefined],
  [{ type: "moveTabTo", id: "a", to: 9 }, ["b", "c", "a"]],
  [{ type: "moveTabTo", id: "b", to: 1 }, undefined],
  [{ type: "removeTab", id: "b" }, ["a", "c"]],
  [{ type: "removeTab", id: "tabs" }, undefined],
])("%j", (op, order) => {
  const { blocks } = run(tabs("a", "b", "c"), op)
  // Undefined in the table stands for no change, as null `blocks` end the chain early. The last
  // tab can't go further, a target of 9 is cut to the last place, b is already at 1, and "tabs" is
  // the container, not a tab.
  expect(blocks?.[0]?.children?.map(({ id }) => id)).toEqual(order)
})

test("the last tab stays", () => {
  expect(run(tabs("a"), { type: "removeTab", id: "a" })).toMatchObject({
    blocks: null,
    hint: false,
  })
})

test("settings with their usual value leave nothing behind", () => {
  const callout = (props?: object) => [
    { id: "x", kind: "callout", content: [], props } as BlockSpec,
  ]
  const props = (specs: BlockSpec[], op: object) => {
    const { blocks } = run(specs, { id: "x", ...op })
    // Keeps two outcomes apart: null means that nothing changed, "none" that the block changed and
    // has no props left.
    return blocks && (blocks[0]!.props ?? "none")
  }
  expect(props(callout(), { type: "setCallout", callout: "tip" })).toEqual({ callout: "tip" })
  expect(props(callout({ callout: "tip" }), { type: "setCallout", callout: "note" })).toBe("none")
  // "toString" exists on every plain object, so a careless lookup among the callout names would
  // accept it.
  expect(props(callout(), { type: "setCallout", callout: "toString" })).toBeNull()
  expect(props(callout({ icon: "🌱" }), { type: "setCalloutIcon", icon: " " })).toBe("none")
  // The icon is trimmed before it is compared, so this one equals the present icon.
  expect(props(callout({ icon: "🌱" }), { type: "setCalloutIcon", icon: "🌱 " })).toBeNull()
})

test("leaving a code block drops its blank last line and goes on below, or inside when zoomed", () => {
  // The lines are "x", an empty one and " \t". Just the last goes, with the line break before it,
  // which leaves "x\n".
  const code: BlockSpec[] = [{ id: "c", kind: "code", content: textToContent("x\n\n \t") }]
  const below = run(code, { type: "exitCode", id: "c" })
  expect(below.blocks).toMatchObject([{ id: "c", content: textToContent("x\n") }, { content: [] }])
  expect(below.hint).toEqual({ id: below.blocks![1]!.id, at: "start" })
  // A block below the zoomed one would be out of view, so the new line becomes its child.
  const inside = run(code, { type: "exitCode", id: "c" }, { scope: "c" })
  expect(inside.blocks).toMatchObject([{ id: "c", children: [{ content: [] }] }])
})
