/*
 * Tests when and in which order edits are written, with the real outline store, fake timers and an
 * `apply` that only notes down its calls. An edit goes through `dispatch` into the store, the
 * scheduler hears of it through `watchTreeChanges`, and a timer, a page event or `flushSaves` then
 * leads to `apply`. Store and scheduler are shared by all tests, so each one has to end with
 * nothing unsaved.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { initialOutlineState, type OutlineState } from "#model/store/outlineState.ts"
import {
  dispatch,
  moveBlocksToPart,
  outlineStore,
  setPane,
  setTree,
} from "#model/store/outlineStore.ts"
import type { StateListener } from "#model/store/stateStore.ts"
import { undo } from "#model/store/undo.ts"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import { dataStore } from "../store/dataStore.ts"
import {
  flushSaves,
  hasUnsavedWork,
  replaceTreesQuietly,
  unsavedEdits,
  watchTreeChanges,
} from "./saveScheduler.ts"

/**
 * Hoisted above the imports, so that page listeners are registered on this target even if a module
 * adds them while it loads. The tests send their page events to it.
 */
const page = vi.hoisted(() => {
  const target = new EventTarget()
  globalThis.addEventListener = target.addEventListener.bind(target)
  return target
})

/**
 * One line for each write: the object, the written blocks with their parts, and the deleted blocks.
 */
let writes: string[] = []
/** Runs before each write. */
let beforeWrite: (objectId: string) => unknown = () => {}

// If `beforeWrite` throws, the write fails before it is noted down and before its record is
// forgotten.
dataStore.apply = async ({ objectId, upserts, deletes, after, record }) => {
  await after
  await beforeWrite(objectId)
  const rows = upserts.map(({ id, part }) => (part === "notes" ? id : `${id} in ${part}`))
  writes.push(`${objectId}: ${[...rows, ...deletes.map(id => `-${id}`)].join(", ")}`)
  record?.forget()
  return { written: 0 }
}

/** Hears of every change before the save scheduler. */
let firstListener: StateListener<OutlineState> = () => {}
// Has to come before `watchTreeChanges`, since listeners are called in the order they subscribed.
// The arrow function looks up `firstListener` at each call, so a test can exchange it later.
outlineStore.subscribe((...change) => firstListener(...change))
watchTreeChanges()

const line = (id: string, ...children: BlockSpec[]): BlockSpec => ({ id, content: [], children })
const treeOf = (...specs: BlockSpec[]) => treeFromSpecs(specs, 0)
const write = (objectId: string, id: string, text = "typed") =>
  dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, { objectId })
const saveState = () => outlineStore.getState().saveState

beforeEach(() => {
  vi.useFakeTimers()
  outlineStore.setState({ ...initialOutlineState, saveState: "saved" })
  for (const id of ["x", "y", "z"]) setTree(id, treeOf(line(`${id}1`), line(`${id}2`)))
})

// `beforeWrite` is reset first, or a test that makes writes fail would leave lines unsaved.
// `writes` is emptied only after the flush, which may add to it.
afterEach(async () => {
  beforeWrite = () => {}
  await flushSaves()
  expect(hasUnsavedWork()).toBe(false)
  writes = []
  vi.useRealTimers()
})

test("a loaded outline is not written, and typing is written once when it pauses", async () => {
  expect(saveState()).toBe("saved")
  for (const text of ["a", "ab", "abc"]) {
    write("x", "x1", text)
    expect(saveState()).toBe("unsaved")
    // Each edit starts the pause anew. The last one comes at 598 ms, so nothing is written at 897
    // ms, and the write follows at 898 ms.
    await vi.advanceTimersByTimeAsync(299)
  }
  expect(writes).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(writes).toEqual(["x: x1"])
  expect(saveState()).toBe("saved")
})

