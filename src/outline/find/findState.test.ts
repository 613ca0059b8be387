// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { getFindHost } from "#core/navigation/notes/findHost.ts"
import { createRouter } from "#core/navigation/routes/createRouter.ts"
import { setRouter } from "#core/navigation/routes/router.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { setCaretReader } from "#model/store/outlineHooks.ts"
import {
  outlineStore,
  setEditing,
  setObjects,
  setTree,
  showInMain,
} from "#model/store/outlineStore.ts"
import { currentIndex, findInNote } from "./findInNote.ts"
import { findStore, openFindBar } from "./findState.ts"

const fresh = findStore.getState()

beforeEach(() => {
  window.location.hash = "#/o/note"
  setRouter(createRouter({ $: {} }))
  setObjects([
    {
      id: "note",
      title: "Note",
      objectClassId: classIds.page,
      properties: {},
      createdAt: 0,
      lastUpdated: 0,
    },
  ])
  setTree("note", treeFromSpecs([{ id: "line", content: [] }], 0))
  showInMain("note")
  findStore.setState({ ...fresh, query: "before", activeIndex: 4 })
})

const select = (text: string) => {
  document.body.innerHTML = `<div data-scroll><div data-outline>${text}</div></div>`
  getSelection()!.selectAllChildren(document.querySelector("[data-outline]")!)
}

test("a few selected words are looked for, a long passage isn't", () => {
  select("word")
  expect(openFindBar("main")).toBe(true)
  expect(findStore.getState()).toMatchObject({ open: true, query: "word", activeIndex: null })
  select("x".repeat(120))
  openFindBar("main")
  expect(findStore.getState()).toMatchObject({ query: "word", focusSeq: 2 })
})

test("asked again for replacing, the second field has the focus; editing ends and is remembered", () => {
  document.body.innerHTML = ""
  setEditing({ id: "line", caret: "end" })
  openFindBar("main", true)
  const { editing } = outlineStore.getState()
  expect([editing, findStore.getState().focusTarget]).toEqual([null, "find"])
  openFindBar("main", true)
  expect(findStore.getState()).toMatchObject({
    replaceOpen: true,
    focusTarget: "replace",
  })
  expect(findStore.getState().restoreFocusPlace?.take().id).toBe("line")
})

test("the search begins at the caret, and goes round from the last match", () => {
  document.body.innerHTML = ""
  const line = (id: string, text: string) => ({ id, content: [{ type: "text", text } as const] })
  const cells = [["word", "word"].map(text => [{ type: "text", text } as const])]
  const table = { id: "c", kind: "table" as const, content: [], props: { cells } }
  const specs = [line("a", "word"), line("b", "word and word"), table, line("d", "end")]
  setTree("note", treeFromSpecs(specs, 0))
  const matchFrom = (id: string, caret: number, cell?: readonly [number, number]) => {
    setCaretReader(() => ({ id, offset: caret }))
    setEditing({ id, caret, ...(cell && { cell }) })
    openFindBar("main")
    findStore.setState({ query: "word" })
    return currentIndex(findInNote(getFindHost("main")!))
  }
  expect(matchFrom("a", 0)).toBe(0)
  expect(matchFrom("b", 0)).toBe(1)
  expect(matchFrom("b", 4)).toBe(2)
  expect(matchFrom("c", 0, [0, 1])).toBe(4)
  expect(matchFrom("d", 0)).toBe(0)
  setCaretReader(() => null)
})

test("a side without a note has nothing to search", () => {
  expect(openFindBar("panel")).toBe(false)
  expect(findStore.getState().open).toBe(false)
})
