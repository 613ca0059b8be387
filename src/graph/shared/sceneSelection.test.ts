/*
 * Plays lists of events through the selection rules, beginning with an empty selection, and
 * compares the last state and the camera's target after each event. Nodes are plain strings here,
 * since the state is generic.
 */
import { expect, test } from "vitest"
import {
  emptySelection,
  isDoubleTap,
  nextSelectionState,
  type SelectionEvent,
  type SelectionState,
} from "./sceneSelection.ts"

const walk = (...events: SelectionEvent<string>[]) => {
  let state: SelectionState<string> = emptySelection
  const flights = events.map(event => {
    const { next, fly } = nextSelectionState(state, event)
    state = next
    return fly
  })
  const { anchor, selected, seen } = state
  return { anchor, selected, seen: [...seen], flights }
}

const click = (node: string, near = false) => ({ type: "click", node, near }) as const
const double = (node: string) => ({ type: "double", node }) as const
const cancel = { type: "cancel" } as const

// While an anchor is set, a click moves no camera. Note c is selected but not seen, as it is no
// neighbour, and the anchor a is not seen either, though its click says near. Cancelling first
// drops the anchor and keeps the selected note; without an anchor it clears the selection.
test.each<[string, SelectionEvent<string>[], ReturnType<typeof walk>]>([
  [
    "goes along",
    [click("a"), click("b")],
    { anchor: null, selected: "b", seen: [], flights: ["a", "b"] },
  ],
  [
    "looks about from an anchor",
    [click("a"), double("a"), click("b", true), click("c"), click("a", true)],
    { anchor: "a", selected: "a", seen: ["b"], flights: ["a", "a", null, null, null] },
  ],
  [
    "steps back, first from the anchor",
    [double("a"), click("b", true), cancel],
    { anchor: null, selected: "b", seen: [], flights: ["a", null, null] },
  ],
  ["ends", [click("a"), cancel], { anchor: null, selected: null, seen: [], flights: ["a", null] }],
  [
    "begins anew when a note was searched",
    [double("a"), click("b", true), { type: "walk", node: "z" }],
    { anchor: null, selected: "z", seen: [], flights: ["a", null, "z"] },
  ],
])("a walk %s", (_, events, expected) => expect(walk(...events)).toEqual(expected))

test("two quick taps at one place are a double one", () => {
  const last = { node: "a", time: 1000, x: 0, y: 0 }
  // Both limits are tried at once: 499 ms is just under 500, and a distance of exactly 8 still
  // counts.
  expect(isDoubleTap(last, 1499, 8, 0)).toBe(true)
  expect(isDoubleTap(last, 1500, 0, 0)).toBe(false)
  expect(isDoubleTap(last, 1100, 9, 0)).toBe(false)
  expect(isDoubleTap(null, 0, 0, 0)).toBe(false)
})
