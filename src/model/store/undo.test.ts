/*
 * Presses undo and redo on the shared outline store and compares one log of refusals, taken data
 * steps and resulting text with the expected order. Text edits become steps through `dispatch`,
 * while `pushStep` adds data steps whose answer the test picks. Each test starts from a reset
 * store and an empty log, but a step still at work is remembered in the undo module, so a test
 * that starts a pending step has to end it.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { contentPlainText, textToContent } from "../content/contentText.ts"
import { AppError } from "../errors/appError.ts"
import { setHistoryFailureHandler } from "./outlineHooks.ts"
import { initialOutlineState, type StepAnswer } from "./outlineState.ts"
import {
  breakHistoryGroup,
  dispatch,
  dropHistory,
  outlineStore,
  setPane,
  setTree,
} from "./outlineStore.ts"
import { addDataStep, redo, undo, undoStep } from "./undo.ts"

const { getState } = outlineStore

/** What the presses have said and done, in their order. */
let log: string[] = []

beforeEach(() => {
  outlineStore.setState(initialOutlineState)
  setTree("note", treeFromSpecs([{ id: "a", content: [] }], 0))
  setPane("main", { objectId: "note", scope: null })
  log = []
  // A refusal with a fixed reason is logged as "note hasChanged", one that may pass as "note: "
  // and the error.
  setHistoryFailureHandler(({ objectId, why }) => {
    log.push(typeof why === "string" ? `${objectId} ${why}` : `${objectId}: ${why.notNow}`)
  })
})

afterEach(() => setHistoryFailureHandler(() => {}))

const write = (text: string) => {
  // Without the break, successive writes could join into one step, and the tests count on one step
  // per write.
  breakHistoryGroup()
  dispatch({ type: "setContent", id: "a", content: textToContent(text) })
}

const text = () => contentPlainText(getState().trees.get("note")!.blocks.get("a")!.content)

/** Each press of the key, and what the line says then. */
const press = (direction: typeof undo = undo) => {
  direction()
  log.push(text())
}

const pushStep = (objectId: string, answer: () => StepAnswer | Promise<StepAnswer>) => {
  // Undo passes "undone" as `to` and redo passes "redone". A promise is not logged here, even if
  // it later resolves to "done".
  const move = (_from: string, to: string) => {
    const taken = answer()
    if (taken === "done") log.push(`${objectId} ${to}`)
    return taken
  }
  return addDataStep(objectId, { kind: { move }, undo: "undone", redo: "redone" })
}

test("what can't be undone now says so once, stays, and is undone as soon as it can be", () => {
  let isOnline = false
  write("1")
  write("2")
  write("3")
  pushStep("merged", () => {
    if (!isOnline) throw new AppError("errors.needOnline")
    return "done"
  })
  press()
  press()
  press()
  // The first press only reports the refusal, so the text is still "3". The next two pass over the
  // waiting step and undo the writes below it.
  expect(log).toEqual(["merged: AppError: errors.needOnline", "3", "2", "1"])
  press(redo)
  isOnline = true
  press()
  press()
  press()
  // The redone write goes back above the waiting step, so it is undone first. Only then does
  // "merged" get its turn, now with success.
  expect(log.slice(4)).toEqual(["2", "1", "merged undone", "1", ""])
})

test("a step that no longer fits, or fails again, is said once and passed over", () => {
  write("1")
  pushStep("full", () => {
    throw "no room"
  })
  pushStep("gone", () => "noLongerFits")
  for (let presses = 0; presses < 3; presses++) press()
  // "gone" is dropped at once. "full" is reported on the second press and fails again on the
  // third, which drops it and goes on to undo the write.
  expect(log).toEqual(["gone hasChanged", "1", "full: no room", "1", ""])
  expect(undo()).toBe(false)
})

test("while a merge runs the step says that it has to wait", () => {
  write("1")
  outlineStore.setState({ mergeBusy: true })
  press()
  outlineStore.setState({ mergeBusy: false })
  press()
  expect(log).toEqual(["note: AppError: merge.busy", "1", ""])
})

test("below a step that was refused, what nobody sees is named before it is undone", () => {
  const look = () => undo({ sees: ({ objectId }) => objectId === "note" })
  pushStep("task", () => "done")
  pushStep("other", () => "done")
  write("1")
  dropHistory(["note"])
  for (let presses = 0; presses < 4; presses++) look()
  // "other" is named first because it lies right below the refused step and is out of sight.
  // "task" is out of sight too, but no refusal came just before it.
  expect(log).toEqual(["note hasChanged", "other isElsewhere", "other undone", "task undone"])
})

