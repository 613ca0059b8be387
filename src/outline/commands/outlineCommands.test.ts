// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { documentOrder } from "#model/blocks/treeReading.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { initialOutlineState, resolvePane } from "#model/store/outlineState.ts"
import {
  outlineStore,
  setObjects,
  setPane,
  setSelection,
  setTree,
} from "#model/store/outlineStore.ts"
import { activeTabStore } from "../state/activeTabs.ts"
import type { OutlineCommand } from "../state/outlineCommandsPort.ts"
import { isPartCollapsed, partDrawerKey, partDrawerState } from "../state/partDrawers.ts"
import { revealBlockInPane } from "./revealBlock.ts"
import { runOutlineCommand } from "./runOutlineCommand.ts"

const line = (
  id: string,
  children: BlockSpec[] = [],
  more: Partial<BlockSpec> = {},
): BlockSpec => ({
  id,
  content: [],
  children,
  ...more,
})

/**
 * Replaces the whole tree of the note, so a test can call it again to start from other blocks than
 * those of beforeEach.
 */
const show = (...specs: BlockSpec[]): void => setTree("note", treeFromSpecs(specs, 0))

// The store outlives a single test, so it is reset first. The tests then share a note whose blocks
// read abcdef from top to bottom: a holds b and d, b holds c, and e holds f.
beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  setObjects([newObjectRecord("A note", classIds.concept, {}, "note")])
  setPane("main", { objectId: "note", scope: null })
  show(line("a", [line("b", [line("c")]), line("d")]), line("e", [line("f")]))
})

/**
 * Resolved anew on each call, so that a check made after a command reads the tree as it is then.
 */
const treeNow = () => resolvePane(outlineStore.getState(), "main")!.tree

/**
 * Sorted, so that the result does not depend on the order of the map: with a, b and e closed it is
 * "abe".
 */
const folded = (): string => {
  const { blocks } = treeNow()
  return [...blocks.keys()]
    .filter(id => blocks.get(id)!.collapsed)
    .sort()
    .join("")
}

const run = (...commands: OutlineCommand[]) => {
  for (const command of commands) runOutlineCommand(command, "main")
}

// Only a, b and e have children. The first collapse closes b, the deepest of them, and the second
// closes a and e; expand then opens those two again. foldAll closes all three when none is closed,
// but after one collapse b is closed, so it opens everything.
test.each<[string, readonly OutlineCommand[], string]>([
  ["the deepest level", ["collapse"], "b"],
  ["then the next one", ["collapse", "collapse"], "abe"],
  ["and back from the top", ["collapse", "collapse", "expand"], "b"],
  ["all of it", ["foldAll"], "abe"],
  ["all of it open when anything is closed", ["collapse", "foldAll"], ""],
])("folding without a selection: %s", (_, commands, expected) => {
  run(...commands)
  expect(folded()).toBe(expected)
})

test("a selection that is folded away moves up to what can be seen", () => {
  setSelection({ anchor: "d", head: "c" }, "main")
  // This closes a, b and e. Both d and c then lie hidden below a, so both ends of the selection
  // move to a.
  run("foldAll")
  expect(outlineStore.getState().selection).toMatchObject({ anchor: "a", head: "a" })
})

test("blocks of several levels stay, and neighbours move", () => {
  setSelection({ anchor: "c", head: "d" }, "main")
  run("moveDown")
  // c is a child of b while d is a sibling of b, so the two are no run of siblings and the order
  // stays.
  expect(documentOrder(treeNow()).join("")).toBe("abcdef")
  setSelection({ anchor: "e", head: "e" }, "main")
  run("moveUp")
  // e takes its child f along and passes a with its whole branch.
  expect(documentOrder(treeNow()).join("")).toBe("efabcd")
})

test("nothing is done in a note that lies in the trash, or in no pane", () => {
  // No pane has this key, so there is no place to run the command on.
  expect(runOutlineCommand("selectAll", "panel:x")).toBe(false)
  // The same note with a deletion time: its pane and tree are still there, so it is the record
  // that stops foldAll before any block is closed.
  setObjects([{ ...newObjectRecord("A note", classIds.concept, {}, "note"), deletedAt: 1 }])
  expect(runOutlineCommand("foldAll", "main")).toBe(false)
  expect(folded()).toBe("")
})

test("a block is found in a closed branch, in a tab behind another one", async () => {
  const hidden = line("branch", [line("x")], { collapsed: true })
  const tabs = ["one", "two"].map(id => line(id, id === "two" ? [hidden] : [], { kind: "tab" }))
  show(line("tabs", tabs, { kind: "tabs", collapsed: true }))
  // Nothing is rendered here, so the pane of the tabs is registered by hand. Its key must equal
  // the one that revealBlockInPane builds from "main" and the block "tabs".
  setPane("tabs:main:tabs", { objectId: "note", scope: "two" })
  revealBlockInPane("x")
  expect(activeTabStore.getState().active.get("tabs")).toBe("two")
  // The closed branch around x was opened, while the block with the tabs keeps its collapsed flag.
  expect(folded()).toBe("tabs")
  // The selection is set in the next animation frame, because it belongs to another pane than
  // "main".
  await vi.waitFor(() =>
    expect(outlineStore.getState().selection).toMatchObject({ pane: "tabs:main:tabs", head: "x" }),
  )
})

test("a block of another part brings the note back and opens the drawer", async () => {
  setTree("note#reference", treeFromSpecs([line("r")], 0))
  setPane("main", { objectId: "note", scope: "b" })
  const key = partDrawerKey("main", "note", "reference")
  // The drawer starts closed, so the check below proves that revealing the block opened it.
  partDrawerState.setState({ refCollapsed: new Set([key]) })
  revealBlockInPane("r")
  expect(outlineStore.getState().panes.get("main")?.scope).toBe(null)
  expect(isPartCollapsed(partDrawerState.getState(), false, key, "reference")).toBe(false)
  // Stands for the drawer being drawn. It comes after the call, so the block is selected by one of
  // the retries in later frames.
  setPane("part:reference:main", { objectId: "note", scope: null, part: "reference" })
  await vi.waitFor(() => expect(outlineStore.getState().selection?.head).toBe("r"))
})
