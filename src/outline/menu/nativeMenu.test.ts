/*
 * Runs the native block menu against the real outline store, without a shell. Each test starts
 * from a small note in the pane "main", asks for the menu's groups or sends an action string, and
 * then looks at the groups or the tree.
 */
import { beforeEach, expect, test, vi } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setPane, setTree } from "#model/store/outlineStore.ts"

// Hoisted above the imports, so the global exists before any module that expects it is evaluated.
vi.hoisted(() => vi.stubGlobal("ResizeObserver", class {}))
const { nativeBlockMenuGroups, runNativeBlockMenuAction } = await import("./nativeMenu.ts")

const spec = (id: string, children: BlockSpec[] = []): BlockSpec => ({
  id,
  content: textToContent(id),
  children,
})

beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  setTree("note", treeFromSpecs([spec("a", [spec("b")]), spec("c")], 0))
  setPane("main", { objectId: "note", scope: null })
})

test("a shell is offered what fits the block, without empty groups", () => {
  // Reduces each entry to one string. An entry with a submenu has no action itself, so its second
  // choice stands for it.
  const actions = (id: string) =>
    nativeBlockMenuGroups("main", id)?.map(({ children }) =>
      children?.map(({ action, children: choices }) => action ?? choices?.[1]?.action),
    )
  // "a" has a child and can be folded; "c" has none, so that whole group is dropped.
  expect(actions("a")).toEqual([["zoom", "copyLink", "copyRef"], ["kind:h2"], ["fold"], ["delete"]])
  expect(actions("c")).toEqual([["zoom", "copyLink", "copyRef"], ["kind:h2"], ["delete"]])
  expect(actions("gone")).toBeUndefined()
})

test("a choice comes back with its value", () => {
  const kindOfA = () => outlineStore.getState().trees.get("note")?.blocks.get("a")?.kind
  runNativeBlockMenuAction("main", "a", "kind:quote")
  expect(kindOfA()).toBe("quote")
  runNativeBlockMenuAction("main", "a", "kind:")
  expect(kindOfA()).toBeUndefined()
  runNativeBlockMenuAction("main", "gone", "delete")
  // In turn: an unknown entry, an unknown choice, an entry hidden for this note, and a name that
  // every object inherits.
  for (const action of ["unheardOf", "kind:unheardOf", "part:notes", "constructor"]) {
    runNativeBlockMenuAction("main", "a", action)
  }
  expect(kindOfA()).toBeUndefined()
  expect(outlineStore.getState().trees.get("note")?.blocks.size).toBe(3)
})

test("a line that shows a task has no block style to choose", () => {
  const task = { id: "task", kind: "task", content: [{ type: "wikiLink", attrs: { id: "t" } }] }
  setTree("note", treeFromSpecs([task as BlockSpec, spec("c")], 0))
  const isStyleDisabled = (id: string) => {
    const entries = nativeBlockMenuGroups("main", id)?.flatMap(({ children }) => children ?? [])
    return entries?.find(({ children }) => children)?.disabled
  }
  expect([isStyleDisabled("task"), isStyleDisabled("c")]).toEqual([true, false])
})