test("of several steps that no longer fit in one note it is said once", () => {
  write("1")
  pushStep("note", () => "noLongerFits")
  pushStep("note", () => "noLongerFits")
  press()
  press()
  // The second press meets another unfit step of the same object right below the refused one, so
  // it drops that silently and undoes the write.
  expect(log).toEqual(["note hasChanged", "1", ""])
})

test("below later steps one is undone where it fits, and the rest once they are undone", () => {
  setTree(
    "note",
    treeFromSpecs(
      ["a", "b"].map(id => ({ id, content: textToContent("old") })),
      0,
    ),
  )
  const lines = () =>
    [...getState().trees.get("note")!.blocks.values()].map(block => contentPlainText(block.content))
  // One step changes both blocks. The later write then alters only "a", so the step still fits "b"
  // alone.
  dispatch({ type: "replaceAllMatches", query: "old", replacement: "new", matchCase: false })
  const step = getState().undoStack.at(-1)!
  write("new one")
  undoStep(step)
  expect([lines(), log]).toEqual([["new one", "old"], ["note hasChangedInPart"]])
  // The remaining half for "a" lies below the later write, so this press takes the write back
  // first and the next one the half.
  undo()
  expect(lines()).toEqual(["new", "old"])
  undo()
  expect(lines()).toEqual(["old", "old"])
})

test("whoever presses again while a step is at work means the one before it", async () => {
  write("1")
  write("2")
  // A placeholder until undo calls `move`, which creates the promise and hands over its real
  // `resolve`.
  let end = (_: StepAnswer) => {}
  pushStep("slow", () => new Promise(resolve => (end = resolve)))
  press()
  press()
  expect(log).toEqual(["2", "2"])
  end("done")
  // A timer runs after the pending promise callbacks, so the queued second press has been carried
  // out by now.
  await new Promise(resolve => setTimeout(resolve))
  expect([text(), getState().redoStack.length]).toEqual(["1", 2])
})

test("a press that comes too early from a field takes no step from before the field", async () => {
  write("1")
  const before = getState().undoStack.at(-1)
  let end = (_: StepAnswer) => {}
  pushStep("slow", () => new Promise(resolve => (end = resolve)))
  // Only the press that has to wait asks this. Once "slow" is undone, the top step is `before`
  // again, so that press is discarded.
  const isMeant = () => getState().undoStack.at(-1) !== before
  for (let presses = 0; presses < 2; presses++) undo({ isMeant })
  end("done")
  await new Promise(resolve => setTimeout(resolve))
  expect(text()).toBe("1")
})

test("a held key stops with its release, and before what nobody sees", async () => {
  pushStep("away", () => "done")
  write("1")
  write("2")
  let end = (_: StepAnswer) => {}
  pushStep("slow", () => new Promise(resolve => (end = resolve)))
  const hold = () => undo({ isHeld: true, sees: ({ objectId }) => objectId !== "away" })
  // The first call starts "slow". The four repeats are ignored rather than queued, so the text
  // stays "2".
  for (let repeat = 0; repeat < 5; repeat++) hold()
  end("done")
  await new Promise(resolve => setTimeout(resolve))
  expect(text()).toBe("2")
  for (let repeat = 0; repeat < 5; repeat++) hold()
  // Two repeats undo the writes, and the other three stop at "away" without a message.
  expect([text(), log]).toEqual(["", []])
  undo()
  expect(log).toEqual(["away undone"])
})

test("no step of another kind is taken in the place of one that was lost in the note in sight", () => {
  pushStep("task", () => "done")
  write("1")
  dropHistory(["note"])
  press()
  press()
  // The lost write is refused rather than silently skipped, because a pane shows its note. Its
  // text "1" stays when "task" is undone.
  expect(log).toEqual(["note hasChanged", "1", "task undone", "1"])
})

test("a step can be undone below later ones, which stay", () => {
  write("1")
  const step = pushStep("task", () => "done")
  write("2")
  undoStep(step)
  expect([log, text(), getState().undoStack.length]).toEqual([["task undone"], "2", 2])
  // A step undone below later ones is not put on the redo stack, and it has left the undo stack,
  // so neither call finds anything.
  expect([redo(), undoStep(step)]).toEqual([false, false])
})
