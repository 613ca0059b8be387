/*
 * Checks when the line with the caret may take changes from elsewhere, and that `onCaretFree`
 * tells of it. The time of the last touch and the listeners belong to the module, so they outlive
 * each test, and calls caused by placing the caret are cleared before counting.
 */
import { expect, test, vi } from "vitest"
import { setEditing } from "#model/store/outlineStore.ts"
import { mayCaretLineChange, onCaretFree } from "./busyCaret.ts"

test("a caret is in nobody's way from when the user leaves the tab until they write on", () => {
  const page = Object.assign(new EventTarget(), { document: { hasFocus: () => false } })
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page))
  const tell = vi.fn()
  onCaretFree(tell)
  setEditing({ id: "a", caret: "end" })
  tell.mockClear()
  vi.stubGlobal("document", page.document)
  page.dispatchEvent(new Event("blur"))
  expect(tell).toHaveBeenCalledOnce()
  expect(mayCaretLineChange(false)).toBe(true)
  vi.unstubAllGlobals()
  // The page no longer counts as left, so this answer comes from the blur, which set the last
  // touch to minus infinity.
  expect(mayCaretLineChange(false)).toBe(true)
  setEditing({ id: "a", caret: 3 })
  expect(mayCaretLineChange(false)).toBe(false)
  setEditing(null)
})

test("a caret is in the way until it leaves, or has stood still for a minute", () => {
  vi.useFakeTimers()
  const tell = vi.fn()
  onCaretFree(tell)
  setEditing({ id: "a", caret: "end" })
  expect(mayCaretLineChange(false)).toBe(false)
  tell.mockClear()
  vi.advanceTimersByTime(59_000)
  setEditing({ id: "a", caret: 3 })
  // That makes 118 seconds in all but only 59 since the caret moved, which restarted the minute.
  vi.advanceTimersByTime(59_000)
  expect(mayCaretLineChange(false)).toBe(false)
  expect(tell).not.toHaveBeenCalled()
  // A timer may end a little before the clock shows its time.
  vi.setSystemTime(Date.now() - 5)
  vi.advanceTimersByTime(1000)
  expect(mayCaretLineChange(false)).toBe(true)
  expect(tell).toHaveBeenCalledOnce()
  setEditing({ id: "b", caret: "end" })
  expect(tell).toHaveBeenCalledTimes(2)
  expect(mayCaretLineChange(false)).toBe(false)
})
