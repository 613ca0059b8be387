// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { dispatch, setPane, setTree, upsertObject } from "#model/store/outlineStore.ts"
import { addDataStep } from "#model/store/undo.ts"
import { setToaster } from "#shared/lib/toasts.ts"
import { undoRedoKey } from "./undoRedoKey.ts"

// The toaster and the fake clock are module-wide, so both are put back here; else a test would go
// on writing into the list of the one before, or wait on timers that never run.
afterEach(() => {
  setToaster(null)
  vi.useRealTimers()
})

const press = (shiftKey = false) =>
  undoRedoKey(new KeyboardEvent("keydown", { key: "z", code: "KeyZ", ctrlKey: true, shiftKey }))!()

/**
 * Stands in for the visible toasts and keeps their texts in order, so that a test can count the
 * messages as well as read them.
 */
const collectToasts = () => {
  const seen: string[] = []
  setToaster({ show: ({ text }) => seen.push(text), dismiss: () => {} })
  return seen
}

test("a step that changes nothing in sight says in which note it was", () => {
  const seen = collectToasts()
  for (const id of ["here", "away"]) {
    upsertObject({ ...newObjectRecord(id, classIds.page), id })
    const specs = [{ id: `${id}1`, content: [], children: [{ id: `${id}2`, content: [] }] }]
    setTree(id, treeFromSpecs(specs, 1))
    const content = [{ type: "text", text: "new" }] as const
    for (const block of [`${id}1`, `${id}2`]) {
      dispatch({ type: "setContent", id: block, content }, undefined, { objectId: id })
    }
  }
  // An outline on the page is needed besides the pane in the store, because a pane counts as seen
  // only if its outline is drawn.
  document.body.innerHTML = `<div data-outline data-pane="main"></div>`
  setPane("main", { objectId: "here", scope: "here2" })
  // Undo runs backwards: away2, away1, here2, here1. The pane shows the note "here" from here2
  // down, so here2 is in sight and its parent here1 isn't. Four steps thus give three messages.
  for (let step = 0; step < 4; step++) press()
  expect(seen).toEqual(
    ["away", "away", "here"].map(title => expect.stringContaining(`《${title}》`)),
  )
  // Redo brings back the change of here1, which is still outside the scope, so a fourth message
  // follows.
  press(true)
  expect(seen).toHaveLength(4)
})

test("so does one that changes no text, unless a link to its note is in sight", () => {
  // The message for a data step is sent from a timeout, so the clock has to be run by hand before
  // the texts are checked.
  vi.useFakeTimers()
  const seen = collectToasts()
  upsertObject({ ...newObjectRecord("Buy milk", classIds.task), id: "milk" })
  addDataStep("milk", { kind: { move: () => "done" }, undo: null, redo: null })
  document.body.innerHTML = ""
  press()
  vi.runAllTimers()
  expect(seen).toEqual([expect.stringContaining("《Buy milk》")])
  // The address of this link matches the path of the note, which puts the note in sight. The redo
  // is then announced instead of shown as a toast, and the count stays at 1.
  document.body.innerHTML = `<a href="#/o/milk">Buy milk</a>`
  press(true)
  vi.runAllTimers()
  expect(seen).toHaveLength(1)
})