test("typing without a pause is written every second, so that a crash takes no more", async () => {
  // The keys are 100 ms apart, so the typing pause never comes about. In 2.9 seconds the
  // one-second limit leads to two writes, and the latest keys are still unsaved.
  for (let key = 0; key < 29; key++) {
    write("x", "x1", `typed ${key}`)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(writes).toEqual(["x: x1", "x: x1"])
  expect(saveState()).toBe("unsaved")
})

test("each edit is recorded at once, for a busy page that is closed without notice", async () => {
  const stored = new Map<string, string>()
  vi.stubGlobal("localStorage", new MemoryStorage(stored))
  await vi.advanceTimersByTimeAsync(60_000)
  for (const text of ["typed", "typed on"]) {
    write("x", "x1", text)
    // Checked without advancing the timers, so the record must be made during the edit itself. The
    // escaped quote after the text marks its end, which tells "typed" from "typed on", and the
    // single entry shows that the later record replaces the earlier.
    expect([...stored.values()]).toEqual([expect.stringContaining(`"${text}\\"`)])
  }
  await flushSaves()
  expect(stored.size).toBe(0)
  vi.unstubAllGlobals()
})

test("a page that is being hidden writes at once", async () => {
  write("x", "x1")
  page.dispatchEvent(new Event("pagehide"))
  // Advancing by 0 ms doesn't let the typing pause run out, so the write must come from the event.
  await vi.advanceTimersByTimeAsync(0)
  expect(writes).toEqual(["x: x1"])
})

test("what happens during a write is kept for the next one", async () => {
  setTree("x#agency", treeOf(line("x3")))
  setPane("main", { objectId: "x", scope: null })
  write("x", "x1")
  dispatch({ type: "fold", mode: "all", collapsed: true })
  // Runs while x1 is being written, so the move to the other part has to wait for the next write.
  // It resets itself first thing after the move, or the next write would move the line again.
  beforeWrite = () => {
    expect([...unsavedEdits("x").blocks]).toEqual(["x1"])
    expect(hasUnsavedWork()).toBe(true)
    moveBlocksToPart("main", ["x1"], "agency")
    beforeWrite = () => {}
  }
  await flushSaves()
  expect(writes).toEqual(["x: x1"])
  expect(saveState()).toBe("unsaved")
  // Two flushes at once must make one write. The line only changes its part within the object, so
  // it is upserted and not deleted.
  await Promise.all([flushSaves(), flushSaves()])
  expect(writes.slice(1)).toEqual(["x: x1 in agency"])
  expect(saveState()).toBe("saved")
})

test("a fold stays marked until it is written", async () => {
  setTree("x", treeOf(line("x1", line("x2"))))
  const fold = (collapsed: boolean) =>
    dispatch({ type: "fold", ids: ["x1"], mode: "targets", collapsed }, undefined, {
      objectId: "x",
    })
  fold(true)
  // The line is unfolded while its fold is being written. The end of that write must not clear the
  // newer mark.
  beforeWrite = () => {
    fold(false)
    beforeWrite = () => {}
  }
  await flushSaves()
  expect([...unsavedEdits("x").folds]).toEqual(["x1"])
  await flushSaves()
  expect([...unsavedEdits("x").folds]).toEqual([])
})

test("after a failure the rest is still to be written", async () => {
  for (const id of ["x", "y"]) write(id, `${id}1`)
  dispatch({ type: "delete", ids: ["z1"] }, undefined, { objectId: "z" })
  beforeWrite = objectId => {
    if (objectId === "y") throw new Error("disk full")
  }
  await flushSaves()
  expect(writes).toEqual(["x: x1"])
  expect(outlineStore.getState()).toMatchObject({ saveState: "error", saveError: "disk full" })
  expect([...unsavedEdits("y").blocks, ...unsavedEdits("z").blocks]).toEqual(["y1", "z1"])
  // An outline that can't be written doesn't hold up the others.
  await flushSaves()
  // After the first flush y has failed, which gives it the order (0 + 1) * 2 = 2. The deletion
  // gives z 0 + 1 = 1, so z is written before y throws again.
  expect(writes).toEqual(["x: x1", "z: -z1"])
  beforeWrite = () => {}
  await flushSaves()
  expect(writes).toEqual(["x: x1", "z: -z1", "y: y1"])
  expect(saveState()).toBe("saved")
})

test("a page is held while what was typed can't be written, although local storage takes it", async () => {
  // `dispatchEvent` returns false when a listener has cancelled the event, so `leave` is true when
  // the page is held.
  const leave = () => !page.dispatchEvent(new Event("beforeunload", { cancelable: true }))
  vi.stubGlobal("localStorage", new MemoryStorage())
  write("x", "x1")
  expect(leave()).toBe(false)
  beforeWrite = () => {
    throw new Error("disk full")
  }
  await flushSaves()
  expect(leave()).toBe(true)
  beforeWrite = () => {}
  await flushSaves()
  expect(leave()).toBe(false)
  vi.unstubAllGlobals()
})

test("an object that fails every time doesn't hold up one that failed once", async () => {
  const full = new Set(["x", "y"])
  beforeWrite = objectId => {
    if (full.has(objectId)) throw new Error("disk full")
  }
  write("x", "x1")
  await flushSaves()
  write("y", "y1")
  await flushSaves()
  full.delete("y")
  // By now x and y have both failed, in this order. This flush tries x first, and its new failure
  // puts it behind y, so the next flush gets to y.
  await flushSaves()
  await flushSaves()
  expect(writes).toEqual(["y: y1"])
  beforeWrite = () => {}
  await flushSaves()
})

test("text that went to another object is written there before it goes here", async () => {
  dispatch({ type: "delete", ids: ["x1"] }, undefined, { objectId: "x" })
  write("y", "y1")
  await flushSaves()
  // The edit of x came first, but its deletion gives it the order 1, while y has 0.
  expect(writes).toEqual(["y: y1", "x: -x1"])
})

test("the first edit of an outline without rows writes all of it", async () => {
  setTree("new", { ...treeOf(line("p1")), isUnwritten: true })
  dispatch({ type: "insertAfter", afterId: "p1", blocks: [line("p2")] }, undefined, {
    objectId: "new",
  })
  await flushSaves()
  // There are no rows yet, so the untouched p1 is written along with the new line. The next edit
  // writes only its own line.
  expect(writes).toEqual(["new: p2, p1"])
  write("new", "p2")
  await flushSaves()
  expect(writes.slice(1)).toEqual(["new: p2"])
})

test("outlines from the database are not written back, and edits beside them are", async () => {
  write("x", "x1")
  await flushSaves()
  // Replaces the outline before the save scheduler hears of the edit.
  firstListener = () => {
    // Cleared before the outline is replaced, because the replacement changes the store too and
    // would call this listener again.
    firstListener = () => {}
    replaceTreesQuietly(new Map([["x", treeOf(line("x9"))]]))
  }
  write("y", "y1")
  await flushSaves()
  expect(writes).toEqual(["x: x1", "y: y1"])
  const { undoStack } = outlineStore.getState()
  // The undo step of x belongs to an outline that has been replaced, so it is marked as lost. The
  // undo below therefore takes back the edit of y, which is written as usual.
  expect(undoStack.map(({ objectId, isLost }) => [objectId, isLost])).toEqual([
    ["x", true],
    ["y", undefined],
  ])
  expect(undo()).toBe(true)
  await flushSaves()
  expect(writes.slice(2)).toEqual(["y: y1"])
})
