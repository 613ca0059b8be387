// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { documentOrder } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setPane, setSelection, setTree } from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { fakeClipboard } from "../../../harness/fakeClipboard.ts"
import { selectedBlocks } from "./selectedBlocks.ts"
import { copySelected, cutSelected, pasteAfterSelected } from "./selectionClipboard.ts"

/**
 * The text of each block equals its id. A pasted copy with a new id can therefore still be
 * recognised by its text.
 */
const line = (id: string, ...children: string[]) => ({
  id,
  content: textToContent(id),
  children: children.map(child => ({ id: child, content: textToContent(child) })),
})

const idsIn = (note: string) => documentOrder(outlineStore.getState().trees.get(note)!)

/**
 * Reads only the first piece of each block's content, which is enough for the one-word texts made
 * by line.
 */
const textsIn = (note: string) => {
  const { blocks } = outlineStore.getState().trees.get(note)!
  return idsIn(note).map(id => blocks.get(id)!.content.map(node => "text" in node && node.text)[0])
}

/**
 * The result holds the tree as it is now, so each step of a test has to select again after a
 * change instead of using an earlier result.
 */
const select = (pane: string, anchor: string, head = anchor) => {
  setSelection({ anchor, head }, pane)
  return selectedBlocks()!
}

beforeEach(() => {
  // selectedBlocks gives null for a pane that isn't drawn, so both panes need an element before
  // anything can be selected in them.
  document.body.innerHTML =
    '<div data-outline data-pane="main"></div><div data-outline data-pane="panel:1"></div>'
  // Has to come before the trees and panes are set, since it puts the store back to its initial
  // values.
  outlineStore.setState(initialOutlineState)
  setTree("from", treeFromSpecs([line("a", "a1"), line("b"), line("c")], 0))
  setTree("to", treeFromSpecs([line("x", "x1"), line("y")], 0))
  setPane("main", { objectId: "from", scope: null })
  setPane("panel:1", { objectId: "to", scope: null })
})

test("blocks that were cut move to another note once, and are copied after that", () => {
  const clipboard = fakeClipboard()
  cutSelected(select("main", "a", "b"), clipboard)
  expect(idsIn("from")).toEqual(["c"])

  // x1 lies inside x, so x is the last top-level block selected. The blocks land behind its whole
  // subtree and before y, not among its children.
  pasteAfterSelected(select("panel:1", "x", "x1"), clipboard)
  expect(idsIn("to")).toEqual(["x", "x1", "a", "a1", "b", "y"])
  expect(selectedBlocks()!.ids).toEqual(["a", "a1", "b"])

  // The ids a, a1 and b are now in use in this note, so a second paste has to give new ones: 3
  // blocks of its own and twice 3 pasted make 9 different ids.
  pasteAfterSelected(select("panel:1", "y"), clipboard)
  expect(textsIn("to")).toEqual(["x", "x1", "a", "a1", "b", "y", "a", "a1", "b"])
  expect(new Set(idsIn("to")).size).toBe(9)
})

// After the undo the old ids are back in the first note. Pasting must neither take the blocks from
// there nor use their ids a second time.
test("blocks whose cut was undone stay where they are when they are pasted", () => {
  const clipboard = fakeClipboard()
  cutSelected(select("main", "a"), clipboard)
  undo()
  pasteAfterSelected(select("panel:1", "y"), clipboard)
  expect(idsIn("from")).toEqual(["a", "a1", "b", "c"])
  expect(textsIn("to")).toEqual(["x", "x1", "y", "a", "a1"])
  expect(idsIn("to")).not.toContain("a1")
})

// The specs of a already contain a1. If both were written as blocks of their own, a1 would be
// pasted twice.
test("a parent selected with its child is copied once", () => {
  const clipboard = fakeClipboard()
  copySelected(select("main", "a", "a1"), clipboard)
  pasteAfterSelected(select("main", "c"), clipboard)
  expect(textsIn("from")).toEqual(["a", "a1", "b", "c", "a", "a1"])
})
