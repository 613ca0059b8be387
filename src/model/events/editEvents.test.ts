/*
 * Drives the outline store with writes, caret moves and tree operations, and checks which events
 * reach the bus and when. The store, the bus and the waiting edit outlive a single test, so
 * listeners are taken off after each one.
 */
import { afterEach, expect, test, vi } from "vitest"
import type { BlockSpec } from "../blocks/block.ts"
import type { BlockKind } from "../blocks/blockKinds.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { textToContent } from "../content/contentText.ts"
import { initialOutlineState } from "../store/outlineState.ts"
import { dispatch, outlineStore, setEditing, setPane, setTree } from "../store/outlineStore.ts"
import { watchBlockLeave } from "./editEvents.ts"
import { type EventListener, emitEvent, onAnyEvent } from "./eventsBus.ts"

const spec = (id: string, text: string, children?: BlockSpec[], kind?: BlockKind): BlockSpec => ({
  id,
  content: textToContent(text),
  ...(kind && { kind }),
  ...(children && { children }),
})

const stops: (() => void)[] = []
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
})

const listen = () => {
  const heard: unknown[] = []
  stops.push(onAnyEvent((name, payload) => heard.push([name, payload])))
  // Hands out what was heard and forgets it, so each call covers only the time since the one
  // before.
  return () => heard.splice(0)
}

const open = (...specs: BlockSpec[]) => {
  outlineStore.setState(initialOutlineState)
  setTree("note", treeFromSpecs(specs, 0))
  setPane("main", { objectId: "note", scope: null })
  watchBlockLeave(outlineStore)
}

const write = (id: string, text: string) =>
  dispatch({ type: "setContent", id, content: textToContent(text) })

const edited = (blockId: string, nonEmpty: boolean, section?: string) => [
  "block.edited",
  { objectId: "note", blockId, nonEmpty, ...(section && { section }) },
]

test("a written block is reported at its first letter and when the caret leaves it", () => {
  open(spec("a", ""), spec("b", "b"))
  const heard = listen()
  let seenByStore = ""
  stops.push(outlineStore.subscribe(() => (seenByStore += "store ")))
  stops.push(onAnyEvent(() => (seenByStore += "event ")))

  setEditing({ id: "a", caret: 0 })
  // Moving the caret told the store's subscribers too, and only the write is to be seen here.
  seenByStore = ""
  write("a", "x")
  expect(seenByStore).toBe("store event ")
  expect(heard()).toEqual([edited("a", true)])

  // The caret stays in block a, so both writes share one waiting event. Its nonEmpty is read on
  // leaving, hence false.
  write("a", "xy")
  setEditing({ id: "a", caret: "end" })
  write("a", "")
  expect(heard()).toEqual([])
  setEditing({ id: "b", caret: "end" })
  expect(heard()).toEqual([edited("a", false)])

  // One block waits at a time, and only as long as it exists.
  write("b", "bb")
  // Block a was empty, so "x" is told at once while b still waits. "xy" then takes b's place, and
  // b is never reported.
  write("a", "x")
  write("a", "xy")
  setEditing(null)
  expect(heard()).toEqual([edited("a", true), edited("a", true)])
  setEditing({ id: "b", caret: "end" })
  write("b", "bbb")
  // Block b still waits here, but by the time the caret has left it is gone from the tree, so its
  // event is dropped.
  dispatch({ type: "delete", ids: ["b"] }, () => ({ editing: null }))
  expect(heard()).toEqual([])
})

test("the section is that of the nearest heading above", () => {
  // The written block lies two levels below its heading, so the search has to climb. An h4 counts
  // as a heading and a quote doesn't. For "other" the climb ends at "Notes", which names no
  // section, and never reaches "Why" further up.
  const under = (id: string, heading: string, kind: BlockKind = "h2") =>
    spec(`${id}-heading`, heading, [spec(`${id}-line`, "", [spec(id, "")])], kind)
  open(
    under("good", "How good?"),
    under("why", "WHY", "h4"),
    under("how", "how", "quote"),
    spec("outer", "Why", [under("other", "Notes")], "h1"),
  )
  const heard = listen()
  for (const id of ["good", "why", "how", "other"]) write(id, "x")
  expect(heard()).toEqual([
    edited("good", true, "howGood"),
    edited("why", true, "why"),
    edited("how", true),
    edited("other", true),
  ])
})

test("an indent tells how many blocks it was for, and nothing when it changed nothing", () => {
  open(spec("a", "a"), spec("b", "b"), spec("c", "c"))
  const heard = listen()
  // The first block has nothing above it to go under, so the tree stays the same and no event
  // follows.
  dispatch({ type: "indent", ids: ["a"] })
  dispatch({ type: "indent", ids: ["b", "c"] })
  expect(heard()).toEqual([["block.indented", { objectId: "note", count: 2 }]])
})

test("a failing listener is logged and the next one still hears", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {})
  const failing: EventListener = () => {
    throw new Error("guide")
  }
  // Listeners run in the order they were added, so the failing one has to come first.
  stops.push(onAnyEvent(failing))
  const heard = listen()
  emitEvent("tree.opened", {})
  expect(heard()).toEqual([["tree.opened", {}]])
  expect(log.mock.calls[0]![0]).toBe("[events] tree.opened")
  log.mockRestore()
})
