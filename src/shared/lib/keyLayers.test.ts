// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { onKeyLayer, wrapIndex } from "./keyLayers.ts"

// The layers are filled in reverse, so the expected order can only come from where and in which
// phase each listener sits: capture on window, then document, then window again while the event
// bubbles up.
test("a key passes the layers in order, past failing handlers, and skips compositions", () => {
  const reported = vi.fn()
  vi.stubGlobal("reportError", reported)
  const seen: string[] = []
  const stops = [
    onKeyLayer("last", () => seen.push("last")),
    onKeyLayer("page", () => seen.push("page")),
    onKeyLayer("page", event => seen.push(`composing ${event.key}`), { composing: "pass" }),
    onKeyLayer("first", () => {
      throw new Error("broken")
    }),
    onKeyLayer("first", () => seen.push("first")),
  ]
  const press = (init: KeyboardEventInit) =>
    document.body.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, ...init }))
  press({ key: "a" })
  press({ key: "ㄅ", isComposing: true })
  // The second press adds only "composing ㄅ", since the handlers without the "pass" option skip a
  // key that belongs to a composition.
  expect(seen).toEqual(["first", "page", "composing a", "last", "composing ㄅ"])
  expect(reported).toHaveBeenCalledTimes(1)
  for (const stop of stops) stop()
  press({ key: "b" })
  expect(seen).toHaveLength(5)
  vi.unstubAllGlobals()
})

test("lists wrap round, with or without a place for nothing selected", () => {
  expect([wrapIndex(0, -1, 3), wrapIndex(2, 1, 3), wrapIndex(-1, -1, 3)]).toEqual([2, 0, 2])
  const down = [-1]
  // With `none` the index is shifted by one into a ring of four: from 2 the step is (3 + 1) % 4 =
  // 0, which shifts back to -1.
  while (down.length < 5) down.push(wrapIndex(down.at(-1)!, 1, 3, { none: true }))
  expect(down).toEqual([-1, 0, 1, 2, -1])
  expect(wrapIndex(0, -1, 3, { none: true })).toBe(-1)
})
