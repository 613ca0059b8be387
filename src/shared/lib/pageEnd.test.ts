// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { atPageEnd } from "./pageEnd.ts"

test("a page ends in its phases, past failing steps, and whoever has gone does nothing any more", () => {
  const reported = vi.fn()
  vi.stubGlobal("reportError", reported)
  const seen: string[] = []
  const see = (name: string) => () => void seen.push(name)
  // Added first but expected last: the phase decides the order, and the order of adding counts
  // only within one phase.
  atPageEnd("leave", see("leave"), see("hidden: leave"))
  atPageEnd("save", see("save"))
  const endField = atPageEnd("take", see("field"))
  atPageEnd("take", () => {
    throw new Error("broken")
  })
  atPageEnd("take", see("take"), see("hidden: take"))
  dispatchEvent(new Event("pagehide"))
  // `splice(0)` also empties the list, so the later check starts afresh.
  expect(seen.splice(0)).toEqual(["field", "take", "save", "leave"])
  expect(reported).toHaveBeenCalledOnce()
  endField()
  const visibility = vi.spyOn(document, "visibilityState", "get")
  // Becoming visible runs nothing. Steps stay registered after they have run, so the next
  // "pagehide" calls them again, except for the removed field.
  for (const state of ["visible", "hidden"] as const) {
    visibility.mockReturnValue(state)
    document.dispatchEvent(new Event("visibilitychange"))
  }
  dispatchEvent(new Event("pagehide"))
  expect(seen).toEqual(["hidden: take", "hidden: leave", "take", "save", "leave"])
  vi.unstubAllGlobals()
})
