/*
 * Drives the one shared store through its exported actions and checks what `getState()` holds
 * afterwards. Before each test the state is reset, and the main pane shows a note with the lines
 * a, b with its child c, and d. The caret reader and the toaster live outside that state, so a
 * test that sets one puts it back itself.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { setToaster } from "#shared/lib/toasts.ts"
import type { BlockSpec } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { translate } from "../i18n/translate.ts"
import { limits } from "../limits.ts"
import { classIds } from "../objects/builtinClasses.ts"
import type { ObjectRecord } from "../objects/objectRecord.ts"
import { newObjectRecord } from "./newObject.ts"
import { captureCaret, setCaretReader } from "./outlineHooks.ts"
import { basePaneKey, initialOutlineState, partPaneKey, resolveRedirect } from "./outlineState.ts"
import {
  dispatch,
  exposeStoreForDebug,
  outlineStore,
  setEditing,
  setObjects,
  setPane,
  setRefCounts,
  setSelection,
  setTree,
  showInMain,
} from "./outlineStore.ts"

const { getState, setState, subscribe } = outlineStore

const line = (id: string, ...children: BlockSpec[]): BlockSpec => ({
  id,
  content: [],
  ...(children.length && { children }),
})

beforeEach(() => {
  setState(initialOutlineState)
  setTree("note", treeFromSpecs([line("a"), line("b", line("c")), line("d")], 0))
  showInMain("note")
})

test("pane keys of parts lead back to their base", () => {
  expect(partPaneKey("panel:1", "agency")).toBe("part:agency:panel:1")
  const keys = ["main", "panel:1", "part:agency:panel:1", "part:x"]
  expect(keys.map(basePaneKey)).toEqual(["main", "panel:1", "panel:1", "part:x"])
})

test("a line that would get longer than a row stays as it was, and the user is told", () => {
  const toasts: string[] = []
  setToaster({ show: ({ text }) => toasts.push(text), dismiss: () => {} })
  // The character takes three bytes in UTF-8, so each half is about half of `limits.value` in
  // bytes, but only a sixth in characters.
  const half = [{ type: "text", text: "字".repeat(limits.value / 6) }] as const
  const lines = ["a", "b"].map(id => ({ id, content: half }))
  setTree("note", treeFromSpecs(lines, 0))
  const { trees } = getState()
  dispatch({ type: "mergeIntoPrevious", id: "b" })
  const pasted = { content: [...half, ...half] }
  dispatch({ type: "paste", id: "a", before: half, after: [], blocks: [line("c"), pasted] })
  // The same map shows that `dispatch` returned before it wrote anything.
  expect(getState().trees).toBe(trees)
  expect(toasts).toEqual([translate("errors.textTooLong"), translate("errors.textTooLong")])
  setToaster(null)
})

test("views may register the same pane over and over", () => {
  setEditing({ id: "a", caret: 0 })
  const changed = vi.fn()
  const stop = subscribe(changed)
  // An absent part counts as `notes`, so this equals what `showInMain` registered. Like the two
  // calls after it, it must end in an empty change, which wakes no subscriber.
  setPane("main", { objectId: "note", scope: null, part: "notes" })
  showInMain("note")
  setPane("panel:1", null)
  expect(changed).not.toHaveBeenCalled()
  stop()
  setPane("main", { objectId: "note", scope: "b" })
  expect(getState().editing).toBeNull()
})

test("whoever writes goes on through every zoom that shows the line", () => {
  // The reader says 3 while the state says 0, so a 3 in the results shows that zooming asked for
  // the present offset.
  setCaretReader(() => ({ id: "c", offset: 3 }))
  setEditing({ id: "c", caret: 0 })
  for (const scope of ["b", null, "c", "b"]) {
    setPane("main", { objectId: "note", scope })
    expect(getState().editing).toEqual({ pane: "main", id: "c", caret: 3 })
  }
  // With b collapsed, the whole note hides c, and the caret climbs to b. An offset in c means
  // nothing there, hence `end`. Zoomed to d, no ancestor is in sight and the caret goes.
  dispatch({ type: "toggleCollapse", id: "b" })
  setPane("main", { objectId: "note", scope: null })
  expect(getState().editing).toEqual({ pane: "main", id: "b", caret: "end" })
  setPane("main", { objectId: "note", scope: "d" })
  expect(getState().editing).toBeNull()
  const tabs = {
    ...line("tabs", { ...line("tab", line("e")), kind: "tab" }),
    kind: "tabs",
  } as const
  setTree("note", treeFromSpecs([tabs], 0))
  setTree("note#agency", treeFromSpecs([line("f")], 0))
  // Zooming out hands the caret to another pane: e is inside a tab, and f belongs to `agency`
  // while the whole note resolves to `notes`.
  for (const [part, id, pane] of [
    ["notes", "e", "tabs:main:tabs"],
    ["agency", "f", "part:agency:main"],
  ] as const) {
    setPane("main", { objectId: "note", scope: id, part })
    setEditing({ pane: "main", id, caret: 0 })
    setPane("main", { objectId: "note", scope: null })
    expect(getState().editing).toMatchObject({ pane, id })
  }
  setCaretReader(() => null)
})

test("another object in the main pane ends the zoom and the caret in all parts of the page", () => {
  setPane("main", { objectId: "note", scope: "b" })
  // The caret is cleared because the base of this pane is `main`. The one in `panel:1` below has
  // another base and survives the switch.
  setEditing({ pane: "part:agency:main", id: "x", caret: 0 })
  showInMain("other")
  expect(getState().panes.get("main")).toEqual({ objectId: "other", scope: null })
  expect(getState().editing).toBeNull()
  setEditing({ pane: "panel:1", id: "a", caret: 0 })
  showInMain("note")
  expect(getState().editing?.id).toBe("a")
})

test("caret and selection exclude each other, and each is cleared alone", () => {
  setEditing({ id: "a", caret: "end" })
  // The ends are given bottom up, yet the list comes in outline order, with c as the child of b.
  setSelection({ anchor: "d", head: "b" })
  expect(getState()).toMatchObject({ editing: null, selectedList: ["b", "c", "d"] })
  setEditing(null)
  expect([...getState().selected]).toEqual(["b", "c", "d"])
  setEditing({ id: "a", caret: "end" })
  expect(getState()).toMatchObject({ selection: null, selectedList: [], editing: { pane: "main" } })
  setSelection(null)
  expect(getState().editing?.id).toBe("a")
})

test("the selection follows the outline, and screens are left alone when it stays the same", () => {
  setSelection({ anchor: "b", head: "c" })
  const { selected, selectedList } = getState()
  dispatch({ type: "setContent", id: "a", content: [{ type: "text", text: "1" }] })
  // Swapped ends make a new selection that still covers b and c, so the set and the list must stay
  // the same values.
  setSelection({ anchor: "c", head: "b" })
  expect(getState().selected).toBe(selected)
  expect(getState().selectedList).toBe(selectedList)
  // As first child of b, d comes to lie between the ends and is selected too. Collapsing b then
  // hides the end c, which empties the selection.
  dispatch({ type: "moveBlocks", ids: ["d"], targetId: "b", place: "child" })
  expect(getState().selectedList).toEqual(["b", "d", "c"])
  dispatch({ type: "toggleCollapse", id: "b" })
  expect(getState()).toMatchObject({ selection: null, selectedList: [], selected: new Set() })
})

test("what a step remembers of a caret is the offset in its own block only", () => {
  setCaretReader(() => ({ id: "a", offset: 3 }))
  setEditing({ id: "a", caret: "start" })
  expect(captureCaret(getState())).toEqual({ editing: { pane: "main", id: "a", caret: 3 } })
  // The reader still speaks of a, so its 3 must not be used for b. The point on the screen becomes
  // `end`, and the cell is kept.
  setEditing({ id: "b", caret: { x: 1, y: 2 }, cell: [0, 1] })
  expect(captureCaret(getState())?.editing).toMatchObject({ caret: "end", cell: [0, 1] })
  setCaretReader(() => null)
})

test("reference counts of an object replace its old ones and no others", () => {
  setRefCounts("elsewhere", new Map([["x", 1]]))
  setRefCounts("note", new Map([["a", 2]]))
  // The count of a goes although the new map doesn't mention it, since a is a block of the note.
  // No loaded part of the note has x, so that count stays.
  setRefCounts("note", new Map([["b", 3]]))
  expect(Object.fromEntries(getState().refCounts)).toEqual({ x: 1, b: 3 })
})

test("a new object needs a title that no note has as its alias; a tag may share it", () => {
  const note: ObjectRecord = {
    ...newObjectRecord("Note", classIds.page, { aliases: ["My alias"] }),
  }
  setObjects([note])
  expect(() => newObjectRecord("  ", classIds.page)).toThrow("errors.emptyTitle")
  // Neither case nor repeated spaces make a title different.
  expect(() => newObjectRecord("my  ALIAS", classIds.concept)).toThrow("errors.ambiguousAlias")
  expect(newObjectRecord(" My alias ", classIds.tag).title).toBe("My alias")
  setObjects([{ ...note, deletedAt: 1 }])
  expect(newObjectRecord("My alias", classIds.page).objectClassId).toBe(classIds.page)
})

test("redirects are followed to their end, and a circle is left where it closes", () => {
  const redirects = new Map(Object.entries({ a: "b", b: "c", x: "y", y: "x" }))
  // From x the way leads to y and back to x, where following has to stop.
  expect(["a", "c", "x"].map(id => resolveRedirect(id, redirects))).toEqual(["c", "c", "x"])
})

test("the store is reachable from outside only when the address asks for it", () => {
  // `exposeStoreForDebug` never takes the property away again, so the address without `debug` must
  // come first.
  for (const search of ["?blank", "?blank&debug"]) {
    vi.stubGlobal("location", { search })
    exposeStoreForDebug()
    expect("__outline" in globalThis).toBe(search.endsWith("debug"))
  }
  vi.unstubAllGlobals()
  Reflect.deleteProperty(globalThis, "__outline")
})
