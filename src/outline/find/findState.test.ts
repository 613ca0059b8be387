// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest"
import { createRouter } from "#core/navigation/routes/createRouter.ts"
import { setRouter } from "#core/navigation/routes/router.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  outlineStore,
  setEditing,
  setObjects,
  setTree,
  showInMain,
} from "#model/store/outlineStore.ts"
import { findStore, openFindBar } from "./findState.ts"

/**
 * The state as the store was created, read before any test runs. Spreading it back before each
 * test returns focusSeq to 0, so the counts expected below don't depend on the order of the tests.
 */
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
  // The query and index differ from the store's defaults, 4 instead of 0 for instance, so a test
  // can tell a kept value from a reset one.
  findStore.setState({ ...fresh, query: "before", activeIndex: 4 })
})

const select = (text: string) => {
  document.body.innerHTML = `<div data-scroll><div data-outline>${text}</div></div>`
  getSelection()!.selectAllChildren(document.querySelector("[data-outline]")!)
}

// Two openings raise focusSeq from 0 to 2. The 120 characters count as no selection, so the second
// opening falls back to the query already there.
test("a few selected words are looked for, a long passage isn't", () => {
  select("word")
  expect(openFindBar("main")).toBe(true)
  expect(findStore.getState()).toMatchObject({ open: true, query: "word", activeIndex: 0 })
  select("x".repeat(120))
  openFindBar("main")
  expect(findStore.getState()).toMatchObject({ query: "word", focusSeq: 2 })
})

test("asked again for replacing, the second field has the focus; editing ends and is remembered", () => {
  // Removes text selected by an earlier test. A selection would become the query and keep the
  // focus on the first field.
  document.body.innerHTML = ""
  setEditing({ id: "line", caret: "end" })
  openFindBar("main", true)
  const { editing } = outlineStore.getState()
  expect([editing, findStore.getState().focusTarget]).toEqual([null, "find"])
  // The bar is now open on the same side, nothing is selected and the query is "before", which
  // together move the focus to "replace". The place kept by the first opening survives, because
  // nobody is writing any more and spreading null changes no field.
  openFindBar("main", true)
  expect(findStore.getState()).toMatchObject({
    replaceOpen: true,
    focusTarget: "replace",
  })
  expect(findStore.getState().restoreFocusPlace?.editing.id).toBe("line")
})

test("a side without a note has nothing to search", () => {
  expect(openFindBar("panel")).toBe(false)
  expect(findStore.getState().open).toBe(false)
})
