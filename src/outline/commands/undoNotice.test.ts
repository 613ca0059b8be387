// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { ancestorsOf, documentOrder } from "#model/blocks/treeReading.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { initialOutlineState, resolvePane } from "#model/store/outlineState.ts"
import { dispatch, dropHistory, outlineStore, setPane, setTree } from "#model/store/outlineStore.ts"
import { undo } from "#model/store/undo.ts"
import { setToaster, type Toast } from "#shared/lib/toasts.ts"
import { deleteByLetter, deleteTableAxis, deleteWithNotice } from "./undoNotice.ts"

/**
 * Messages on show, keyed by id. Showing adds one and dismissing removes it, so the size tells how
 * many a user would still see.
 */
const toasts = new Map<string, Toast>()

/**
 * The id doubles as the text, because deleting only blocks that say nothing brings no message to
 * press.
 */
const line = (id: string, ...children: BlockSpec[]): BlockSpec => ({
  id,
  content: textToContent(id),
  children,
})

const heading: BlockSpec = { ...line("d"), kind: "h2" }

beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  setPane("main", { objectId: "note", scope: null })
  setTree("note", treeFromSpecs([line("a", line("b", line("c")), heading), line("e")], 0))
  toasts.clear()
  setToaster({ show: toast => toasts.set(toast.id, toast), dismiss: id => toasts.delete(id) })
})
afterEach(() => setToaster(null))

/**
 * Draws ids in document order with one dash per ancestor, so c under b under a becomes "--c". Text
 * is left out, so an edit of e doesn't alter the drawing.
 */
const drawn = (): string => {
  const { tree } = resolvePane(outlineStore.getState(), "main")!
  return documentOrder(tree)
    .map(id => "-".repeat(ancestorsOf(tree, id).length) + id)
    .join(" ")
}
const pressUndo = () => [...toasts.values()].findLast(({ action }) => action)!.action!.run()
const edit = () => dispatch({ type: "setContent", id: "e", content: textToContent("written") })

const all = "a -b --c -d e"

// After an edit, each case is inserted differently. Only d is left beside b, so b goes in after d
// and then moves before it. With both gone, b goes under a first and d follows b. Deleting a
// brings b and c back within its branch.
test.each([
  [["b"], "a -d e", all],
  [["d", "b"], "a e", all],
  [["a"], "e", all],
  [["d"], "a -b --c e", all],
])("%j that was deleted comes back, also after a further edit", (ids, without, after) => {
  // Unedited, the deletion is still the newest step and is simply undone. After the edit it isn't,
  // so the blocks are inserted again. The first round restores the tree for the second.
  for (const isEdited of [false, true]) {
    deleteWithNotice({ type: "delete", ids }, "main")
    expect(drawn()).toBe(without)
    if (isEdited) edit()
    pressUndo()
    expect(drawn()).toBe(after)
  }
  // Undoing the newest step instead would have reverted this text, which the drawing can't show.
  const { blocks } = resolvePane(outlineStore.getState(), "main")!.tree
  expect(blocks.get("e")!.content).toEqual(textToContent("written"))
})

test("it comes back, too, when another device has changed the note since", () => {
  deleteWithNotice({ type: "delete", ids: ["b"] }, "main")
  dropHistory(["note"])
  pressUndo()
  expect(drawn()).toBe(all)
})

test.each([
  ["alone", false],
  ["and begins a word", true],
])("a letter that deletes lines %s says so only once that is clear", (_, isWord) => {
  // Must come before the deletion, which sets the timer for the message.
  vi.useFakeTimers()
  const pane = resolvePane(outlineStore.getState(), "main")!
  deleteByLetter({ pane, ids: ["b"], anchor: "b", head: "b" })
  expect([drawn(), toasts.size]).toEqual(["a -d e", 0])
  // Takes the deletion off the undo stack before the timer fires, so the message finds its step
  // gone and stays away.
  if (isWord) undo()
  vi.runAllTimers()
  vi.useRealTimers()
  expect(toasts.size).toBe(isWord ? 0 : 1)
  if (!isWord) pressUndo()
  expect(drawn()).toBe(all)
})

test("the only line of a tab comes back into its tab", () => {
  const tab = { ...line("tab", line("inside")), kind: "tab" } as const
  const tabs = { id: "tabs", kind: "tabs", content: [], children: [tab] } as const
  setTree("note", treeFromSpecs([tabs, line("e")], 0))
  // No sibling remains to go beside, so after the edit the line is put under its former parent.
  deleteWithNotice({ type: "delete", ids: ["inside"] }, "main")
  edit()
  pressUndo()
  expect(drawn()).toBe("tabs -tab --inside e")
})

test.each([
  ["row", "b|b2", "a|a2|new|b2"],
  ["column", "a2|b2", "a|new|b|b2"],
] as const)("a %s of a table comes back, also after a further edit", (axis, left, edited) => {
  const cells = [["a", "a2"].map(textToContent), ["b", "b2"].map(textToContent)]
  setTree("note", treeFromSpecs([{ id: "t", kind: "table", content: [], props: { cells } }], 0))
  const texts = () => {
    const { blocks } = resolvePane(outlineStore.getState(), "main")!.tree
    return tableCellsOf(blocks.get("t"))!.flat().map(contentPlainText).join("|")
  }
  const deleteFirst = () => {
    deleteTableAxis({ type: "tableAxis", id: "t", axis, index: 0, remove: true }, "main")
    expect(texts()).toBe(left)
  }
  deleteFirst()
  pressUndo()
  expect(texts()).toBe("a|a2|b|b2")
  deleteFirst()
  // This cell holds b once the row is gone, or a2 once the column is. What returns goes in at
  // index 0 and pushes "new" down or to the right.
  dispatch({ type: "setTableCell", id: "t", row: 0, column: 0, content: textToContent("new") })
  pressUndo()
  expect(texts()).toBe(edited)
})

test("the notice goes when the step was undone, and empty lines have none", () => {
  deleteWithNotice({ type: "delete", ids: ["b"] }, "main")
  expect(toasts.size).toBe(1)
  undo()
  expect(toasts.size).toBe(0)
  // Emptied first, since a deleted block without content is not worth a message.
  dispatch({ type: "setContent", id: "e", content: [] })
  deleteWithNotice({ type: "delete", ids: ["e"] }, "main")
  expect(toasts.size).toBe(0)
})
