import { expect, test, vi } from "vitest"
import { setEditing } from "#model/store/outlineStore.ts"
import { busyCaret, onCaretFree } from "./busyCaret.ts"

test("a caret is in the way until it leaves, or has stood still for a minute", () => {
  vi.useFakeTimers()
  const tell = vi.fn()
  onCaretFree(tell)
  setEditing({ id: "a", caret: "end" })
  expect(busyCaret()?.id).toBe("a")
  tell.mockClear()
  vi.advanceTimersByTime(59_000)
  setEditing({ id: "a", caret: 3 })
  vi.advanceTimersByTime(59_000)
  expect(busyCaret()?.id).toBe("a")
  expect(tell).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(busyCaret()).toBeNull()
  expect(tell).toHaveBeenCalledOnce()
  setEditing({ id: "b", caret: "end" })
  expect(tell).toHaveBeenCalledTimes(2)
  expect(busyCaret()?.id).toBe("b")
})
